import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { StatusMarkActionId } from '../../../lib/agencies/statuses/status-marks';
import type { UploadMarkActionId } from '../../../lib/agencies/upload-targets';

/**
 * What can be done with files from a menu or a key. The menus only name the action; the screen knows which
 * files it covers and carries it out.
 */
export type ContextActionId =
  | StatusMarkActionId
  | UploadMarkActionId
  | 'open-explorer'
  | 'open-app'
  | 'copy'
  | 'paste'
  | 'move-to'
  | 'copy-path'
  | 'select-all'
  | 'deselect-all'
  | 'generate-ai'
  | 'schedule'
  | 'ms-adobe-refresh'
  | 'ms-shutter-refresh'
  | `submit-${TrackedAgency}`
  | 'mute-video'
  | 'fix-fps'
  | 'rename'
  | 'delete'
  | 'properties'
  | 'upload-file'
  | 'refresh'
  | 'force-rescan';
