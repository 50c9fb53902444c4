import { countOf, emitFile } from '../../core/run-voice';
import { itOrThem } from '../../core/untracked/voice';
import { emitProgress } from '../events';
import { forgetLeaving } from '../in-transit';
import { log } from '../log';
import { readUnfinishedWithRelogin } from '../portal/session-holder';
import { NO_UPLOAD_HOST, portalUploadHost } from '../portal/upload/request';
import { awaitArrival, noteArrived, noteRead, type Run } from './run-state';
import { namesOf, uploadThroughWebsite } from './website-steps';

/** The files that the agency dropped after their FTP transfer get one more chance, through the website. */
export async function resendDroppedViaPortal(run: Run): Promise<void> {
  const { summary, signal, emit } = run;
  const names = summary.dropped;
  if (names.length === 0 || signal.aborted) return;
  if (!portalUploadHost()) {
    log().warn(`not uploaded again — still dropped: ${names.join(', ')}. ${NO_UPLOAD_HOST}`);
    for (const name of names) emitFile(emit, name, 'error', { error: NO_UPLOAD_HOST });
    return;
  }
  log().info(
    `dropped by Depositphotos — uploading again through the Depositphotos website: ${names.join(', ')}`,
  );
  tellResending(run);

  const read = await readUnfinishedWithRelogin(run.holder, names, signal);
  if (read === 'aborted') return;
  if ('failure' in read) {
    const { code } = read.failure;
    return log().warn(
      `Unfinished could not be re-read before the re-send (${code}) — the dropped files stay dropped`,
    );
  }
  noteRead(run, read.index);
  const late = names.filter((name) => read.index.has(name));
  if (late.length > 0) {
    log().info(`in Unfinished after all — not sent again: ${late.join(', ')}`);
    noteArrived(run, late);
    summary.dropped = names.filter((name) => !read.index.has(name));
    if (summary.dropped.length === 0) return;
    tellResending(run);
  }

  const { uploaded, failed } = await uploadThroughWebsite(
    run,
    summary.dropped,
    ({ code }) => code === 'stopping',
  );
  summary.dropped = namesOf(failed);
  // Else the next run would wait for them and try the website again, and never come to send them by FTP.
  forgetLeaving(summary.dropped);
  if (failed.length > 0) log().warn(`not uploaded again — still dropped: ${summary.dropped.join(', ')}`);

  const { arrived, pending, error } = await awaitArrival(run, uploaded, { untracked: uploaded });
  summary.droppedResent = arrived;
  summary.pending = summary.pending.concat(pending);
  if (error) {
    log().warn(
      `the wait for the files uploaded again ended in error: ${error} — they are left as still being processed`,
    );
  }
}

function tellResending({ emit, summary }: Run): void {
  const count = summary.dropped.length;
  const message = `Depositphotos lost ${countOf(count)} sent by FTP — uploading ${itOrThem(count)} again through the Depositphotos website…`;
  emitProgress(emit, { code: 'resending', message, params: { count } });
}
