import { type KeyboardEvent, type ReactElement, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { splitExtension } from '../../../../../common/library/file-names';
import type { FileOperations, FileRenameRequest } from '../../../../lib/files/file-operations';
import { type ChosenFile, numbersOf } from '../../../../lib/files/numbers';
import { notify } from '../../../../lib/shell/toast';
import { formatErrorSummary } from '../../../../lib/text/format';
import { Button } from '../../../ui/button';
import { cn } from '../../../ui/cn';
import { Dialog, DialogBody, DialogFooter } from '../../../ui/dialog';
import { ScrollArea } from '../../../ui/display';
import { Input } from '../../../ui/field';
import {
  EMPTY_RENAME_FIELDS,
  type RenameFields,
  RenamePatternForm,
  type RenamePatternType,
  ruleOf,
} from './RenamePatternForm';
import { previewRenames, type RenamePreview, renamesIn } from './rename-pattern';

interface NamedFile extends ChosenFile {
  name: string;
}

const RENAME_PREVIEW_LIMIT = 10;

interface RenameDialogProps {
  open: boolean;
  files: readonly NamedFile[];
  /** The dialog waits for it and takes no second answer meanwhile. */
  onConfirm: (renames: FileRenameRequest[]) => Promise<void>;
  onCancel: () => void;
}

/** Opens for the files given to `startRename`. After a failure it stays as it was, so each file keeps its number. */
export function useRenameFlow(
  renameFiles: FileOperations['renameFiles'],
  onRenamed: () => void,
): { startRename: (files: readonly NamedFile[]) => void; dialogProps: RenameDialogProps } {
  const [files, setFiles] = useState<readonly NamedFile[]>([]);
  const done = useRef(new Set<string>());

  const startRename = (files: readonly NamedFile[]) => {
    done.current = new Set();
    setFiles(files);
  };

  const onConfirm = async (renames: FileRenameRequest[]) => {
    const left = renames.filter(({ oldPath }) => !done.current.has(oldPath));
    const { renamed, errors } = await renameFiles(left, numbersOf(files));
    if (errors.length === 0) {
      setFiles([]);
      onRenamed();
      return;
    }
    for (const path of renamed) done.current.add(path);
    notify.error(formatErrorSummary(null, errors, errors.length));
  };

  return {
    startRename,
    dialogProps: { open: files.length > 0, files, onConfirm, onCancel: () => setFiles([]) },
  };
}

export function RenameDialog(props: RenameDialogProps): ReactElement {
  const { open, files, onCancel } = props;
  const { t } = useTranslation('workspace');
  // Lives as long as the screen: who renames one shoot by number renames the next one so, too.
  const [patternType, setPatternType] = useState<RenamePatternType>('sequential');
  // The server renames all that it was asked to: closed meanwhile, the dialog would only hide that.
  const [busy, setBusy] = useState(false);
  const onConfirm: RenameDialogProps['onConfirm'] = async (renames) => {
    setBusy(true);
    await props.onConfirm(renames).finally(() => setBusy(false));
  };
  const several = files.length > 1;
  return (
    <Dialog
      open={open}
      onClose={onCancel}
      title={several ? t('rename.titleMulti', { count: files.length }) : t('rename.titleSingle')}
      description={several ? t('rename.descMulti') : t('rename.descSingle')}
      width={several ? 640 : 448}
      dismissible={!busy}
      closeButton={!busy}
    >
      <RenameForm
        {...props}
        busy={busy}
        onConfirm={onConfirm}
        patternType={patternType}
        onPatternTypeChange={setPatternType}
      />
    </Dialog>
  );
}

interface RenameFormProps extends RenameDialogProps {
  busy: boolean;
  patternType: RenamePatternType;
  onPatternTypeChange: (type: RenamePatternType) => void;
}

/** Lives only while the dialog is open, so each time the fields start anew. */
function RenameForm({
  files,
  busy,
  onConfirm,
  onCancel,
  patternType,
  onPatternTypeChange,
}: RenameFormProps): ReactElement {
  const { t } = useTranslation('common');
  const [fields, setFields] = useState<RenameFields>(EMPTY_RENAME_FIELDS);
  const [typedName, setTypedName] = useState<string>();

  const single = files.length === 1 ? files[0] : undefined;
  const { base = '', extension = '' } = single ? splitExtension(single.name) : {};
  const name = typedName ?? base;

  // Random names are drawn here, once for each change of the input: what is shown is what is sent.
  const preview = useMemo(() => {
    const isSingle = files.length === 1;
    const rule = isSingle
      ? ({ type: 'direct', name: name + extension } as const)
      : ruleOf(patternType, fields);
    return previewRenames(files, rule);
  }, [files, name, extension, patternType, fields]);
  const renames = renamesIn(preview);
  const canRename = renames.length > 0 && !busy && !(single && name.trim() === '');

  const confirm = () => {
    if (canRename) void onConfirm(renames);
  };
  const confirmOnEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing || pressesButton(event.target)) return;
    event.preventDefault();
    confirm();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Enter works in every field of the dialog
    <div className="contents" onKeyDown={confirmOnEnter}>
      <DialogBody className="flex flex-col gap-3">
        {single ? (
          <SingleRenameForm value={name} extension={extension} onChange={setTypedName} />
        ) : (
          <>
            <RenamePatternForm
              type={patternType}
              fields={fields}
              onTypeChange={onPatternTypeChange}
              onFieldsChange={setFields}
            />
            <RenamePreviewList preview={preview} />
          </>
        )}
      </DialogBody>
      <DialogFooter>
        <Button disabled={busy} onClick={onCancel}>
          {t('button.cancel')}
        </Button>
        <Button variant="primary" busy={busy} disabled={!canRename} onClick={confirm}>
          {busy ? t('button.renaming') : t('button.rename')}
        </Button>
      </DialogFooter>
    </div>
  );
}

/** Enter on a button presses that button; the choices of a rule are none in that sense. */
function pressesButton(target: EventTarget): boolean {
  return target instanceof HTMLButtonElement && target.getAttribute('role') !== 'radio';
}

function SingleRenameForm({
  value,
  extension,
  onChange,
}: {
  value: string;
  extension: string;
  onChange: (name: string) => void;
}): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <div className="flex items-center gap-1.5">
      <Input
        aria-label={t('properties.fileName')}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      {extension && <span className="flex-none text-muted-foreground">{extension}</span>}
    </div>
  );
}

function RenamePreviewList({ preview }: { preview: readonly RenamePreview[] }): ReactElement {
  const { t } = useTranslation('workspace');
  const hidden = preview.length - RENAME_PREVIEW_LIMIT;
  return (
    <ScrollArea tabIndex={0} className="max-h-72 rounded-md border bg-background p-2 font-mono text-sm">
      {preview.slice(0, RENAME_PREVIEW_LIMIT).map(({ oldName, newName, oldPath }) => (
        <div key={oldPath} className="flex gap-2 leading-6">
          <span className="min-w-0 flex-1 truncate" title={oldName}>
            {oldName}
          </span>
          <span className="text-muted-foreground">→</span>
          <span
            className={cn(
              'min-w-0 flex-1 truncate',
              newName === oldName ? 'text-muted-foreground' : 'font-semibold',
            )}
            title={newName}
          >
            {newName}
          </span>
        </div>
      ))}
      {hidden > 0 && (
        <div className="mt-1 text-muted-foreground">{t('rename.previewMore', { count: hidden })}</div>
      )}
    </ScrollArea>
  );
}
