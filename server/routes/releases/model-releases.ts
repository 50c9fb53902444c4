/*
 * Serves the library of models: listing, showing, creating, changing and deleting them, and taking
 * in or sending their portraits. Handlers wrapped in forModel are handed the model, while deleting
 * and sending a portrait read the id themselves. Listing and showing call reconcileWithDisk before
 * they answer, so that the records follow the files. Input is checked before anything is stored.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { extname } from 'node:path';
import Router from '@koa/router';
import type { ModelDetailAnswer, ModelListAnswer } from '../../../common/releases/models';
import { isSignaturePath } from '../../../common/releases/signature-path';
import { bodyOf } from '../../lib/http/request-body';
import { textOf } from '../../lib/http/request-values';
import { storePortrait } from '../../services/releases/library-files';
import { modelFieldsOf, modelPatchOf } from '../../services/releases/model-fields';
import { ensureModelFolder, reconcileWithDisk } from '../../services/releases/model-folders';
import {
  getReleasesRoot,
  isPlainFileName,
  resolveReleasePath,
} from '../../services/releases/model-release-paths';
import { countReleaseDocuments } from '../../services/releases/model-release-records';
import {
  createModel,
  deleteModel,
  getModel,
  listModelSummaries,
  renameModel,
  updateModel,
} from '../../services/releases/model-release-store';
import { absentFolderRefusal } from '../../services/releases/refusals';
import { forModel, LIBRARY, refuse } from './for-model';

export const modelReleaseRoutes = new Router(LIBRARY);

modelReleaseRoutes.get('/models', (ctx) => {
  // The list is read again for the answer below, so that it shows the state after reconciling and
  // not the one this loop started from.
  for (const model of listModelSummaries()) reconcileWithDisk(model);
  ctx.body = {
    models: listModelSummaries(),
    releasesRoot: getReleasesRoot(),
    releaseTotal: countReleaseDocuments(),
  } satisfies ModelListAnswer;
});

modelReleaseRoutes.get(
  '/models/:id',
  forModel((ctx, model) => {
    // The page offers to open it.
    const folder = ensureModelFolder(model);
    // The missing flag is worked out anew for each answer, so it tells whether the file was there
    // at the time of this request.
    const releases = reconcileWithDisk(model).map((release) => ({
      ...release,
      missing: !existsSync(resolveReleasePath(model.folderName, release.fileName)),
    }));
    ctx.body = { model, releases, folder } satisfies ModelDetailAnswer;
  }),
);

modelReleaseRoutes.post('/models', (ctx) => {
  const body = bodyOf(ctx);
  if (textOf(body.fullLegalName).trim() === '') return refuse(ctx, { error: 'Full legal name is required' });
  if (hasBadSignature(body)) return refuse(ctx, { error: 'signature-invalid' });
  ctx.body = { model: createModel(modelFieldsOf(body)) };
});

modelReleaseRoutes.put(
  '/models/:id',
  forModel((ctx, model) => {
    if (hasBadSignature(bodyOf(ctx))) return refuse(ctx, { error: 'signature-invalid' });
    const { fullLegalName, ...patch } = modelPatchOf(bodyOf(ctx));
    // The name is kept out of the patch and changed by renameModel alone. A blank name, or the one
    // the model already has, is passed over without a refusal, unlike when a model is created.
    // Renaming comes first, because the answer is the model that updateModel returns.
    if (fullLegalName?.trim() && fullLegalName !== model.fullLegalName) renameModel(model.id, fullLegalName);
    ctx.body = { model: updateModel(model.id, patch) };
  }),
);

modelReleaseRoutes.delete('/models/:id', (ctx) => {
  ctx.body = { deleted: deleteModel(Number(ctx.params.id)) };
});

modelReleaseRoutes.post(
  '/models/:id/photo',
  forModel((ctx, model) => {
    const [, type, data] =
      /^data:image\/(png|jpe?g|webp);base64,(.+)$/i.exec(textOf(bodyOf(ctx).dataUri)) ?? [];
    if (!type || !data) return refuse(ctx, { error: 'Expected a base64 image data URI' });
    const absent = absentFolderRefusal(model);
    if (absent) return refuse(ctx, absent);
    // Both spellings end up as one extension: "JPEG" becomes "jpeg" and then "jpg", while png and
    // webp stay as they are.
    const extension = type.toLowerCase().replace('jpeg', 'jpg');
    ctx.body = { model: storePortrait(model, extension, Buffer.from(data, 'base64')) };
  }),
);

modelReleaseRoutes.get('/models/:id/photo', (ctx) => {
  const model = getModel(Number(ctx.params.id));
  // An unknown model or a name that is not plain leaves a falsy value here and ends in the 404
  // below. The name has to be checked before it is made part of a path.
  const path =
    model && isPlainFileName(model.profileImage) && resolveReleasePath(model.folderName, model.profileImage);
  // A new portrait takes the name of the old one.
  ctx.set('Cache-Control', 'no-store');
  // With throwIfNoEntry off, a missing file gives undefined instead of an exception, so it is
  // answered like a folder of that name: with 404.
  if (path && statSync(path, { throwIfNoEntry: false })?.isFile()) {
    ctx.type = extname(path);
    ctx.body = readFileSync(path);
  } else {
    // The status is set explicitly because Koa would otherwise answer 200 as soon as a body is
    // assigned, even an empty one.
    ctx.status = 404;
    ctx.body = '';
  }
});

/** Refused, never emptied: that would record somebody who signed as unsigned. */
function hasBadSignature(body: Record<string, unknown>): boolean {
  // A body without the key passes, so an update may leave the signature alone. A key that holds
  // null counts as present and goes through the check.
  return 'signaturePath' in body && !isSignaturePath(body.signaturePath);
}
