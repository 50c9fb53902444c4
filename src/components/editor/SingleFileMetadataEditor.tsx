import { useQuery, useQueryClient } from '@tanstack/react-query';
import { CircleAlert, Save } from 'lucide-react';
import { type ReactElement, type ReactNode, useEffect, useEffectEvent, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { EffectiveMetadata, EnrichedFile } from '../../../common/library/records';
import { toWritableMetadata, type WritableMetadata } from '../../../common/library/writable-metadata';
import { describeServerError } from '../../lib/client/api';
import { fileNameOf } from '../../lib/files/paths';
import { isFileGone, metadataQuery } from '../../lib/files/stored-metadata';
import { notify } from '../../lib/shell/toast';
import type { AiDispatch } from '../../processing/ai/enqueue';
import { useAiWriteLock } from '../../processing/ai/write-lock';
import {
  editFile,
  finishEdits,
  type PendingEdits,
  saveEdits,
  typeKeyword,
  usePendingEdits,
} from '../../processing/edits/pending-edits';
import { AiGenerateButton, AiWriteLockBanner } from '../ai/editor-parts';
import { SourceUnavailableLine } from '../common/source-unavailable';
import { Button, IconButton } from '../ui/button';
import { cn } from '../ui/cn';
import { Notice, ScrollArea, Separator } from '../ui/display';
import { SavingSigns, Spinner } from '../ui/spinner';
import { CategoryCountryFields } from './fields/CategoryCountryFields';
import { ContentFlagBoxes } from './fields/ContentFlagBoxes';
import { MetadataTextFields } from './fields/MetadataTextFields';
import { ModelReleaseSection } from './releases/ModelReleaseSection';

const BUTTON_MODES = { writing: 'generating', waiting: 'waiting' } as const;

interface SingleFileMetadataEditorProps {
  file: EnrichedFile;
  aiDispatch?: AiDispatch;
}

/** Edits one file. Every edit is saved by itself; the fields stay open meanwhile. */
export function SingleFileMetadataEditor({ file, aiDispatch }: SingleFileMetadataEditorProps): ReactElement {
  const { t } = useTranslation();
  const { path, sourceUnavailable } = file;
  const { data: record, error, isLoading, refetch } = useQuery(metadataQuery(path));
  const edits = usePendingEdits(path, record);
  const photo = record?.number;
  const aiLock = useAiWriteLock({
    file,
    activePaths: aiDispatch?.activePaths,
    onOutsideEngage: () => void finishEdits(path),
  });
  const isLocked = aiLock.locked || sourceUnavailable !== undefined;
  // The AI never starts over edits that could not be stored.
  const generate = ({ run }: AiDispatch) =>
    aiLock.runUnderLock(async () => ((await finishEdits(path)) ? [] : run([file])));

  const finish = useEffectEvent(async (leftPath: string) => {
    const failure = await finishEdits(leftPath);
    // The editor shows another file by now, so nobody would see the sign in its header.
    if (failure && !isFileGone(failure))
      notify.error(`${fileNameOf(leftPath)}: ${describeServerError(failure, t)}`);
  });
  useEffect(() => () => void finish(path), [path]);

  // What could not be saved when this file was left, when its drive went away or another photo took its path.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the edits were for the photo before
  useEffect(() => {
    if (!isLocked) void saveEdits(path);
  }, [path, isLocked, photo]);

  return (
    <div className="flex h-full flex-col" data-edited-file={path}>
      <Header name={file.name} edits={edits} isLocked={isLocked} onSave={() => void finishEdits(path)}>
        {aiDispatch && (
          <AiGenerateButton
            mode={aiLock.phase ? BUTTON_MODES[aiLock.phase] : 'idle'}
            disabled={isLoading || sourceUnavailable !== undefined}
            onClick={() => void generate(aiDispatch)}
          />
        )}
      </Header>
      {aiLock.phase && <AiWriteLockBanner phase={aiLock.phase} showStopHint={aiLock.showStopHint} />}
      {sourceUnavailable && <SourceUnavailableLine state={sourceUnavailable} className="px-3 py-1" />}
      {record ? (
        <Fields key={`${path} ${photo}`} file={file} record={record} edits={edits} isLocked={isLocked} />
      ) : error ? (
        <div className="p-3">
          <Notice tone="danger" className="select-text">
            <p>{describeServerError(error, t)}</p>
            <Button size="sm" className="mt-2" onClick={() => void refetch()}>
              {t('common:button.retry')}
            </Button>
          </Notice>
        </div>
      ) : (
        <div className="appear-late flex justify-center p-6">
          <Spinner />
        </div>
      )}
    </div>
  );
}

interface HeaderProps {
  name: string;
  edits: PendingEdits;
  isLocked: boolean;
  onSave: () => void;
  children: ReactNode;
}

function Header({ name, edits, isLocked, onSave, children }: HeaderProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { dirty, status } = edits;
  return (
    <div className="flex flex-none items-center gap-1 border-b px-2 py-1">
      <span className="min-w-0 flex-1 truncate text-center font-medium" title={name}>
        {name}
      </span>
      <StatusSign {...edits} />
      {children}
      <IconButton
        size="sm"
        label={t('metadata.saveNow')}
        disabled={!dirty || status === 'saving' || isLocked}
        onClick={onSave}
      >
        <Save className={cn(dirty && 'text-success')} />
      </IconButton>
    </div>
  );
}

function StatusSign({ status, failure }: PendingEdits): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <span className="flex w-4 flex-none justify-center">
      <SavingSigns status={status} />
      {status === 'error' && (
        <span role="alert" aria-label={t('metadata.saveFailed')} title={describeServerError(failure, t)}>
          <CircleAlert size={14} className="text-destructive" aria-hidden />
        </span>
      )}
    </span>
  );
}

interface FieldsProps {
  file: EnrichedFile;
  record: EffectiveMetadata;
  edits: PendingEdits;
  isLocked: boolean;
}

/** One instance for each photo, so that nothing half-done follows the user to the next one. */
function Fields({ file, record, edits, isLocked }: FieldsProps): ReactElement {
  const { path } = file;
  const values = { ...toWritableMetadata(record), ...edits.values };
  const { edit, onSave, onText, onChoice } = useEditing(path);
  const editAndSave = (changes: Partial<WritableMetadata>) => {
    edit(changes);
    onSave();
  };
  const videoPaths = useMemo(() => (file.mediaType === 'video' ? [path] : []), [file.mediaType, path]);

  return (
    <ScrollArea className="flex flex-1 flex-col gap-3 p-3">
      <ContentFlagBoxes
        values={values}
        forced={record.folderForcedFlags}
        onEdit={editAndSave}
        disabled={isLocked}
      />
      <MetadataTextFields
        title={values.title}
        description={values.description}
        keywords={values.keywords}
        typedKeyword={edits.typedKeyword}
        {...onText}
        onCopyDescriptionToTitle={(overwrite) => {
          if (overwrite || values.title === '') editAndSave({ title: values.description });
        }}
        onSave={onSave}
        disabled={isLocked}
        filePath={path}
      />
      <Separator />
      {/* Afresh, so that no list stays open over a file that has just been locked. */}
      <ModelReleaseSection key={String(isLocked)} values={values} onEdit={editAndSave} disabled={isLocked} />
      <Separator />
      <CategoryCountryFields
        category={values.category}
        category2={values.category2}
        country={values.country}
        {...onChoice}
        onSave={onSave}
        disabled={isLocked}
        filePath={path}
        videoPaths={videoPaths}
        shotSpeed={file.shotSpeed}
      />
    </ScrollArea>
  );
}

/** The same functions at every render: a key press is answered by the field that it changes, not by all of them. */
function useEditing(path: string) {
  const queryClient = useQueryClient();
  return useMemo(() => {
    const edit = (changes: Partial<WritableMetadata>) => editFile(queryClient, path, changes);
    return {
      edit,
      onSave: () => void saveEdits(path),
      onText: {
        onTitleChange: (title: string) => edit({ title }),
        onDescriptionChange: (description: string) => edit({ description }),
        onKeywordsChange: (keywords: string[]) => edit({ keywords }),
        onTypedKeywordChange: (text: string) => typeKeyword(queryClient, path, text),
      },
      onChoice: {
        onCategoryChange: (category: string) => edit({ category }),
        onCategory2Change: (category2: string) => edit({ category2 }),
        onCountryChange: (country: string) => edit({ country }),
      },
    };
  }, [queryClient, path]);
}
