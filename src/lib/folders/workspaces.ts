import { type QueryClient, useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { ContentTypeGroup, EnrichedFile, WorkspaceListEntry } from '../../../common/library/records';
import { callServer, describeServerError, fetchJson } from '../client/api';
import { pageQueryClient } from '../client/query-client';
import { fileNameOf } from '../files/paths';
import { timeOf } from '../jobs/history';
import { forgetStored, readStored } from '../shell/page-storage';
import { notify } from '../shell/toast';
import type { Translate } from '../text/i18n';
import { CONTENT_TYPE_NAMES } from './folder-types';

const WORKSPACES_KEY = ['workspaces'];
const NO_WORKSPACES: WorkspaceListEntry[] = [];

type AddWorkspaceOutcome = { ok: true } | { ok: false; error: string };

interface WorkspaceActions {
  addWorkspace: (path: string, groupId?: ContentTypeGroup) => Promise<AddWorkspaceOutcome>;
  /** Takes the folder out of the library; its files stay on the disk. */
  removeWorkspace: (path: string) => Promise<void>;
  reorderWorkspaces: (orderedIds: readonly number[]) => Promise<void>;
  /** Reads the list again, with a fresh look at every drive. */
  checkAccessibility: () => Promise<void>;
}

export interface Workspaces extends WorkspaceActions {
  /** The same list for as long as nothing in it changes. */
  workspaces: WorkspaceListEntry[];
  /** Until then nobody knows whether there are any. */
  isLoaded: boolean;
}

/** The folders that the user added to the library. A failed look leaves the list as it was. */
export function useWorkspaces(): Workspaces {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const { data } = useQuery({ queryKey: WORKSPACES_KEY, queryFn: fetchWorkspaces });
  const actions = useMemo(() => workspaceActions(queryClient, t), [queryClient, t]);
  return { workspaces: data ?? NO_WORKSPACES, isLoaded: data !== undefined, ...actions };
}

const DAY_MS = 86_400_000;

/** Whether one of the files was there before the library was. Nobody knows here where it had been sent by then. */
export function areOlderThanLibrary(
  files: readonly Pick<EnrichedFile, 'modifiedTime' | 'captureDate'>[],
): boolean {
  const workspaces = pageQueryClient()?.getQueryData<WorkspaceListEntry[]>(WORKSPACES_KEY) ?? NO_WORKSPACES;
  const [first = ''] = workspaces.map(({ added_at }) => added_at).sort();
  // What was shot on the day before is new, too.
  const latest = timeOf(first) - DAY_MS;
  // A search hit has no time until it has been read.
  const isOld = (time: number) => time > 0 && time <= latest;
  // Describing a photo changes the file.
  return files.some(
    ({ modifiedTime, captureDate }) => isOld(modifiedTime) || isOld(Date.parse(captureDate ?? '')),
  );
}

function workspaceActions(queryClient: QueryClient, t: Translate): WorkspaceActions {
  const checkAccessibility = () => queryClient.invalidateQueries({ queryKey: WORKSPACES_KEY });

  /** A workspace brings its content type along, and takes it away. */
  const readAgain = () => {
    void queryClient.invalidateQueries({ queryKey: ['folder-flags'] });
    // Nobody waits for it: a look at a drive that does not answer takes seconds.
    void checkAccessibility();
  };

  return {
    checkAccessibility,

    async addWorkspace(path, groupId) {
      const answer = await callServer<WorkspaceConflict>('/api/workspaces', {
        method: 'POST',
        body: { path, groupId },
      }).catch(() => null);
      if (!answer) return { ok: false, error: t('errors:generic.networkError') };
      if (answer.status === 409) return { ok: false, error: conflictText(answer.body, t) };
      if (!answer.ok) return { ok: false, error: t('workspace:folderTree.addFailed') };
      readAgain();
      return { ok: true };
    },

    async removeWorkspace(path) {
      try {
        await fetchJson('/api/workspaces', { method: 'DELETE', body: { path } });
      } catch (error) {
        notify.error(describeServerError(error, t));
      }
      readAgain();
    },

    async reorderWorkspaces(orderedIds) {
      // A look that is on its way would bring the old order back for a moment.
      await queryClient.cancelQueries({ queryKey: WORKSPACES_KEY });
      queryClient.setQueryData<WorkspaceListEntry[]>(WORKSPACES_KEY, (list = []) =>
        orderedIds.flatMap((id) => list.find((workspace) => workspace.id === id) ?? []),
      );
      const answer = await callServer('/api/workspaces/reorder', {
        method: 'PATCH',
        body: { orderedIds },
      }).catch(() => null);
      if (!answer?.ok) void checkAccessibility();
    },
  };
}

/** With another workspace above or below the folder; without them, the folder itself is one already. */
interface WorkspaceConflict {
  conflictPath?: string;
  conflictGroup?: ContentTypeGroup;
}

function conflictText(conflict: WorkspaceConflict | null, t: Translate): string {
  if (!conflict?.conflictPath) return t('workspace:folderTree.alreadyAdded');
  const name = fileNameOf(conflict.conflictPath);
  const type = conflict.conflictGroup && CONTENT_TYPE_NAMES[conflict.conflictGroup];
  return t('workspace:folderTree.overlaps', { name, type });
}

async function fetchWorkspaces({ signal }: { signal: AbortSignal }): Promise<WorkspaceListEntry[]> {
  await handOverStoredWorkspaces().catch(() => {});
  return fetchJson('/api/workspaces', { signal });
}

const STORED_WORKSPACES_KEY = 'microstock-workspaces';

/** Older versions kept the list in the browser. It goes only once the server has all of it. */
async function handOverStoredWorkspaces(): Promise<void> {
  const stored = readStored(STORED_WORKSPACES_KEY);
  if (stored === null) return;
  for (const path of JSON.parse(stored) as unknown[]) {
    const { status } = await callServer('/api/workspaces', { method: 'POST', body: { path } });
    if (status >= 500) return;
  }
  forgetStored(STORED_WORKSPACES_KEY);
}
