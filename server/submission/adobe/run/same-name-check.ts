/*
 * Adobe binds a delivery to a pending entry by its name. So no file goes out while another's unsubmitted entry
 * bears that name, or while an earlier delivery of it may still turn up. Nor does one go to review with the releases of
 * only some of its people: the list that is read for the names tells of the releases, too.
 */
import { AGENCIES } from '../../../../common/agencies/agencies';
import { sleep } from '../../../lib/waits';
import { getCachedMetadataAny } from '../../../services/metadata/metadata-index';
import { placeNow } from '../../../services/storage/moved-files';
import { emitBrowser } from '../../core/run-voice';
import {
  acceptedIds,
  markArrived,
  rememberedKeys,
  rememberedUntil,
} from '../../core/same-name/portal-session-memory';
import { mayHaveSlippedBy, planSameNameGuard, sameNameKey } from '../../core/same-name/same-name-guard';
import { recordSameNameRefusals, type SameNameRefusal } from '../../core/same-name/same-name-guard-record';
import type { AdobeFileMeta } from '../portal/batch-info';
import { readPageUploads } from '../portal/page/uploads-page';
import { type AdobeBatchExecutor, createAdobeBatchExecutor } from '../portal/requests/executor';
import { type PendingListRead, scanAdobePendingList } from '../portal/requests/lists';
import { findMissingReleases, type ListedRelease } from '../portal/requests/save-payload';
import type { AdobeRun, Chunk } from './context';

const ACCEPTED_COPY_POLL_MS = 5000;
const ACCEPTED_COPY_WAIT_MS = 60_000;

export interface PreparedChunk {
  metas: AdobeFileMeta[];
  exec: AdobeBatchExecutor;
  /** The others go out unchecked, and are therefore never deleted from the portal. */
  cleanNames: Set<string>;
}

/** Reports and records the files that it refuses. Null after a stop. */
export async function prepareAdobeChunk(run: AdobeRun, chunk: Chunk): Promise<PreparedChunk | null> {
  const exec = createAdobeBatchExecutor(run.session.page, { signal: run.signal });
  const names = chunk.metas.map(({ file }) => file);
  const say = (line: string) => emitBrowser(run.emit, `${chunk.label}: ${line}`);
  const checked = await guardAdobeChunk({ run, exec, say }, names);
  if (!checked) return null;

  const namesakes = chunk.metas.flatMap(({ file, absPath }) => {
    const kind = checked.refused.get(file);
    if (!kind) return [];
    const from = kind === 'earlier-same-name-may-arrive' ? rememberedUntil('adobe', file) : undefined;
    return { name: file, absPath, kind, from };
  });
  const others = chunk.metas.filter(({ file }) => !checked.refused.has(file));
  const refused = [...namesakes, ...findUnreleased(others, checked.releases)];
  const { contentType: batchType, startedAt } = chunk;
  recordSameNameRefusals({ ...run, refused, agencyName: AGENCIES.adobe.name, batchType, startedAt });

  const refusedNames = new Set(refused.map(({ name }) => name));
  const metas = chunk.metas.filter(({ file }) => !refusedNames.has(file));
  return { metas, exec, cleanNames: checked.clean };
}

/** By what the files ask for now: the run may have read their texts hours ago. */
function findUnreleased(
  metas: readonly AdobeFileMeta[],
  releases: readonly ListedRelease[],
): SameNameRefusal[] {
  // Such a list tells nothing.
  if (releases.length === 0) return [];
  return metas.flatMap((meta) => {
    const { file: name, absPath } = meta;
    const missing = findMissingReleases(getCachedMetadataAny(placeNow('adobe', absPath)) ?? meta, releases);
    if (missing.length === 0) return [];
    const titles = missing.map((title) => `"${title}"`).join(', ');
    const detail = `Adobe has no release titled ${titles} — upload it there or change the releases of this file, then send again`;
    return { name, absPath, kind: 'metadata-excluded', detail };
  });
}

interface Guard {
  /** Its page is on the uploads. */
  run: AdobeRun;
  exec: AdobeBatchExecutor;
  say(line: string): void;
}

async function guardAdobeChunk(guard: Guard, names: string[]) {
  const { run, say } = guard;
  const { keys: remembered, expired } = rememberedKeys('adobe');
  for (const name of expired) say(`${name} no longer treated as arriving`);
  const accepted = acceptedIds('adobe');
  const refused = new Map<string, SameNameRefusal['kind']>();
  const clean = new Set<string>();
  const uncheckedWhy = new Map<string, string>();

  function judge(files: string[], listing: PendingListRead) {
    const { lastWholeList: lastWhole } = run;
    const plan = planSameNameGuard({ files, listing, lastWhole, remembered, accepted });
    markArrived('adobe', [...plan.arrivedKeys, ...plan.onPortal]);
    for (const key of plan.arrivedKeys) remembered.delete(key);
    for (const name of files) uncheckedWhy.delete(name);
    for (const name of plan.proceed) clean.add(name);
    for (const name of plan.onPortal) refused.set(name, 'same-name-on-portal');
    for (const name of plan.mayArrive) refused.set(name, 'earlier-same-name-may-arrive');
    for (const name of plan.unchecked) uncheckedWhy.set(name, listing.reason ?? 'incomplete read');
    return plan;
  }

  // The user goes on at the portal during a run, so what an earlier chunk has read tells too little.
  let read = await readList(guard);
  if (read?.complete && mayHaveSlippedBy(names, { ...read, pages: read.pagesRead }, run.lastWholeList))
    read = await readList(guard);
  if (!read) return null;
  if (read.complete) run.lastWholeList = read.entries;
  let { lagging } = judge(names, read);

  // The portal goes on listing a file for a while after it has accepted it.
  const start = Date.now();
  let polls = 0;
  while (
    lagging.length > 0 &&
    polls * ACCEPTED_COPY_POLL_MS < ACCEPTED_COPY_WAIT_MS &&
    Date.now() - start < ACCEPTED_COPY_WAIT_MS
  ) {
    const copies = `${lagging.length} accepted ${lagging.length === 1 ? 'copy' : 'copies'}`;
    if (polls++ === 0) say(`Waiting for Adobe to take ${copies} off its upload list: ${lagging.join(', ')}`);
    await sleep(ACCEPTED_COPY_POLL_MS, run.signal);
    const fresh = await readList(guard, new Set(lagging.map(sameNameKey)));
    if (!fresh) return null;
    const plan = judge(lagging, fresh);
    lagging = [...plan.lagging, ...plan.unchecked];
    if ((await guard.exec.ensureCleared()).kind === 'denied') break;
  }
  for (const name of lagging)
    if (!uncheckedWhy.has(name)) say(`${name} uploaded while an accepted copy was still listed`);
  if (polls > 0 && lagging.length === 0)
    say(`Accepted copies left Adobe's upload list after ${Math.round((Date.now() - start) / 1000)}s`);

  if (uncheckedWhy.size > 0) {
    // Another's copy would take this file's texts, and might pass for it. The open page still shows the newest.
    const entries = (await readPageUploads(run.session.page)) ?? [];
    const files = [...uncheckedWhy.keys()];
    const shown = planSameNameGuard({ files, listing: { entries, complete: false }, remembered, accepted });
    for (const name of shown.onPortal) {
      refused.set(name, 'same-name-on-portal');
      uncheckedWhy.delete(name);
    }
  }
  for (const reason of new Set(uncheckedWhy.values())) {
    const list = names.filter((name) => uncheckedWhy.get(name) === reason).join(', ');
    say(`Could not check Adobe's upload list for same-name files (${reason}) — uploading anyway: ${list}`);
  }
  return { refused, clean, releases: read.releases };
}

/** Ends once it has seen all that is wanted, if that is told. Null after a stop. */
async function readList(
  { run, exec, say }: Guard,
  wantedKeys?: Set<string>,
): Promise<PendingListRead | null> {
  const clearance = await exec.ensureCleared();
  if (clearance.kind === 'aborted') return null;
  if (clearance.kind === 'denied')
    return { entries: [], releases: [], complete: false, pagesRead: 0, reason: clearance.reason };
  const read = await scanAdobePendingList(exec, { wantedKeys, signal: run.signal });
  if (read.kind === 'aborted') return null;
  say(`Checked Adobe's upload list for same-name files: ${read.pagesRead} page(s)`);
  return read;
}
