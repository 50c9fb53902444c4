/* The server prepares, the page composes, the shell writes, the server records. No written document is taken back. */
import { t } from 'i18next';
import type {
  GenerationRequest,
  PrepareAnswer,
  WrittenRelease,
} from '../../../../common/releases/generation';
import type { ReleaseModel } from '../../../../common/releases/models';
import { isReleaseDate } from '../../../../common/releases/release-date';
import { composeBlankSpecimen, composeReleaseDocument } from '../../../lib/releases/document/compose';
import { completeGeneration, prepareGeneration } from '../../../lib/releases/library';
import { counted } from '../../../lib/releases/model-rules';
import { settingsQuery } from '../../../lib/settings/settings';
import { desktopApi } from '../../../lib/shell/desktop';
import { printedCreator } from './creator';
import type { ManagerCore } from './manager-state';

const CREATOR_REFUSALS = new Map([
  ['creator-identity-missing', 'Your name and email go on every release. Fill these in to continue.'],
  [
    'creator-signature-missing',
    'Your signature goes on every release. Open the Creator dialog and draw it to continue.',
  ],
]);

export function createGeneration(
  { store, say, sayDone, change, queryClient }: ManagerCore,
  flush: () => Promise<void>,
) {
  const creator = () => printedCreator(queryClient.getQueryData(settingsQuery.queryKey) ?? {});
  const compose = (model: ReleaseModel, request: GenerationRequest) =>
    composeReleaseDocument([model], creator(), request);

  async function prepare(request: GenerationRequest, preview: boolean): Promise<PrepareAnswer | undefined> {
    // The last stroke of the signature may still be on its way.
    await flush();
    const answer = await prepareGeneration({ ...request, preview });
    if (answer.ok) return answer.body;
    const aboutCreator = CREATOR_REFUSALS.get(answer.error);
    if (aboutCreator) store.set({ creatorOpen: true });
    const sentence = answer.error.includes(' ') ? answer.error : undefined;
    if (answer.error === 'date-of-birth-missing') return void say(t('workspace:release.birthDateNeeded'));
    say(aboutCreator ?? sentence ?? 'Generation was refused. Check the shoot details and signatures.');
    return undefined;
  }

  /** Gives what kept it from ending well, unless that has been said. */
  async function run(request: GenerationRequest): Promise<string | undefined> {
    if (!isReleaseDate(request.shootDate)) {
      return 'The shoot date is not a valid date, so no release can be generated from it.';
    }
    const prepared = await prepare(request, false);
    if (!prepared) return undefined;
    const { renderRelease } = desktopApi();
    if (!renderRelease) return 'Release documents can only be generated in the desktop app.';

    const written: WrittenRelease[] = [];
    let failedPath = '';
    for (const [at, { outputPath, fileName }] of prepared.targets.entries()) {
      const model = prepared.models[at];
      if (!model) continue;
      try {
        await renderRelease({ html: await compose(model, request), outputPath, format: request.format });
        written.push({ modelId: model.id, fileName });
      } catch {
        failedPath = outputPath;
        break;
      }
    }
    const count = written.length;
    if (count === 0) {
      return failedPath
        ? `Could not create ${failedPath}. No release documents were written.`
        : 'No release documents were produced.';
    }

    const { ok } = await change(() => completeGeneration({ ...request, written }));
    const folder = prepared.targets[0]?.dir ?? 'the releases folder';
    if (!ok) return `${counted(count, 'document')} were written to ${folder} but could not be recorded.`;
    if (failedPath)
      return `Could not create ${failedPath}. ${counted(count, 'earlier document')} were saved.`;
    store.set({ preview: null, generateOpen: false });
    sayDone(`${counted(count, 'release')} generated.`);
    return undefined;
  }

  return {
    async generate(request: GenerationRequest): Promise<void> {
      if (store.get().generating) return;
      store.set({ generating: true });
      try {
        const outcome = await run(request);
        if (outcome) say(outcome);
      } finally {
        store.set({ generating: false });
      }
    },
    async preview(request: GenerationRequest): Promise<void> {
      const { models = [] } = (await prepare(request, true)) ?? {};
      const docs = await Promise.all(models.map((model) => compose(model, request)));
      if (docs.length > 0) store.set({ preview: { request, docs } });
    },
    previewBlank: () => store.set({ blankPreview: composeBlankSpecimen(creator()) }),
  };
}
