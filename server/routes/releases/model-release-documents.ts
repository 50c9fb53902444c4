/*
 * Answers one GET with the release documents that a scan finds at the time of the request, turned
 * into Getty entries; nothing is kept here between requests.
 */
import Router from '@koa/router';
import type { DocumentsAnswer } from '../../../common/releases/documents';
import { toGettyEntries } from '../../services/releases/getty-release-rules';
import { scanReleaseDocuments } from '../../services/releases/model-release-scan';
import { LIBRARY } from './for-model';

export const modelReleaseDocumentRoutes = new Router(LIBRARY);

modelReleaseDocumentRoutes.get('/documents', (ctx) => {
  ctx.body = { documents: toGettyEntries(scanReleaseDocuments()) } satisfies DocumentsAnswer;
});
