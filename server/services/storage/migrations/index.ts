import type { Migration } from '../migrate';
import { migration001 } from './001-initial';
import { migration002 } from './002-additional-metadata';
import { migration003 } from './003-category2';
import { migration004 } from './004-clear-empty-country-cache';
import { migration005 } from './005-clear-country-for-georev';
import { migration006 } from './006-submission-status';
import { migration007 } from './007-clear-empty-title-cache';
import { migration008 } from './008-shard-thumbcache';
import { migration009 } from './009-ms-file-id';
import { migration010 } from './010-clear-none-title-cache';
import { migration011 } from './011-folder-flags';
import { migration012 } from './012-submission-queue';
import { migration013 } from './013-agency-approval';
import { migration014 } from './014-search-index';
import { migration015 } from './015-per-agency-tables';
import { migration016 } from './016-folder-commercial-flag';
import { migration017 } from './017-getty-tables';
import { migration018 } from './018-shutter-rejection-details';
import { migration019 } from './019-getty-batch-id';
import { migration020 } from './020-adobe-rejection-details';
import { migration021 } from './021-job-coordinator';
import { migration022 } from './022-getty-rejection-details';
import { migration023 } from './023-getty-approval-filename';
import { migration024 } from './024-getty-rename-reviewed-date';
import { migration025 } from './025-thumbnail-duration';
import { migration026 } from './026-video-metadata';
import { migration027 } from './027-video-creation-time';
import { migration029 } from './029-backfill-submitted-at';
import { migration030 } from './030-submission-history';
import { migration031 } from './031-history-failed-files';
import { migration032 } from './032-normalize-submission-status';
import { migration033 } from './033-ms-report-daily';
import { migration034 } from './034-ms-earnings-tables';
import { migration035 } from './035-agency-enabled-flags';
import { migration036 } from './036-dedupe-image-metadata-by-path';
import { migration037 } from './037-recreate-tables-collate-nocase';
import { migration038 } from './038-seed-default-settings';
import { migration039 } from './039-shutter-approval-date-reviewed-backfill';
import { migration040 } from './040-add-model-release-fields';
import { migration041 } from './041-remove-applefile-sidecar-rows';
import { migration042 } from './042-clear-stale-thumbnails-pre-rotate-fix';
import { migration043 } from './043-scheduled-submissions';
import { migration044 } from './044-sched-file-path-index';
import { migration045 } from './045-sched-pad-minutes';
import { migration046 } from './046-getty-approval-batch-id';
import { migration047 } from './047-ms-report-daily-media-type';
import { migration048 } from './048-history-limit-hit';
import { migration049 } from './049-sanitize-metadata-text';
import { migration050 } from './050-force-single-pass';
import { migration051 } from './051-scheduled-job-id';
import { migration052 } from './052-history-deferred-files';
import { migration053 } from './053-scheduled-defer-count';
import { migration054 } from './054-add-shutter-release-fields';
import { migration055 } from './055-add-model-release-tables';
import { migration056 } from './056-add-getty-release-docs';
import { migration057 } from './057-add-release-origin';
import { migration058 } from './058-history-log';
import { migration059 } from './059-history-failure-reasons';
import { migration060 } from './060-history-run-id';
import { migration061 } from './061-shutter-data-catalog-media-type';
import { migration062 } from './062-add-adobe-release-titles';
import { migration063 } from './063-add-shutter-releases';
import { migration064 } from './064-drop-release-storage-scope';
import { migration065 } from './065-drawn-signature-and-form-fields';
import { migration066 } from './066-untracked-uploads';
import { migration067 } from './067-portal-release-lists';
import { migration068 } from './068-add-release-enabled';
import { migration069 } from './069-debug-logs-on-by-default';
import { migration070 } from './070-untracked-uploads-destination-keys';
import { migration071 } from './071-doubt-countries';
import { migration072 } from './072-file-dates';
import { migration073 } from './073-sent-names';
import { migration074 } from './074-earlier-sent-names';
import { migration075 } from './075-sent-sizes';
import { migration076 } from './076-history-path-indexes';
import { migration077 } from './077-replaced-files';
import { migration078 } from './078-dates-with-offset';
import { migration079 } from './079-capture-seconds';
import { migration080 } from './080-deleted-submissions';
import { migration081 } from './081-first-names';

/**
 * Every step of the schema. Version 28 never existed. One that builds `image_metadata` anew must copy the `rowid` too: it
 * is the number by which pages know a photo.
 */
export const allMigrations: readonly Migration[] = [
  migration001,
  migration002,
  migration003,
  migration004,
  migration005,
  migration006,
  migration007,
  migration008,
  migration009,
  migration010,
  migration011,
  migration012,
  migration013,
  migration014,
  migration015,
  migration016,
  migration017,
  migration018,
  migration019,
  migration020,
  migration021,
  migration022,
  migration023,
  migration024,
  migration025,
  migration026,
  migration027,
  migration029,
  migration030,
  migration031,
  migration032,
  migration033,
  migration034,
  migration035,
  migration036,
  migration037,
  migration038,
  migration039,
  migration040,
  migration041,
  migration042,
  migration043,
  migration044,
  migration045,
  migration046,
  migration047,
  migration048,
  migration049,
  migration050,
  migration051,
  migration052,
  migration053,
  migration054,
  migration055,
  migration056,
  migration057,
  migration058,
  migration059,
  migration060,
  migration061,
  migration062,
  migration063,
  migration064,
  migration065,
  migration066,
  migration067,
  migration068,
  migration069,
  migration070,
  migration071,
  migration072,
  migration073,
  migration074,
  migration075,
  migration076,
  migration077,
  migration078,
  migration079,
  migration080,
  migration081,
];
