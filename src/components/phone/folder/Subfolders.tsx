import { CornerLeftUp, ImagePlus, type LucideIcon, Plus, X } from 'lucide-react';
import { type ReactElement, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { FolderEntry } from '../../../../common/library/records';
import { describeServerError } from '../../../lib/client/api';
import { folderContentTypeLabel } from '../../../lib/folders/content-type-colors';
import { deleteFolderWarning } from '../../../lib/folders/folder-flags';
import { createFolder, deleteFolder } from '../../../lib/folders/folders';
import { notify } from '../../../lib/shell/toast';
import { ConfirmDialog } from '../../common/ConfirmDialog';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';
import { Input } from '../../ui/field';
import type { Library } from '../../workspace/library/use-library';
import { TouchIconButton } from '../sheets/Sheet';
import { CARD, FolderCard } from './FolderCard';

interface SubfoldersProps {
  path: string;
  /** None in a workspace's own folder. */
  parent?: string;
  canAct: boolean;
  library: Library;
}

interface Deletion extends FolderEntry {
  warning: string | null;
  error?: string;
}

/** Up, new folder and import, and below them the folders in the open one. */
export function Subfolders({ path, parent, canAct, library }: SubfoldersProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { folder, navigation, fileActions } = library;
  const { flags, colors } = library.folderTypes;
  const [isNaming, setNaming] = useState(false);
  const [deletion, setDeletion] = useState<Deletion | null>(null);
  if (isNaming && !canAct) setNaming(false);

  const create = async (name: string) => {
    setNaming(false);
    if (!name) return;
    const outcome = await createFolder(path, name);
    if (outcome.ok) await folder.refetch();
    else notify.error(describeServerError(outcome.error, t));
  };
  const askToDelete = async (entry: FolderEntry) =>
    setDeletion({ ...entry, warning: await deleteFolderWarning(entry.path, t, flags.data[entry.path]) });
  const remove = async (asked: Deletion) => {
    const error = await deleteFolder(asked.path).catch((reason: unknown) => reason);
    setDeletion((open) => (open && error ? { ...asked, error: describeServerError(error, t) } : null));
    if (!error) await folder.refetch();
  };

  return (
    <div className="grid grid-cols-5 gap-1.5 px-3">
      {isNaming ? (
        <NameField onCreate={create} onClose={() => setNaming(false)} />
      ) : (
        <div className="col-span-full grid grid-cols-subgrid">
          {parent && (
            <ActionCard
              icon={CornerLeftUp}
              label={t('mobile.up')}
              onClick={() => navigation.navigateToFolder(parent)}
            />
          )}
          {canAct && (
            <ActionCard icon={Plus} label={t('subfolders.newFolder')} onClick={() => setNaming(true)} />
          )}
          {canAct && (
            <ActionCard
              className="col-start-5"
              icon={ImagePlus}
              label={t('subfolders.import')}
              onClick={() => fileActions.pickFilesForImport(path)}
            />
          )}
        </div>
      )}
      {folder.contents?.folders.map((entry) => (
        <FolderCard
          key={entry.path}
          path={entry.path}
          name={entry.name}
          color={folderContentTypeLabel(flags.data[entry.path], colors).color}
          onOpen={navigation.navigateToFolder}
          onHold={() => void askToDelete(entry)}
        />
      ))}
      {deletion && (
        <ConfirmDialog
          open
          defaultToCancel
          variant="destructive"
          title={t('mobile.deleteFolder')}
          description={t('mobile.deleteFolderConfirm', { name: deletion.name })}
          additionalWarning={[deletion.warning, deletion.error].filter(Boolean).join(' ') || undefined}
          confirmLabel={t('common:button.delete')}
          onConfirm={() => void remove(deletion)}
          onCancel={() => setDeletion(null)}
        />
      )}
    </div>
  );
}

function ActionCard(props: {
  icon: LucideIcon;
  label: string;
  className?: string;
  onClick: () => void;
}): ReactElement {
  const { icon: Icon, label, className, onClick } = props;
  return (
    <button
      type="button"
      className={cn(CARD, 'border-dashed bg-transparent text-muted-foreground', className)}
      onClick={onClick}
    >
      <Icon aria-hidden size={20} />
      {label}
    </button>
  );
}

function NameField({
  onCreate,
  onClose,
}: {
  onCreate: (name: string) => void;
  onClose: () => void;
}): ReactElement {
  const { t } = useTranslation('workspace');
  const [name, setName] = useState('');
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current?.focus(), []);
  const addToday = () => {
    const now = new Date();
    setName(`${name}${now.getFullYear() * 10_000 + (now.getMonth() + 1) * 100 + now.getDate()}`);
    field.current?.focus();
  };
  return (
    <form
      className="col-span-full flex h-16 items-center gap-1.5"
      onSubmit={(event) => {
        event.preventDefault();
        onCreate(name.trim());
      }}
    >
      <Input
        ref={field}
        className="min-w-0 flex-1"
        aria-label={t('subfolders.folderName')}
        placeholder={t('subfolders.folderName')}
        value={name}
        onChange={(event) => setName(event.target.value)}
        onKeyDown={({ key, nativeEvent }) => key === 'Escape' && !nativeEvent.isComposing && onClose()}
      />
      <Button type="submit" variant="primary">
        {t('common:button.create')}
      </Button>
      <Button onClick={addToday}>{t('mobile.today')}</Button>
      <TouchIconButton icon={X} label={t('common:button.close')} onClick={onClose} />
    </form>
  );
}
