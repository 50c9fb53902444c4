import { Lock } from 'lucide-react';
import { type ReactElement, type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { EnrichedFile } from '../../../../common/library/records';
import { describeServerError } from '../../../lib/client/api';
import { fileNameOf } from '../../../lib/files/paths';
import { getGridLockEpoch, unlockGridEdits, useGridEditLock } from '../../../lib/view/grid-edit-lock';
import { Button } from '../../ui/button';
import { ScrollArea, Separator } from '../../ui/display';
import { Spinner } from '../../ui/spinner';
import { ask } from '../../workspace/state/questions';
import { CategoryCountryFields } from '../fields/CategoryCountryFields';
import { CONTENT_FLAGS, type ContentFlag, ContentFlagBoxes } from '../fields/ContentFlagBoxes';
import { MetadataTextFields } from '../fields/MetadataTextFields';
import { ModelReleaseSection } from '../releases/ModelReleaseSection';
import { DiscardChangesDialog, MissingFilesDialog } from './EditorDialogs';
import { useEditForm } from './edit-form';
import { useMultiFileMetadata } from './multi-file-metadata';

interface MultiFileMetadataEditorProps {
  files: readonly EnrichedFile[];
  /** Stands before Save. */
  headerAction?: ReactNode;
  headerNotice?: ReactNode;
}

/**
 * Edits several files in one step. Only the fields that were touched are written, and only with Save. Lives as
 * long as the edit lock is held, which keeps the selection as it is.
 */
export function MultiFileMetadataEditor({
  files,
  headerAction,
  headerNotice,
}: MultiFileMetadataEditorProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { remaining, paths, missingNames } = useLockedFiles(files);
  const { merged, isLoading, readFailure, batchPatch, batchCopyDescToTitle } =
    useMultiFileMetadata(remaining);
  const form = useEditForm(merged, missingNames.length > 0);
  const dirtyCount = Object.keys(form.unsaved).length;
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState<unknown>();
  const [question, setQuestion] = useState<'discard' | 'missing'>();
  useHeldLock(dirtyCount, isSaving);

  const save = async () => {
    const edit = getGridLockEpoch();
    setQuestion(undefined);
    setFailure(undefined);
    setSaving(true);
    try {
      await batchPatch(form.take());
      // Who did not wait for the save may be in the next edit by now.
      if (form.settle() && edit === getGridLockEpoch()) unlockGridEdits();
    } catch (error) {
      setFailure(error);
    } finally {
      setSaving(false);
    }
  };

  const copyToTitle = (overwrite: boolean) => {
    const { title, description } = form.unsaved;
    if (title !== undefined) {
      // The title is about to be the same for all files, which their different descriptions cannot be.
      if ((overwrite || title === '') && !form.mixed.has('description'))
        form.edit({ title: form.values.description });
      return;
    }
    const copy = () => {
      setFailure(undefined);
      batchCopyDescToTitle(overwrite, description?.trim()).catch(setFailure);
    };
    if (!overwrite || (form.values.title === '' && !form.mixed.has('title'))) return copy();
    // It goes past "Save", so "Cancel" could not bring them back.
    ask({
      title: { key: 'workspace:metadata.replaceTitles', values: { count: remaining.length } },
      confirm: { key: 'workspace:grid.replaceAll' },
      onConfirm: copy,
    });
  };

  return (
    <div className="flex h-full flex-col">
      <div className="flex flex-none flex-wrap items-center justify-end gap-x-1.5 gap-y-1 border-b px-3 py-1.5">
        <Lock size={14} className="flex-none" aria-hidden />
        <span className="min-w-0 flex-1 basis-16 text-sm leading-tight font-medium">
          {t('metadata.lockedHeader', { count: paths.length }).replace(/^🔒\s*/u, '')}
        </span>
        {isSaving && <Spinner />}
        {headerAction}
        <Button
          size="sm"
          variant="primary"
          disabled={dirtyCount === 0 || isSaving}
          onClick={() => (missingNames.length > 0 ? setQuestion('missing') : void save())}
        >
          {t('metadata.lockedSave')}
        </Button>
        <Button size="sm" onClick={() => (dirtyCount > 0 ? setQuestion('discard') : unlockGridEdits())}>
          {t('metadata.lockedCancel')}
        </Button>
      </div>
      {headerNotice}
      {(failure ?? readFailure) !== undefined && (
        <div role="alert" className="flex-none px-3 py-1 text-sm text-destructive select-text">
          {describeServerError(failure ?? readFailure, t)}
        </div>
      )}
      {isLoading ? (
        <div className="flex justify-center p-6">{readFailure === undefined && <Spinner />}</div>
      ) : (
        <FormFields files={remaining} form={form} onCopyToTitle={copyToTitle} />
      )}
      {/* Outside the scrolled fields: seen from each of the pickers, and it moves none of them. */}
      {form.replacesReleases && (
        <p role="status" className="flex-none border-t px-3 py-1.5 text-sm text-warning">
          {t('metadata.releasesReplaced')}
        </p>
      )}
      <DiscardChangesDialog
        open={question === 'discard'}
        dirtyCount={dirtyCount}
        onDiscard={unlockGridEdits}
        onKeepEditing={() => setQuestion(undefined)}
      />
      <MissingFilesDialog
        open={question === 'missing'}
        missingNames={missingNames}
        remainingCount={paths.length}
        onSaveRemaining={() => void save()}
        onCancel={() => setQuestion(undefined)}
      />
    </div>
  );
}

interface FormFieldsProps {
  files: readonly EnrichedFile[];
  form: ReturnType<typeof useEditForm>;
  onCopyToTitle: (overwrite: boolean) => void;
}

function FormFields({ files, form, onCopyToTitle }: FormFieldsProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { values, mixed, edit } = form;
  const placeholderOf = (field: string) => (mixed.has(field) ? t('metadata.differentValues') : undefined);
  const [first] = files;
  const videos = files.filter(({ mediaType }) => mediaType === 'video');
  return (
    <ScrollArea className="flex flex-1 flex-col gap-3 p-3">
      <div className="flex flex-col gap-1">
        <ContentFlagBoxes values={values} mixed={mixed} forced={first?.folderForcedFlags} onEdit={edit} />
        {foldersDecideOtherwise(files, form.unsaved) && (
          <p role="status" className="text-sm text-warning">
            {t('metadata.folderTypeKept')}
          </p>
        )}
      </div>
      <MetadataTextFields
        title={values.title}
        description={values.description}
        keywords={values.keywords}
        typedKeyword={form.typedKeyword}
        onTitleChange={(title) => edit({ title })}
        onDescriptionChange={(description) => edit({ description })}
        onKeywordsChange={(keywords) => edit({ keywords })}
        onTypedKeywordChange={form.typeKeyword}
        titlePlaceholder={placeholderOf('title')}
        descriptionPlaceholder={placeholderOf('description')}
        keywordsPlaceholder={placeholderOf('keywords')}
        keywordsNote={form.replacesKeywords ? t('metadata.keywordsReplaced') : undefined}
        onCopyDescriptionToTitle={onCopyToTitle}
      />
      <Separator />
      <ModelReleaseSection values={values} mixed={mixed} onEdit={edit} />
      <Separator />
      <CategoryCountryFields
        category={values.category}
        category2={values.category2}
        country={values.country}
        onCategoryChange={(category) => edit({ category })}
        onCategory2Change={(category2) => edit({ category2 })}
        onCountryChange={(country) => edit({ country })}
        categoryPlaceholder={placeholderOf('category')}
        category2Placeholder={placeholderOf('category2')}
        countryPlaceholder={placeholderOf('country')}
        filePath={first?.path ?? ''}
        videoPaths={videos.map(({ path }) => path)}
        shotSpeed={videos[0]?.shotSpeed}
      />
    </ScrollArea>
  );
}

/** Whether a mark that is to change stays as it is for some of the files. */
function foldersDecideOtherwise(
  files: readonly EnrichedFile[],
  edits: Partial<Record<ContentFlag, boolean>>,
): boolean {
  return CONTENT_FLAGS.some(
    (flag) =>
      edits[flag] !== undefined &&
      files.some((file) => file.folderForcedFlags?.[flag] && file[flag] !== edits[flag]),
  );
}

/** The files with which the edit began, as far as they are still there. */
function useLockedFiles(files: readonly EnrichedFile[]) {
  const [locked, setLocked] = useState(files);
  if (locked.length === 0 && files.length > 0) setLocked(files);
  return useMemo(() => {
    const current = new Map(files.map((file) => [file.path, file]));
    const remaining = locked.flatMap(({ path }) => current.get(path) ?? []);
    return {
      remaining,
      paths: remaining.map(({ path }) => path),
      missingNames: locked.filter(({ path }) => !current.has(path)).map(({ path }) => fileNameOf(path)),
    };
  }, [locked, files]);
}

/** Tells other screens what a discard would drop, and never leaves the lock behind. */
function useHeldLock(dirtyCount: number, isSaving: boolean): void {
  const { setDirtyCount, setSaving } = useGridEditLock();
  useEffect(() => setDirtyCount(dirtyCount), [setDirtyCount, dirtyCount]);
  useEffect(() => setSaving(isSaving), [setSaving, isSaving]);

  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
      // React may take an editor away and put it back within one update.
      queueMicrotask(() => !isShown.current && unlockGridEdits());
    };
  }, []);
}
