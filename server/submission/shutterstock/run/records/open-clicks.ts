/*
 * Submit is noted before it is clicked. Should the program end, or the portal fall silent, before the result is
 * stored, the file has no status and no card: without the note the next run would submit it a second time.
 */

import { basename } from 'node:path';
import { groupBy } from '../../../../../common/group-by';
import { submittedAmong } from '../../../../services/schedule/already-submitted';
import { listFileNotes, noteBeforeSubmit } from '../../../../services/storage/file-notes';
import { followingMoves, type Holder, placeNow } from '../../../../services/storage/moved-files';
import { forgetUnfinished } from '../../../../services/storage/unfinished-work';
import { recordChunk } from '../../../core/chunk-record';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { emitBrowser } from '../../../core/run-voice';
import type { BatchFiles } from '../../portal/batch-files';
import type { MediaType } from '../../portal/media';
import type { Resolution } from '../../portal/submit/outcome';
import type { Chunk, Run } from '../run-state';
import type { SubmitGate } from '../submit-gate';
import { commitChunk } from './chunk-commit';
import { composeHistoryError } from './chunk-row';

const KIND = 'shutterstock-submit';
/** Before this, a file that the review list lacks may yet turn up in it. */
const REVIEW_LIST_LAG_MS = 15 * 60_000;

interface OpenClick {
  absPath: string;
  filename: string;
  mediaType: MediaType;
  /** When its batch began, by the portal's clock. */
  since: string;
  /** By this computer's clock. */
  clickedAt: number;
}

type AskingRun = Run & { gate: Pick<SubmitGate, 'readOutcome'> };

interface EarlierClicks {
  /** The paths of the files that the portal took. They are stored as submitted now. */
  taken: string[];
  /** The name keys of those of which it still cannot be told: as they were sent, and as they are now. */
  openKeys: Set<string>;
}

export function noteClick({ rows, mediaType }: Chunk, names: readonly string[], since: string): void {
  const clicks = rows
    .filter(({ filename }) => names.includes(filename))
    .map(
      ({ absPath, filename }): OpenClick => ({ absPath, filename, mediaType, since, clickedAt: Date.now() }),
    );
  noteBeforeSubmit(
    KIND,
    clicks.map((note) => ({ id: note.absPath, note })),
    'shutterstock',
  );
}

/** After the chunk's statuses are stored. */
export function closeClicks({ rows }: Chunk, unanswered: readonly string[] = []): void {
  for (const { absPath, filename } of rows)
    if (!unanswered.includes(filename)) forgetUnfinished(KIND, absPath);
}

/** Asks about all of a media type, and before anything is sent: a later namesake would answer in their place. */
export function settleEarlierClicks(run: AskingRun, { mediaType }: Chunk): Promise<EarlierClicks> {
  // The notes name the files where they are now, not at the start of the run.
  const holder = Symbol('open clicks');
  return followingMoves(holder, () => settle(run, mediaType, holder));
}

async function settle(run: AskingRun, mediaType: MediaType, holder: Holder): Promise<EarlierClicks> {
  const earlier: EarlierClicks = { taken: [], openKeys: new Set() };
  const open = listFileNotes<OpenClick>(KIND)
    .map(({ id, note }) => ({ id, ...note }))
    .filter((click) => click.mediaType === mediaType);

  for (const [since, clicks] of groupBy(open, (click) => click.since)) {
    const targets = clicks.map(({ filename }) => filename);
    const { kind, resolved } = await run.gate.readOutcome(mediaType, targets, since);
    const taken = clicks.filter(({ filename }) => resolved.has(filename));
    store(run, mediaType, taken, resolved, holder);
    earlier.taken.push(...taken.map(({ absPath }) => absPath));

    const wasReadWhole = kind === 'ok' && !run.signal.aborted;
    for (const { id, absPath, filename, clickedAt } of clicks) {
      const isKnown =
        resolved.has(filename) || (wasReadWhole && Date.now() - clickedAt >= REVIEW_LIST_LAG_MS);
      if (isKnown) forgetUnfinished(KIND, id);
      else for (const name of [filename, basename(absPath)]) earlier.openKeys.add(shutterstockNameKey(name));
    }
  }
  return earlier;
}

function store(
  run: Run,
  mediaType: MediaType,
  taken: OpenClick[],
  resolved: Map<string, Resolution>,
  holder: Holder,
): void {
  // The user may have marked some as submitted meanwhile, and the report has counted those.
  const marked = submittedAmong(
    run.agency,
    taken.map(({ absPath }) => placeNow(holder, absPath)),
  );
  const rows = taken.filter(({ absPath }) => !marked.includes(placeNow(holder, absPath)));
  if (rows.length === 0) return;
  const files: BatchFiles = new Map(
    rows.map(({ filename }) => [filename, { state: 'submitted', outcome: resolved.get(filename) }]),
  );
  commitChunk(run, { mediaType, rows, labelPrefix: '' }, files, holder);
  emitBrowser(
    run.emit,
    `Shutterstock took ${rows.length} file(s) in an earlier run that could not confirm it — stored as submitted, not sent again: ${[...files.keys()].join(', ')}`,
  );
  recordChunk(run, {
    batch_type: mediaType,
    started_at: new Date().toISOString(),
    file_count: rows.length,
    submitted: rows.length,
    failed: 0,
    skipped: 0,
    error: composeHistoryError(undefined, files),
    deferred_files: [],
  });
}
