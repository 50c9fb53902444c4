import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import type { ModelRelease, ReleaseImportRequest } from '../../../../common/releases/models';
import { registerPendingSettingFlush } from '../../../lib/client/pending-writes';
import {
  createReleaseModel,
  deleteReleaseModel,
  importReleaseDocument,
  patchReleaseEnabled,
  uploadPortrait,
} from '../../../lib/releases/library';
import { desktopApi } from '../../../lib/shell/desktop';
import { useField } from '../../../lib/view/store';
import { createGeneration } from './generation';
import { createManagerCore, type ReleaseManagerState } from './manager-state';
import { createModelEdits } from './model-edits';

type ReleaseManager = ReturnType<typeof createReleaseManager>;

const managers = new WeakMap<QueryClient, ReleaseManager>();

/** One for the page, made at first use. Selection, notice and unsent edits outlive a visit to another tab. */
export function useReleaseManager(): ReleaseManager {
  const queryClient = useQueryClient();
  const manager = managers.get(queryClient) ?? createReleaseManager(queryClient);
  managers.set(queryClient, manager);
  return manager;
}

export function useManaged<Name extends keyof ReleaseManagerState>(name: Name): ReleaseManagerState[Name] {
  return useField(useReleaseManager().store, name);
}

function createReleaseManager(queryClient: QueryClient) {
  const core = createManagerCore(queryClient);
  const { store, say, sayDone, change } = core;
  const edits = createModelEdits(core);
  registerPendingSettingFlush(edits.flush);

  function setSelectedId(selectedId: number): void {
    void edits.flush();
    store.set({ selectedId, addedId: null });
    void core.loadDetail();
  }

  return {
    store,
    load: core.load,
    ...edits,
    ...createGeneration(core, edits.flush),
    setSelectedId,

    async refresh(): Promise<void> {
      if (store.get().refreshing) return;
      store.set({ refreshing: true });
      await core.load();
      store.set({ refreshing: false, photoVersion: store.get().photoVersion + 1 });
    },

    async addModel(): Promise<void> {
      const answer = await change(() => createReleaseModel('New model'));
      if (!answer.ok) return say('The model was not added. Please try again.');
      const { id } = answer.body.model;
      setSelectedId(id);
      store.set({ addedId: id });
    },

    async pickImage(id: number, dataUri: string): Promise<void> {
      const answer = await change(() => uploadPortrait(id, dataUri));
      if (answer.ok) store.set({ photoVersion: Date.now() });
      else say(answer.error || 'That portrait was not saved. Please try again.');
    },

    async openFolder(folder: string): Promise<void> {
      const failure = await desktopApi().openPath?.(folder);
      if (failure) say(failure);
    },

    async confirmDelete(): Promise<void> {
      const model = store.get().pendingDelete;
      if (!model) return;
      edits.forget(model.id);
      store.set({ pendingDelete: null, selectedId: null, detail: null });
      const { ok } = await change(() => deleteReleaseModel(model.id));
      if (!ok) say(`${model.fullLegalName} was not deleted. Please try again.`);
    },

    async importRelease(id: number, request: ReleaseImportRequest): Promise<void> {
      store.set({ importing: true });
      // The document is named after the model.
      void edits.flush();
      const answer = await change(() => importReleaseDocument(id, request));
      store.set({ importing: false, ...(answer.ok && { importOpen: false }) });
      if (answer.ok) sayDone('Release imported.');
      else if (answer.error === 'filename-taken') say('This file already exists');
      else say(answer.error || 'Could not import that release.');
    },

    async toggle({ id, fileName }: ModelRelease, enabled: boolean): Promise<void> {
      if ((await change(() => patchReleaseEnabled(id, enabled))).ok) return;
      say(
        enabled
          ? `Could not show ${fileName} in Manage release. Please try again.`
          : `Could not hide ${fileName} from Manage release. Please try again.`,
      );
    },
  };
}
