import i18next from 'i18next';
import { type ReactElement, useCallback, useEffect, useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { EnrichedFile } from '../../../../common/library/records';
import {
  countUnavailableFiles,
  findUnavailableRoot,
  firstUnavailableState,
  type SourceRoot,
  SourceUnavailableError,
  sourceUnavailableMessageKey,
  type UnavailableSourceState,
} from '../../../lib/files/sources';
import { isFolderNotFoundError } from '../../../lib/folders/listing/folder-contents';
import { notify } from '../../../lib/shell/toast';
import { useLatest } from '../../../lib/view/use-latest';
import { Button } from '../../ui/button';
import { Notice } from '../../ui/display';
import type { ContextActionId } from '../state/context-actions';

/** Actions that need the file itself, not only what the library knows of it. */
const SOURCE_GUARDED_ACTIONS: ReadonlySet<ContextActionId> = new Set([
  'open-app',
  'generate-ai',
  'submit-adobe',
  'submit-shutterstock',
  'submit-getty',
]);

type GuardedFile = Pick<EnrichedFile, 'path' | 'sourceUnavailable'>;

export interface SourceGuard {
  /** True when the action must not run; the user has then been told why. */
  blockAction: (action: ContextActionId, files: readonly GuardedFile[]) => boolean;
  /** Why a file cannot be previewed now; nothing when it can. */
  previewState: (path: string) => UnavailableSourceState | undefined;
}

/** Keeps actions off files whose drive is away, and looks now and then whether it is back. */
export function useSourceGuard(
  workspaces: readonly SourceRoot[],
  checkAccessibility: () => unknown,
): SourceGuard {
  useInterval(checkAccessibility);
  return useMemo(
    () => ({
      blockAction: (action, files) => SOURCE_GUARDED_ACTIONS.has(action) && blockUnavailableFiles(files),
      previewState: (path) => findUnavailableRoot(path, workspaces)?.state,
    }),
    [workspaces],
  );
}

/** True when one of the files is on a drive that is away; the user has then been told. */
export function blockUnavailableFiles(files: readonly GuardedFile[]): boolean {
  const count = countUnavailableFiles(files);
  if (count === 0) return false;
  const reason = i18next.t(sourceUnavailableMessageKey(firstUnavailableState(files) ?? 'unreachable'));
  if (files.length === 1) notify.error(reason);
  else {
    const text = i18next.t('errors:folders.sourceUnavailableSelection', { count, total: files.length });
    notify.error(text, { description: reason });
  }
  return true;
}

interface SourceUnavailable {
  error: SourceUnavailableError | null;
  retry: () => void;
}

/** Picks the absent drive out of the folder's errors; `onChange` hears when it goes away or comes back. */
export function useSourceUnavailable(
  error: unknown,
  refetch: () => unknown,
  onChange: () => unknown,
): SourceUnavailable {
  const unavailable = error instanceof SourceUnavailableError ? error : null;
  const isAway = unavailable !== null;
  const wasAway = useRef(false);
  useEffect(() => {
    if (wasAway.current === isAway) return;
    wasAway.current = isAway;
    onChange();
  }, [isAway, onChange]);

  const retry = useCallback(() => {
    refetch();
    onChange();
  }, [refetch, onChange]);
  return { error: unavailable, retry };
}

/** Whether the folder can be shown and its files worked on. */
export function canActOnFolder(
  sourceUnavailable: SourceUnavailableError | null,
  folderError: unknown,
): boolean {
  return !sourceUnavailable && !isFolderNotFoundError(folderError);
}

/** Stands in the place of a folder that is gone; any other error is left to the screen. */
export function FolderNotFoundNotice({
  error,
  onRetry,
}: {
  error: unknown;
  onRetry: () => void;
}): ReactElement | null {
  const { t } = useTranslation();
  if (!isFolderNotFoundError(error)) return null;
  return (
    <div role="alert">
      <Notice tone="warning" className="select-text">
        <p className="font-medium">{t('workspace:folderNotFound.title')}</p>
        <p className="mt-1">{t('workspace:folderNotFound.body')}</p>
        <p className="mt-1 break-all font-mono">
          {t('workspace:folderNotFound.folder', { path: error.path })}
        </p>
        <Button size="sm" className="mt-2" onClick={onRetry}>
          {t('common:button.retry')}
        </Button>
      </Notice>
    </div>
  );
}

const LOOK_INTERVAL_MS = 30_000;

/** Calls the latest callback again and again for as long as the component is there. */
function useInterval(callback: () => unknown): void {
  const latest = useLatest(callback);
  useEffect(() => {
    const timer = setInterval(() => latest.current(), LOOK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, []);
}
