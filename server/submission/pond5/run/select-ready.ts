import { type Emit, emitBrowser, emitError, emitStage, emptySummary } from '../../core/run-voice';
import { log } from '../portal/log';
import { withPond5Browser } from '../portal/login';
import { keepPond5BrowserOpen } from '../portal/review-window';
import { enterPond5, finish, runPond5Flow } from './flow';
import { selectReadyClips } from './selection';

const STOPPED = 'Pond5 select-ready stopped.';

/** Ticks the clips that are ready, and leaves the window to the user, who submits them. */
export function runPond5SelectReady(emit: Emit, signal: AbortSignal): Promise<void> {
  return runPond5Flow('select-ready', emit, async () => {
    emitStage(emit, 'browser-submit', 'Opening Pond5 My Uploads…');
    const end = await withPond5Browser({ mode: 'visible', signal }, async (session) => {
      const entry = await enterPond5(session, emit);
      if (signal.aborted) return { message: STOPPED };
      if ('error' in entry) {
        emitError(emit, 'error', entry.error);
        return { message: entry.error };
      }

      emitBrowser(emit, 'Selecting all ready clips (complete metadata)…', 'select-batch');
      const { selected, skippedIncomplete, hasMorePages } = await entry.onPortal((page) =>
        selectReadyClips(page, emit, signal),
      );
      log().info(`select-ready: ${selected} selected, ${skippedIncomplete} skipped`);
      if (signal.aborted) return { message: STOPPED };

      keepPond5BrowserOpen(session.leaveOpen().browser);
      const sentences = [
        `Selected ${selected} ready clip(s), skipped ${skippedIncomplete} incomplete.`,
        ...(hasMorePages
          ? ['More pages follow: submit these clips, then use Select ready files again.']
          : []),
        'The Pond5 browser is left open on the selected clips — review and submit them there.',
        'Close that Pond5 window before your next Pond5 action.',
      ];
      return { message: sentences.join(' ') };
    });
    finish(emit, end === 'stopped' ? { message: STOPPED } : end, emptySummary());
  });
}
