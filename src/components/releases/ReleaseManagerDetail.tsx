import { UserRound, X } from 'lucide-react';
import { type ReactElement, useEffect } from 'react';
import { ConfirmDialog } from '../common/ConfirmDialog';
import { useDeveloperMode } from '../shell/developer-mode';
import { IconButton } from '../ui/button';
import { cn } from '../ui/cn';
import { EmptyState } from '../ui/display';
import { CreatorIdentityDialog } from './dialogs/CreatorIdentityDialog';
import { GenerateReleaseDialog } from './dialogs/GenerateReleaseDialog';
import { ImportReleaseDialog } from './dialogs/ImportReleaseDialog';
import { ReleasePreviewDialog } from './dialogs/ReleasePreviewDialog';
import { ModelEditor } from './model/ModelEditor';
import { useManaged, useReleaseManager } from './state/manager';

/** Stands in place of the files: the selected model, and the dialogs of the tab. */
export function ReleaseManagerDetail(): ReactElement {
  const { store, flush, confirmDelete } = useReleaseManager();
  const notice = useManaged('notice');
  const detail = useManaged('detail');
  const pendingDelete = useManaged('pendingDelete');
  const importOpen = useManaged('importOpen');
  const isDeveloper = useDeveloperMode().enabled;

  useEffect(() => {
    // A browser's tab can be closed without asking.
    const flushWhenHidden = () => document.hidden && void flush();
    document.addEventListener('visibilitychange', flushWhenHidden);
    return () => {
      document.removeEventListener('visibilitychange', flushWhenHidden);
      void flush();
    };
  }, [flush]);

  return (
    <div className="flex min-h-0 flex-1 flex-col bg-background">
      {notice && (
        <div
          className={cn(
            'flex flex-none items-center gap-2 border-b py-1 ps-4 pe-2',
            notice.tone === 'success' ? 'border-success/40 bg-success/15' : 'border-warning/40 bg-warning/15',
          )}
        >
          <p role="status" className="min-w-0 flex-1 wrap-anywhere select-text">
            {notice.text}
          </p>
          <IconButton size="sm" label="Dismiss message" onClick={() => store.set({ notice: null })}>
            <X />
          </IconButton>
        </div>
      )}
      {detail ? (
        <ModelEditor key={detail.model.id} {...detail} />
      ) : (
        <EmptyState icon={<UserRound />} title="Select a model, or add one." />
      )}
      {detail && importOpen && <ImportReleaseDialog model={detail.model} />}
      {isDeveloper && <GenerationDialogs />}
      {pendingDelete && (
        <ConfirmDialog
          open
          title={`Delete ${pendingDelete.fullLegalName}?`}
          description="The record is removed. Every release already generated stays on disk — delete those yourself if you want them gone."
          confirmLabel="Delete record"
          variant="destructive"
          onConfirm={() => void confirmDelete()}
          onCancel={() => store.set({ pendingDelete: null })}
        />
      )}
    </div>
  );
}

function GenerationDialogs(): ReactElement {
  const { store, generate } = useReleaseManager();
  const preview = useManaged('preview');
  const blankPreview = useManaged('blankPreview');
  return (
    <>
      <GenerateReleaseDialog />
      <ReleasePreviewDialog
        docs={preview?.docs ?? []}
        busy={useManaged('generating')}
        onBack={() => store.set({ preview: null })}
        onSave={() => preview && void generate(preview.request)}
      />
      <ReleasePreviewDialog
        docs={blankPreview ? [blankPreview] : []}
        onBack={() => store.set({ blankPreview: '' })}
      />
      {useManaged('creatorOpen') && <CreatorIdentityDialog />}
    </>
  );
}
