import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AiPreflightState, useAiPreflight } from '../../../lib/ai/preflight';
import { isLocalProvider } from '../../../lib/ai/providers/presets';
import { aiSettingOrDefault } from '../../../lib/ai/providers/setting-keys';
import { useSettings } from '../../../lib/settings/settings';
import { dismissRunSummary } from '../../../processing/tasks/ai/ai-tasks';
import { retryRedoable } from '../../../processing/tasks/starting';
import { useAiRunSummary } from '../../../processing/tasks/use-tasks';
import { atFirstUse } from '../../common/at-first-use';
import { Spinner } from '../../ui/spinner';
import { AiRunSummaryDialog } from './AiRunSummaryDialog';

const PreflightHelp = atFirstUse(async () => (await import('./PreflightHelp')).PreflightHelp);

/** What the page shows before an AI run that cannot start at once, and after one that left files undone. */
export function AiReadiness(): ReactElement {
  const { settings } = useSettings();
  const { state, clearFailure } = useAiPreflight(settings.aiProvider);
  // It stays once it has been needed: a download that it began must outlive the next check.
  const [needsHelp, setNeedsHelp] = useState(false);
  if (state.failure && !needsHelp) setNeedsHelp(true);
  const unread = useAiRunSummary();
  // What has failed for want of a model is offered again once the user has read why, and has perhaps mended it.
  const summary = state.starting || state.failure ? null : unread;

  return (
    <>
      <AiStartingOverlay state={state} />
      {needsHelp && <PreflightHelp failure={state.failure} onDismiss={clearFailure} />}
      <AiRunSummaryDialog
        summary={summary}
        isCloud={!isLocalProvider(aiSettingOrDefault(settings, 'aiProvider'))}
        onDismiss={dismissRunSummary}
        onRetry={retryRedoable}
      />
    </>
  );
}

/** Clicks pass through it, for a model may take minutes to load. */
function AiStartingOverlay({ state }: { state: AiPreflightState }): ReactElement | null {
  const { t } = useTranslation();
  if (!state.starting) return null;
  return (
    <div className="pointer-events-none fixed inset-0 z-40 grid place-items-center">
      <div
        role="status"
        className="flex items-center gap-2.5 rounded-lg border bg-popover px-5 py-3.5 shadow-lg"
      >
        <Spinner size={16} />
        {t(state.startingKey)}
      </div>
    </div>
  );
}
