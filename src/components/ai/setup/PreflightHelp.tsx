import { type ReactElement, useEffect } from 'react';
import { useLlamacppSetup } from '../../../lib/ai/llamacpp/runtime';
import { usePinnedOllamaStatus } from '../../../lib/ai/ollama/pinned';
import { useOllamaSetupPrompt } from '../../../lib/ai/ollama/status';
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
  const hasModels = ollama.ollamaState.phase === 'ok';
  useEffect(() => {
    if (hasModels) onDismiss();
  }, [hasModels, onDismiss]);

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
        onInstalled={onDismiss}
      />
      <PinnedOllamaDownloadDialog
        open={pinned.showSetup}
        onClose={pinned.dismiss}
        onProvisioned={onDismiss}
      />
    </>
  );
}
