import type { Migration } from '../migrate';
import { migration as m001 } from './001-initial';
import { migration as m002 } from './002-additional-metadata';
import { migration as m003 } from './003-category2';
import { migration as m004 } from './004-clear-empty-country-cache';
import { migration as m005 } from './005-clear-country-for-georev';
import { migration as m006 } from './006-submission-status';
import { migration as m007 } from './007-clear-empty-title-cache';
import { migration as m008 } from './008-shard-thumbcache';
import { migration as m009 } from './009-ms-file-id';
import { migration as m010 } from './010-clear-none-title-cache';
import { migration as m011 } from './011-folder-flags';
import { migration as m012 } from './012-submission-queue';
import { migration as m013 } from './013-agency-approval';
import { migration as m014 } from './014-search-index';
import { migration as m015 } from './015-per-agency-tables';
import { migration as m016 } from './016-folder-commercial-flag';
import { migration as m017 } from './017-getty-tables';
import { migration as m018 } from './018-shutter-rejection-details';
import { migration as m019 } from './019-getty-batch-id';
import { migration as m020 } from './020-adobe-rejection-details';
import { migration as m021 } from './021-job-coordinator';
import { migration as m022 } from './022-getty-rejection-details';
import { migration as m023 } from './023-getty-approval-filename';
import { migration as m024 } from './024-getty-rename-reviewed-date';
import { migration as m025 } from './025-thumbnail-duration';
import { migration as m026 } from './026-video-metadata';
import { migration as m027 } from './027-video-creation-time';
import { migration as m029 } from './029-backfill-submitted-at';
import { migration as m030 } from './030-submission-history';
import { migration as m031 } from './031-history-failed-files';
import { migration as m032 } from './032-normalize-submission-status';
import { migration as m033 } from './033-ms-report-daily';
import { migration as m034 } from './034-ms-earnings-tables';
import { migration as m035 } from './035-agency-enabled-flags';
import { migration as m036 } from './036-dedupe-image-metadata-by-path';
import { migration as m037 } from './037-recreate-tables-collate-nocase';
import { migration as m038 } from './038-seed-default-settings';
import { migration as m039 } from './039-shutter-approval-date-reviewed-backfill';
import { migration as m040 } from './040-add-model-release-fields';
import { migration as m041 } from './041-remove-applefile-sidecar-rows';
import { migration as m042 } from './042-clear-stale-thumbnails-pre-rotate-fix';
import { migration as m043 } from './043-scheduled-submissions';
import { migration as m044 } from './044-sched-file-path-index';
import { migration as m045 } from './045-sched-pad-minutes';
import { migration as m046 } from './046-getty-approval-batch-id';
import { migration as m047 } from './047-ms-report-daily-media-type';
import { migration as m048 } from './048-history-limit-hit';
import { migration as m049 } from './049-sanitize-metadata-text';
import { migration as m050 } from './050-force-single-pass';
import { migration as m051 } from './051-scheduled-job-id';
import { migration as m052 } from './052-history-deferred-files';
import { migration as m053 } from './053-scheduled-defer-count';
import { migration as m054 } from './054-add-shutter-release-fields';
import { migration as m055 } from './055-add-model-release-tables';
import { migration as m056 } from './056-add-getty-release-docs';
import { migration as m057 } from './057-add-release-origin';
import { migration as m058 } from './058-history-log';
import { migration as m059 } from './059-history-failure-reasons';
import { migration as m060 } from './060-history-run-id';
import { migration as m061 } from './061-shutter-data-catalog-media-type';
import { migration as m062 } from './062-add-adobe-release-titles';
import { migration as m063 } from './063-add-shutter-releases';
import { migration as m064 } from './064-drop-release-storage-scope';
import { migration as m065 } from './065-drawn-signature-and-form-fields';
import { migration as m066 } from './066-untracked-uploads';
import { migration as m067 } from './067-portal-release-lists';
import { migration as m068 } from './068-add-release-enabled';
import { migration as m069 } from './069-debug-logs-on-by-default';
import { migration as m070 } from './070-untracked-uploads-destination-keys';

/** Every step of the schema. Version 28 never existed. */
export const allMigrations: readonly Migration[] = [
  m001,
  m002,
  m003,
  m004,
  m005,
  m006,
  m007,
  m008,
  m009,
  m010,
  m011,
  m012,
  m013,
  m014,
  m015,
  m016,
  m017,
  m018,
  m019,
  m020,
  m021,
  m022,
  m023,
  m024,
  m025,
  m026,
  m027,
  m029,
  m030,
  m031,
  m032,
  m033,
  m034,
  m035,
  m036,
  m037,
  m038,
  m039,
  m040,
  m041,
  m042,
  m043,
  m044,
  m045,
  m046,
  m047,
  m048,
  m049,
  m050,
  m051,
  m052,
  m053,
  m054,
  m055,
  m056,
  m057,
  m058,
  m059,
  m060,
  m061,
  m062,
  m063,
  m064,
  m065,
  m066,
  m067,
  m068,
  m069,
  m070,
];
