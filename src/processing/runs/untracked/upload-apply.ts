import { useTranslation } from 'react-i18next';
import type { ContentTypePick } from '../../../../common/agencies/content-type';
import type { UntrackedRunRequest } from '../../../../common/agencies/deliveries/untracked';
import type { EnrichedFile } from '../../../../common/library/records';
import { numbersOf } from '../../../lib/files/numbers';
import { type SettingsMap, useSettings } from '../../../lib/settings/settings';
import { notify } from '../../../lib/shell/toast';
import { type UploadInputs, type UploadTargets, useUploadTargets } from '../use-upload-targets';
import {
  postRun,
  stopRun,
  type UntrackedRun,
  type UntrackedRunConfig,
  useUntrackedRun,
} from './untracked-run';

export interface UploadApplyRunConfig extends UntrackedRunConfig {
  /** One that is empty refuses the start with the agency's text `missingCredentials`. */
  credentials?: (settings: SettingsMap) => readonly string[];
  /** What the agency's start takes besides folder, files, mode and content type. */
  moreOfRequest?: (settings: SettingsMap) => object;
}

export interface UploadApplyRun extends UntrackedRun, UploadTargets {
  /** Files are selected, all in one folder. */
  canRun: boolean;
  /** Opens the question; `confirmUpload` answers it. */
  uploadAndApply: () => void;
  confirmUpload: (pick?: ContentTypePick) => void;
  /** For all selected files, uploaded or not. */
  applyCsv: () => void;
  stop: () => void;
}

/** The two things that every untracked agency does: upload files and apply their texts, or only apply them. */
export function useUploadApplyRun(inputs: UploadInputs, config: UploadApplyRunConfig): UploadApplyRun {
  const { t } = useTranslation('operate');
  const { settings } = useSettings();
  const run = useUntrackedRun(config);
  const targets = useUploadTargets(inputs, config.agency, run.running);
  const { runFolder, confirm } = targets;
  const canRun = targets.selectedCount > 0 && runFolder !== null;

  const credentials = config.credentials?.(settings) ?? [];
  const mayStart = () => {
    if (credentials.every((key) => settings[key])) return true;
    notify.error(t(`${config.agency}.missingCredentials`));
    return false;
  };
  const start = (chosen: readonly EnrichedFile[], request: Omit<UntrackedRunRequest, 'files'>) => {
    const files = chosen.map(({ name }) => name);
    const body = { ...request, files, numbers: numbersOf(chosen), ...config.moreOfRequest?.(settings) };
    void postRun(config, 'upload-apply', body, credentials);
  };

  return {
    ...run,
    ...targets,
    canRun,
    uploadAndApply() {
      if (targets.canUpload && mayStart()) targets.openConfirm();
    },
    confirmUpload(contentTypeOverride) {
      if (!confirm) return;
      targets.closeConfirm();
      start(confirm.files, { folder: confirm.folder, mode: 'upload-apply', contentTypeOverride });
    },
    applyCsv() {
      if (!canRun || run.running || !mayStart()) return;
      start(inputs.selectedFiles, { folder: runFolder, mode: 'apply-only' });
    },
    stop: () => void stopRun(config),
  };
}
