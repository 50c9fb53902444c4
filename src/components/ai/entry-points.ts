import { useMemo } from 'react';
import type { EnrichedFile } from '../../../common/library/records';
import { aiEnqueueScopeForTab, filesNeedingAi, filesNotInAiWork } from '../../lib/agencies/work-scope';
import { cloudKeysInUse } from '../../lib/ai/providers/cloud-keys';
import { fetchAiHintsDefaults } from '../../lib/ai/requests';
import { flushPendingSettingWrites } from '../../lib/client/pending-writes';
import { filesAsStored } from '../../lib/files/files-as-stored';
import { parentFolderOf } from '../../lib/files/paths';
import { canUseCredentials } from '../../lib/settings/credentials';
import { createStore } from '../../lib/view/store';
import {
  type AiDispatch,
  type EnqueueOptions,
  enqueueAi,
  useActiveAiPaths,
} from '../../processing/ai/enqueue';
import { blockUnavailableFiles } from '../workspace/folders/source-guard';
import { screen } from '../workspace/state/screen-state';
import { getFilesInView, getSelectedFiles, getTargetFiles } from '../workspace/state/selection';
import { sortByProcess } from '../workspace/state/work';

/* The ways in which the screen starts AI work. */

type Files = readonly EnrichedFile[];

/** Resolves to the paths that were queued. Those that the AI has already are left out. */
export async function generateFiles(
  files: Files,
  options?: EnqueueOptions,
  { leftTab, selectedFolder } = screen.get(),
): Promise<string[]> {
  if (blockUnavailableFiles(files) || !(await canUseCredentials(cloudKeysInUse()))) return [];
  return enqueueAi(filesNotInAiWork(files), aiEnqueueScopeForTab(leftTab, selectedFolder), options);
}

/**
 * Nobody has chosen these, so they keep the texts that they have. What was typed a moment ago may have completed some.
 * Another folder may be open when that is known.
 */
export async function generateIncomplete(files: Files, options?: EnqueueOptions): Promise<string[]> {
  const pressedOn = screen.get();
  const incomplete = filesNeedingAi(await filesAsStored(filesNeedingAi(files)));
  return generateFiles(incomplete, { ...options, onlyMissing: true }, pressedOn);
}

const SORTED: EnqueueOptions = { onBeforeEnqueue: sortByProcess };

/** For the selection, or else for whatever is incomplete in view. */
export function generateInView(): void {
  const selected = getSelectedFiles();
  if (selected.length > 0) void generateFiles(selected, SORTED);
  else void generateIncomplete(getFilesInView(), SORTED);
}

/** For a key press: the selection, or else the active file. */
export function generateTargets(): void {
  void generateFiles(getTargetFiles(), SORTED);
}

export function useEditorDispatch(): AiDispatch {
  const activePaths = useActiveAiPaths();
  return useMemo(() => ({ run: (files) => generateFiles(files), activePaths }), [activePaths]);
}

interface HintsRequest {
  files: Files;
  folder: string;
  defaultKeywords: string;
}

export const hints = createStore<{ request: HintsRequest | null }>({ request: null });

export async function askForHints(files: Files): Promise<void> {
  const { leftTab, selectedFolder } = screen.get();
  const [first] = files;
  // The open folder's keywords say nothing about what a search has found.
  const folder = first && (leftTab === 'search' ? parentFolderOf(first.path) : selectedFolder);
  if (!folder) return;
  await flushPendingSettingWrites();
  const defaultKeywords = await fetchAiHintsDefaults(folder);
  hints.set({ request: { files, folder, defaultKeywords } });
}

/**
 * A changed text takes the place of the keywords of all the files' folders, also when it is empty. One that is left
 * as it was offered replaces none: search hits lie in several folders. While somebody types, the AI may describe some.
 */
export async function generateWithHints(
  { folder, files, defaultKeywords }: HintsRequest,
  keywords: string,
): Promise<void> {
  hints.set({ request: null });
  const keywordsOverride = keywords === defaultKeywords ? undefined : keywords;
  if (!(await canUseCredentials(cloudKeysInUse()))) return;
  const options = { ...SORTED, keywordsOverride };
  await enqueueAi(await filesAsStored(files), { groupByFolder: false, folder }, options);
}
