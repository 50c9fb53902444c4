import { keepPreviousData, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ContentTypeGroup, FolderFlags } from '../../../../common/library/records';
import { describeServerError } from '../../../lib/client/api';
import { ALL_FOLDER_CONTENTS } from '../../../lib/client/queries';
import { isPathWithin } from '../../../lib/files/paths';
import {
  type FolderFlagChange,
  type FolderFlagsMap,
  fetchFolderFlagsBatch,
  isRetypeBlocked,
  readFolderFlagsCache,
  saveFolderFlag,
  writeFolderFlagsCache,
} from '../../../lib/folders/folder-flags';
import { type FolderTypeSlug, folderFlagNameForGroup } from '../../../lib/folders/folder-types';
import { notify } from '../../../lib/shell/toast';

/** The page's storage is small and other things need it too. */
const MAX_STORED_FOLDERS = 3000;
const STORE_DELAY_MS = 300;

const FLAG_NAMES = ['commercial', 'editorial', 'aiGenerated', 'illustration'] as const;

export interface KnownFolderFlags {
  /** Everything that was ever answered, beginning with what the last visit knew. */
  data: FolderFlagsMap;
  isLoading: boolean;
}

/** The content types of the folders and of those directly in them. */
export function useFolderFlags(paths: readonly string[]): KnownFolderFlags {
  const sorted = useMemo(() => [...new Set(paths)].sort(), [paths]);
  const { data, isPending, isPlaceholderData } = useQuery({
    queryKey: ['folder-flags', sorted],
    queryFn: () => fetchFolderFlagsBatch(sorted),
    enabled: sorted.length > 0,
    staleTime: 60_000,
    placeholderData: keepPreviousData,
  });

  const [known, setKnown] = useState(readFolderFlagsCache);
  const [answer, setAnswer] = useState<FolderFlagsMap>();
  if (data && data !== answer) {
    setAnswer(data);
    setKnown(withAnswer(known, data));
  }
  useEffect(() => {
    const timer = setTimeout(() => writeFolderFlagsCache(firstOf(known, MAX_STORED_FOLDERS)), STORE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [known]);

  return { data: known, isLoading: sorted.length > 0 && (isPending || isPlaceholderData) };
}

/** What was answered last comes first, so that it is what the storage keeps. */
function withAnswer(known: FolderFlagsMap, answer: FolderFlagsMap): FolderFlagsMap {
  const isKnown = Object.entries(answer).every(([path, flags]) => sameFlags(known[path], flags));
  return isKnown ? known : { ...answer, ...known, ...answer };
}

function sameFlags(a: FolderFlags | undefined, b: FolderFlags): boolean {
  return FLAG_NAMES.every((name) => a?.[name] === b[name]);
}

function firstOf(map: FolderFlagsMap, count: number): FolderFlagsMap {
  return Object.fromEntries(Object.entries(map).slice(0, count));
}

export interface SetFolderFlag {
  /** Nobody waits for it; a failure is shown. */
  setFlag: (change: FolderFlagChange) => void;
  setFlagAsync: (change: FolderFlagChange) => Promise<unknown>;
  isPending: boolean;
  /** The folder whose files are being rewritten. */
  mutatingPath: string | null;
}

export function useSetFolderFlag(): SetFolderFlag {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const { mutate, mutateAsync, isPending, variables } = useMutation({
    mutationFn: saveFolderFlag,
    onSuccess: (_answer, { path }) => {
      void queryClient.invalidateQueries({ queryKey: ['folder-flags'] });
      void queryClient.invalidateQueries({ queryKey: ALL_FOLDER_CONTENTS });
      void queryClient.invalidateQueries({
        queryKey: ['metadata'],
        predicate: ({ queryKey }) => isPathWithin(String(queryKey[1]), path),
      });
    },
  });
  const setFlag = useCallback(
    (change: FolderFlagChange) =>
      mutate(change, { onError: (error) => notify.error(describeServerError(error, t)) }),
    [mutate, t],
  );
  return {
    setFlag,
    setFlagAsync: mutateAsync,
    isPending,
    mutatingPath: isPending ? (variables?.path ?? null) : null,
  };
}

/** "root-only" leaves the folders below their own types; it matters for the default group alone. */
export type RetypeMode = 'recursive' | 'root-only';

type RetypeFolder = (path: string, group: ContentTypeGroup, mode?: RetypeMode) => Promise<void>;

/** Moves a workspace into another group. Never rejects: what goes wrong is shown. */
export function useRetypeFolder(): RetypeFolder {
  const { t } = useTranslation('workspace');
  const { setFlagAsync } = useSetFolderFlag();
  return useCallback(
    async (path, group, mode = 'recursive') => {
      if (await isRetypeBlocked(path)) {
        notify.error(t('folderTree.retypeBlocked'));
        return;
      }
      const recursive = group !== 'default' || mode === 'recursive';
      try {
        await applyFolderType(setFlagAsync, path, folderFlagNameForGroup(group), recursive);
      } catch {
        notify.error(t('folderTree.retypeFailed'));
      }
    },
    [setFlagAsync, t],
  );
}

/** Takes away every type before it sets the new one, so that none is left over in the folders below. */
async function applyFolderType(
  setFlagAsync: SetFolderFlag['setFlagAsync'],
  path: string,
  type: FolderTypeSlug = 'default',
  recursive = true,
): Promise<void> {
  await setFlagAsync({ path, flag: 'default', value: true, ...(!recursive && { recursive }) });
  if (type !== 'default') await setFlagAsync({ path, flag: type, value: true });
}
