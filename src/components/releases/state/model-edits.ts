import type { ModelFields } from '../../../../common/releases/models';
import { followFolderMove } from '../../../lib/releases/folder-moves';
import { updateReleaseModel } from '../../../lib/releases/library';
import type { ManagerCore } from './manager-state';

type Patch = Partial<ModelFields>;

const SAVE_AFTER_MS = 400;

/** What was typed about a model belongs to that model, whichever is selected when it is sent. */
export function createModelEdits({ store, change, inTurn, say, queryClient }: ManagerCore) {
  const unsent = new Map<number, Patch>();
  /** Goes along with the model's next save. */
  const refused = new Map<number, Patch>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function write(id: number, patch: Patch): Promise<boolean> {
    const { detail, models } = store.get();
    const from = [detail?.model, ...(models ?? [])].find((model) => model?.id === id)?.folderName;
    const answer = await updateReleaseModel(id, patch);
    if (answer.ok) {
      const to = answer.body.model.folderName;
      if (from && from !== to) followFolderMove(queryClient, { from, to });
      return true;
    }
    say(
      'signaturePath' in patch
        ? 'That signature was not saved, so this model is still unsigned. Please sign again.'
        : 'Those details were not saved. Please try again.',
    );
    return false;
  }

  function send(id: number, patch: Patch): void {
    if (Object.keys(patch).length === 0 && !refused.has(id)) return;
    void change(async () => {
      const all = { ...refused.get(id), ...patch };
      refused.delete(id);
      if (Object.keys(all).length > 0 && !(await write(id, all))) refused.set(id, all);
    });
  }

  /** The model's folder follows the name, and half a name may be that of somebody else's folder. */
  function sendAllButNames(): void {
    for (const [id, { fullLegalName, ...patch }] of [...unsent]) {
      if (fullLegalName === undefined) unsent.delete(id);
      else unsent.set(id, { fullLegalName });
      send(id, patch);
    }
  }

  return {
    save: (id: number, patch: Patch) => change(() => write(id, patch)),
    edit(id: number, patch: Patch): void {
      unsent.set(id, { ...unsent.get(id), ...patch });
      clearTimeout(timer);
      timer = setTimeout(sendAllButNames, SAVE_AFTER_MS);
    },
    /** What the stored record does not hold yet. */
    unsavedOf: (id: number): Patch => ({ ...refused.get(id), ...unsent.get(id) }),
    forget(id: number): void {
      unsent.delete(id);
      refused.delete(id);
    },
    /** Sends everything at once, and resolves when it has been answered. */
    flush(): Promise<void> {
      clearTimeout(timer);
      for (const id of new Set([...unsent.keys(), ...refused.keys()])) send(id, unsent.get(id) ?? {});
      unsent.clear();
      return inTurn(async () => {});
    },
  };
}
