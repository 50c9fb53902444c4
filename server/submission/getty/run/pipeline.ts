import type { PipelineSummary } from '../../../../common/jobs/pipeline';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { wordMissing } from '../../../services/storage/settings';
import { installPopupDismisser } from '../../browser/page-steps';
import { withSession } from '../../browser/session';
import type { PipelineOptions, TrackedRun } from '../../core/agency';
import { CONTENT_TYPE_ORDER } from '../../core/files/batch-grouping';
import { cutIntoChunks, gettyCollisionKey } from '../../core/files/collision-guard';
import { leaveOutSubmitted, SENT_BEFORE_ADVICE } from '../../core/files/run-files';
import { LOG_TAGS } from '../../core/run-log';
import {
  type Emit,
  emitBrowser,
  emitEnd,
  emitError,
  emitNews,
  emitStage,
  emptySummary,
} from '../../core/run-voice';
import { recoverPendingRestore, restoreLanguage, takeoverLanguage } from '../language';
import { TypeNotOfferedError } from '../portal/page/create-batch';
import { throughPage } from '../portal/preferences';
import { loginToGettyEsp, storedCredentials } from '../sign-in';
import { processChunk } from './chunk/process-chunk';
import {
  type GettyGroups,
  leaveOut,
  leaveOutGenerated,
  leaveOutUnreleased,
  readAndGroupMetadata,
  selectFiles,
} from './file-selection';
import { settleOpenSubmits } from './open-submits';
import { type GettyRun, logRun, pathsOf } from './run-state';
import { closeOnStop } from './stop-guard';

const GETTY_MAX_BATCH_SIZE = 50;

export const runGettyPipeline: TrackedRun = async (options, emit, signal) => {
  const summary = emptySummary();
  try {
    const closingLine = await submitFiles(options, summary, emit, signal);
    logRun(`Summary: ${JSON.stringify(summary)}`);
    emitEnd(emit, closingLine, summary, signal);
  } catch (error) {
    debugError(LOG_TAGS.getty, `Pipeline error: ${errorText(error)}`);
    // A stop is told by the run's owner.
    if (!signal.aborted) emitError(emit, 'error', errorText(error));
    throw error;
  }
};

/** Gives the run's last line. */
async function submitFiles(
  options: PipelineOptions,
  summary: PipelineSummary,
  emit: Emit,
  signal: AbortSignal,
): Promise<string> {
  const { folder, runId, dryRun } = options;
  emitStage(emit, 'scanning', `Scanning ${folder} for images…`);
  const files = await selectFiles(folder, options.files);
  const totalFiles = files.length;
  emitNews(emit, { type: 'pipeline:started', agency: 'getty', folder, totalFiles, runId, dryRun });
  if (files.length === 0) return 'No images found in folder.';

  summary.totalFiles = files.length;
  emitStage(emit, 'recovery', `Checking DB status of ${files.length} images…`);
  const newFiles = await leaveOutSubmitted('getty', files, options.force, emit);
  summary.skipped = files.length - newFiles.length;
  if (newFiles.length === 0) {
    summary.advice = SENT_BEFORE_ADVICE;
    return `All ${files.length} files already submitted.`;
  }

  const groups = await readAndGroupMetadata(newFiles, summary, emit, signal, options.contentTypeOverride);
  if (signal.aborted) return 'Stopped before anything was sent to Getty.';
  await deliver(groups, options, summary, emit, signal);

  const { uploaded, submitted, failed, skipped } = summary;
  return options.dryRun
    ? `DRY RUN complete: ${uploaded} uploaded, ${failed} failed. Submit skipped.`
    : `Getty pipeline complete: ${submitted} submitted, ${failed} failed, ${skipped} skipped.`;
}

/** Whatever fails after a stop is that stop, and no error. */
async function deliver(
  groups: GettyGroups,
  options: PipelineOptions,
  summary: PipelineSummary,
  emit: Emit,
  signal: AbortSignal,
): Promise<void> {
  const credentials = storedCredentials();
  if (!credentials) {
    const missing = 'Missing Getty ESP credentials. Set them in Settings.';
    throw new Error(wordMissing('getty_esp_password', missing));
  }
  const onStatus = (text: string) => emitBrowser(emit, text, 'navigate');
  emitStage(emit, 'browser-submit', 'Launching browser for Getty ESP…');
  onStatus('Launching browser…');
  onStatus('Logging in to ESP…');

  const mode = options.headless ? 'headless' : 'visible';
  await withSession(
    { agency: 'getty', flow: 'submit', mode, signal, staysOpenOnStop: true },
    async (session) => {
      const { despiteStop } = closeOnStop(session, signal);
      const logIn = () => loginToGettyEsp(session, { ...credentials, onStatus, onNoLine: onStatus });
      const login = await logIn();
      if (!login.ok) throw new Error(login.error);

      await recoverPendingRestore(throughPage(session.page), session.profile);
      const takeover = await takeoverLanguage(session.page);
      try {
        const stopDismissing = await installPopupDismisser(session.page);
        await sendChunks({ options, summary, emit, signal, session, despiteStop, logIn }, groups);
        await session.saveCookies();
        await stopDismissing();
      } finally {
        // A page that is still loading would make the account English once more.
        if (signal.aborted) await session.close();
        await restoreLanguage(session.page, takeover, session.profile);
      }
    },
  );
}

async function sendChunks(run: GettyRun, groups: GettyGroups): Promise<void> {
  const settled = await settleOpenSubmits(run, Object.values(groups).flat());
  for (const contentType of CONTENT_TYPE_ORDER) {
    const toSend = groups[contentType].filter((entry) => !settled.has(entry));
    const chunks = cutIntoChunks(toSend, ({ file }) => gettyCollisionKey(file), GETTY_MAX_BATCH_SIZE);
    for (const [place, planned] of chunks.entries()) {
      run.signal.throwIfAborted();
      const accepted = leaveOutGenerated(run, contentType, planned);
      const entries = leaveOutUnreleased(run, contentType, accepted);
      if (entries.length === 0) continue;
      const label = chunks.length > 1 ? ` (batch ${place + 1}/${chunks.length})` : '';
      try {
        await processChunk(run, contentType, entries, label);
      } catch (error) {
        if (!(error instanceof TypeNotOfferedError)) throw error;
        const left = [...entries, ...chunks.slice(place + 1).flat()];
        const reasons = new Map(pathsOf(left).map((path) => [path, error.message]));
        leaveOut(run, contentType, left, 'error', reasons);
        break;
      }
    }
  }
}
