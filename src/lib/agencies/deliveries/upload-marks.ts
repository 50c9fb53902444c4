import { useQueryClient } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import { AGENCIES } from '../../../../common/agencies/agencies';
import type { ChosenFiles } from '../../../../common/library/file-numbers';
import { describeServerError, fetchJson } from '../../client/api';
import { ALL_FOLDER_CONTENTS } from '../../client/queries';
import { type ChosenFile, leftFileIn, numbersOf } from '../../files/numbers';
import { notify } from '../../shell/toast';
import {
  ftpDestinationIdFromKey,
  isFtpTargetKey,
  type UploadMarkRequest,
  type UploadTargetKey,
} from '../upload-targets';
import { destinationsQuery } from './destinations';

/** A folder stands for all files in it and below it. */
export type MarkScope = FilesToMark | { folder: string };

export interface FilesToMark extends ChosenFiles {
  files: string[];
}

export function filesToMark(files: readonly ChosenFile[]): FilesToMark {
  return { files: files.map(({ path }) => path), numbers: numbersOf(files) };
}

/** Says by hand that files are at a target, or are not. */
export function useUntrackedUploadMarks() {
  const queryClient = useQueryClient();
  const { t } = useTranslation('workspace');

  const nameOf = (target: UploadTargetKey): string => {
    if (!isFtpTargetKey(target)) return AGENCIES[target].name;
    const known = queryClient.getQueryData(destinationsQuery.queryKey);
    const destination = known?.find(({ id }) => id === ftpDestinationIdFromKey(target));
    return destination?.name ?? t('contextMenu.ftpDestinationFallbackName');
  };

  const setMarks = async ({ agency, action }: UploadMarkRequest, scope: MarkScope, name = nameOf(agency)) => {
    if ('files' in scope && scope.files.length === 0) return;
    const address = `/api/untracked-uploads/${'files' in scope ? 'files' : 'folder'}`;
    try {
      await fetchJson(address, { method: 'POST', body: { agency, action, ...scope } });
    } catch (error) {
      const text = t('contextMenu.untrackedUploadFailed', { agency: name });
      return notify.error(leftFileIn(error) ? describeServerError(error, t) : text);
    }
    await queryClient.invalidateQueries({ queryKey: ALL_FOLDER_CONTENTS });
  };

  return { nameOf, setMarks };
}
