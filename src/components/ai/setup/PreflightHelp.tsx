import { type ReactElement, useCallback, useEffect } from 'react';
import { useLlamacppSetup } from '../../../lib/ai/llamacpp/runtime';
import { usePinnedOllamaStatus } from '../../../lib/ai/ollama/pinned';
import { useOllamaSetupPrompt } from '../../../lib/ai/ollama/status';
import { forgetRefusal } from '../../../processing/tasks/ai/ai-tasks';
import { AiPreflightFailureDialog, type AiPreflightFailureDialogProps } from './AiPreflightFailureDialog';
import { LlamacppSetupDialog } from './llamacpp/LlamacppSetupDialog';
import { AiStatusBanner } from './ollama/AiStatusBanner';
import { PinnedOllamaDownloadDialog } from './ollama/PinnedOllamaDownloadDialog';

/** Says why the AI cannot run, and opens the dialog that downloads what is missing. Once that is there, it is silent. */
export function PreflightHelp(
  props: Pick<AiPreflightFailureDialogProps, 'failure' | 'onDismiss'>,
): ReactElement {
  const ollama = useOllamaSetupPrompt();
  const llamacpp = useLlamacppSetup();
  const pinned = usePinnedOllamaStatus();
  const { onDismiss } = props;
  const onMended = useCallback(() => {
    forgetRefusal();
    onDismiss();
  }, [onDismiss]);
  const hasModels = ollama.ollamaState.phase === 'ok';
  useEffect(() => {
    if (hasModels) onMended();
  }, [hasModels, onMended]);

  return (
    <>
      <AiPreflightFailureDialog
        {...props}
        onPullModel={ollama.openSetup}
        onDownloadLlamacpp={llamacpp.openSetup}
        onDownloadPinned={pinned.openSetup}
        onRetryPinned={pinned.openReinstall}
      />
      {ollama.showSetup && (
        <AiStatusBanner state={ollama.ollamaState} onDismiss={ollama.dismiss} onRetry={ollama.recheck} />
      )}
      <LlamacppSetupDialog
        open={llamacpp.showSetup}
        onClose={llamacpp.dismiss}
        entryId={llamacpp.entryId}
        state={llamacpp}
        onInstalled={onMended}
      />
      <PinnedOllamaDownloadDialog open={pinned.showSetup} onClose={pinned.dismiss} onProvisioned={onMended} />
    </>
  );
}
