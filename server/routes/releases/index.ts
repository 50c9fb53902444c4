import type Router from '@koa/router';
import { modelReleaseDocumentRoutes } from './model-release-documents';
import { modelReleaseEnabledRoutes } from './model-release-enabled';
import { modelReleaseGenerationRoutes } from './model-release-generation';
import { modelReleaseImportRoutes } from './model-release-import';
import { modelReleaseRoutes } from './model-releases';
import { releaseListRoutes } from './release-lists';

export const releasesRouters: readonly Router[] = [
  modelReleaseRoutes,
  modelReleaseGenerationRoutes,
  modelReleaseDocumentRoutes,
  modelReleaseImportRoutes,
  modelReleaseEnabledRoutes,
  releaseListRoutes,
];
