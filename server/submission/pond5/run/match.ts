/* Pond5 takes a second upload of the same file without a word, so the run looks first. It has only names to go by. */

import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { pathKey } from '../../../lib/path-key';
import { recordProvenUploads, uploadsTo } from '../../../services/status-controller/upload-records';
import { getDb } from '../../../services/storage/database';
import { placeNow } from '../../../services/storage/moved-files';
import { emitBrowser, emitFile } from '../../core/run-voice';
import { keepAsUploaded, noteTransit, type Transit } from '../../core/same-name/in-transit';
import { MARKED_REASON, sentAsText } from '../../core/untracked/files';
import { type Found, standingsIn } from '../../core/untracked/standing';
import { nameKey, type Pond5Clip } from '../portal/listing';
import { noteListed } from './in-transit';
import { LISTED_ADVICE } from './outcome';
import { type Pond5Run, skipFile } from './run-state';

const ALREADY_UPLOADED = 'already uploaded (skipped to avoid duplicate)';
const NEW_VERSION_HINT =
  'To send a new version of a file that was uploaded already, delete its old clip on Pond5 and use Clear Uploaded first.';
const NAME_TAKEN = 'another file has this name on Pond5 (rename this one, or submit the other first)';
/** It may be the file's own clip: after a move outside the program its upload record has its old path. */
const NAME_LISTED = `Pond5 lists a clip of this name. ${LISTED_ADVICE}`;
const MAY_HAVE_ARRIVED =
  'may have reached Pond5 just as an earlier upload broke off — look there: mark it as uploaded if you have submitted it, else send it again later';

/** Of selected files whose names Pond5 cannot tell apart, the first goes on. */
export function leaveOutNamesakes(run: Pond5Run): string[] {
  const byKey = new Map<string, string>();
  for (const name of new Set(run.options.files)) {
    if (byKey.has(nameKey(name))) skipAsNameTaken(run, name);
    else byKey.set(nameKey(name), name);
  }
  return [...byKey.values()];
}

interface Unlisted {
  toUpload: string[];
  /** An earlier run has sent them, and Pond5 is still at work on them. */
  underWay: string[];
}

/** Records the selected files that are listed, also those without metadata. Gives the rest of the batch. */
export function matchBatch(
  run: Pond5Run,
  snapshot: readonly Pond5Clip[],
  selected: readonly string[],
  batch: readonly string[],
): Unlisted {
  const { folder, mode } = run.options;
  // The newest of each name, which stands first in the listing.
  const clips = new Map(snapshot.toReversed().map((clip) => [nameKey(clip.originalFilename), clip]));
  const isListed = (name: string) => clips.has(nameKey(name));
  const find = standingsIn('pond5', folder, isListed, nameKey);
  const isAnothers = namesUploadedFromElsewhere(folder, find);
  const unlisted: Unlisted = { toUpload: [], underWay: [] };
  for (const name of batch) {
    const { standing, own, last, sentAs } = find(name);
    if (mode === 'apply-only' && standing !== 'listed') {
      run.notFound.push(name);
      skipAndSay(run, name, 'not found on Pond5 (upload it first)', 'not found on Pond5 — upload it first');
      continue;
    }
    switch (standing) {
      case 'listed':
        if (isAnothers(name)) {
          run.nameListed.push(name);
          skipAndSay(run, name, NAME_LISTED);
        } else {
          run.targetClipIds.add(clips.get(nameKey(name))!.clipId);
          if (mode !== 'apply-only') skipAndSay(run, name, ALREADY_UPLOADED);
        }
        break;
      case 'renamed':
        if (own && isListed(own.name)) recordSent(run, name, own);
        holdBack(run, name, sentAsText(sentAs));
        break;
      case 'on its way':
        unlisted.underWay.push(name);
        skipAndSay(run, name, ALREADY_UPLOADED);
        break;
      case 'doubtful':
        if (own) noteTold(run, name, own);
        holdBack(run, name, MAY_HAVE_ARRIVED);
        break;
      case 'marked':
      case 'left':
        if (own) recordSent(run, name, own);
        run.marked.push(name);
        skipAndSay(run, name, MARKED_REASON);
        break;
      case 'name taken':
        // What left from a place that is empty by now may be this very file.
        if (last && !existsSync(last.absPath)) holdBack(run, name, MAY_HAVE_ARRIVED);
        else skipAsNameTaken(run, name);
        break;
      case 'new':
        keepAsUploaded('pond5', last);
        unlisted.toUpload.push(name);
    }
  }
  const proven = selected.filter((name) => isListed(name) && !isAnothers(name));
  if (proven.length > 0 && mode !== 'apply-only') emitBrowser(run.emit, NEW_VERSION_HINT, 'dedupe');
  recordProvenUploads('pond5', folder, proven);
  noteListed(proven);
  return unlisted;
}

function noteTold({ options }: Pond5Run, name: string, own: Transit): void {
  noteTransit('pond5', nameKey(own.name), { ...own, absPath: resolve(options.folder, name), isTold: true });
}

function recordSent(run: Pond5Run, name: string, sent: Transit): void {
  recordProvenUploads('pond5', run.options.folder, [name], [sent.name]);
  noteListed([sent.name]);
}

function holdBack(run: Pond5Run, name: string, error: string): void {
  run.heldBack.push(name);
  run.summary.failed++;
  emitFile(run.emit, name, 'error', { error });
  emitBrowser(run.emit, `${name}: ${error}`, 'dedupe');
}

/** Cameras count from C0001 again on every card. */
function namesUploadedFromElsewhere(
  folder: string,
  find: (name: string) => Found,
): (name: string) => boolean {
  const uploads = uploadsTo(getDb(), 'pond5');
  const ownUploads = new Map(uploads.map((upload) => [pathKey(upload.path), upload]));
  const names = new Set(uploads.map(({ sentAs }) => nameKey(sentAs)));
  // A mark by hand does not tell when the file went.
  const byRuns = uploads.filter(({ source }) => source === 'run');
  const lastSent = new Map(byRuns.map(({ sentAs, uploadedAt }) => [nameKey(sentAs), uploadedAt]));
  return (name) => {
    const transit = find(name).last;
    const ownKey = pathKey(placeNow('pond5', resolve(folder, name)));
    const own = ownUploads.get(ownKey);
    // Whoever marks a file after the clip has left says that it is this one's, moved outside the program.
    const isMarkedSince = own !== undefined && own.uploadedAt > (transit?.leftAt ?? Infinity);
    if (transit && !isMarkedSince) return pathKey(transit.absPath) !== ownKey;
    if (!own) return names.has(nameKey(name));
    // Its own clip is listed under the name that it had then.
    if (nameKey(own.sentAs) !== nameKey(name)) return true;
    // A later namesake could go up only after this file's clip had left the listing.
    return own.uploadedAt < (lastSent.get(nameKey(name)) ?? 0);
  };
}

function skipAsNameTaken(run: Pond5Run, name: string): void {
  run.nameTaken.push(name);
  skipAndSay(run, name, NAME_TAKEN);
}

function skipAndSay(run: Pond5Run, name: string, reason: string, line = reason): void {
  skipFile(run, name, reason);
  emitBrowser(run.emit, `${name}: ${line}`, 'dedupe');
}
