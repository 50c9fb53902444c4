import type Router from '@koa/router';
import { UNTRACKED_AGENCIES } from '../../common/agencies/agencies';
import { aiRoutes } from './ai/generation';
import { llamacppRoutes } from './ai/llamacpp';
import { ollamaRoutes } from './ai/ollama';
import { watchRoutes } from './ai/watch';
import { csvExportRoutes } from './deliveries/csv-export';
import { ftpDestinationsRunRoutes } from './deliveries/destination-runs';
import { ftpDestinationsRoutes } from './deliveries/destinations';
import { createRunRoutes } from './deliveries/run-routes';
import { untrackedUploadsRoutes } from './deliveries/untracked-uploads';
import { eventsRoutes } from './events/events';
import { statusEventsRoutes } from './events/status-events';
import { jobRoutes } from './jobs/jobs';
import { processingQueueRoutes } from './jobs/processing-queue';
import { scheduleRoutes } from './jobs/schedule';
import { dbMaintenanceRoutes } from './library/db-maintenance';
import { fileRoutes } from './library/files';
import { folderFlagsRoutes } from './library/folder-flags';
import { folderOperationRoutes } from './library/folder-operations';
import { folderToolRoutes } from './library/folder-tools';
import { folderRoutes } from './library/folders';
import { uploadRoutes } from './library/uploads';
import { workspaceRoutes } from './library/workspaces';
import { streamRoutes } from './media/media-stream';
import { thumbnailRoutes } from './media/thumbnails';
import { videoToolRoutes } from './media/video-tools';
import { folderDataRoutes } from './metadata/folder-data';
import { metadataRoutes } from './metadata/metadata';
import { shootDateRoutes } from './metadata/shoot-date';
import { modelReleaseDocumentRoutes } from './releases/model-release-documents';
import { modelReleaseEnabledRoutes } from './releases/model-release-enabled';
import { modelReleaseGenerationRoutes } from './releases/model-release-generation';
import { modelReleaseImportRoutes } from './releases/model-release-import';
import { modelReleaseRoutes } from './releases/model-releases';
import { releaseListRoutes } from './releases/release-lists';
import { ddnsRoutes } from './remote/ddns';
import { wanIpRoutes } from './remote/wan-ip';
import { earningsReportRoutes } from './reports/earnings-report';
import { microstockReportRoutes } from './reports/microstock-report';
import { shutterQuotaRoutes } from './reports/shutter-quota';
import { advancedSearchRoutes } from './search/advanced-search';
import { searchExistenceRoutes, searchRoutes } from './search/search';
import { clientLogRoutes } from './settings/client-log';
import { settingsRoutes } from './settings/settings';
import { accountRoutes } from './submission/accounts';
import { approvalCheckRoutes } from './submission/approval-checks';
import { approvalRoutes } from './submission/approvals';
import { batchQueueRoutes } from './submission/batch-queue';
import { fileStatusRoutes } from './submission/file-statuses';
import { historyRoutes } from './submission/history';
import { olderAgencyRoutes } from './submission/older';
import { pipelineRoutes } from './submission/pipeline';
import { preflightRoutes } from './submission/preflight';
import { statusRefreshRoutes } from './submission/status-refresh';

/** In this order a request meets them; the first that serves its address answers. */
export const ROUTERS: readonly Router[] = [
  dbMaintenanceRoutes,
  fileRoutes,
  folderFlagsRoutes,
  folderOperationRoutes,
  folderToolRoutes,
  folderRoutes,
  uploadRoutes,
  workspaceRoutes,
  streamRoutes,
  thumbnailRoutes,
  videoToolRoutes,
  folderDataRoutes,
  metadataRoutes,
  shootDateRoutes,
  advancedSearchRoutes,
  searchExistenceRoutes,
  searchRoutes,
  csvExportRoutes,
  ftpDestinationsRoutes,
  ftpDestinationsRunRoutes,
  ...UNTRACKED_AGENCIES.map(createRunRoutes),
  untrackedUploadsRoutes,
  aiRoutes,
  ollamaRoutes,
  watchRoutes,
  llamacppRoutes,
  modelReleaseRoutes,
  modelReleaseGenerationRoutes,
  modelReleaseDocumentRoutes,
  modelReleaseImportRoutes,
  modelReleaseEnabledRoutes,
  releaseListRoutes,
  pipelineRoutes,
  preflightRoutes,
  historyRoutes,
  fileStatusRoutes,
  batchQueueRoutes,
  accountRoutes,
  approvalCheckRoutes,
  approvalRoutes,
  statusRefreshRoutes,
  olderAgencyRoutes,
  microstockReportRoutes,
  earningsReportRoutes,
  shutterQuotaRoutes,
  jobRoutes,
  processingQueueRoutes,
  scheduleRoutes,
  eventsRoutes,
  statusEventsRoutes,
  clientLogRoutes,
  settingsRoutes,
  ddnsRoutes,
  wanIpRoutes,
];
