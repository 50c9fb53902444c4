import { useQueryClient } from '@tanstack/react-query';
import { type ReactElement, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { TRACKED_AGENCIES, type TrackedAgency } from '../../../common/agencies/agencies';
import { AGENCY_COLORS } from '../../lib/agencies/agency-colors';
import { AGENCY_LABEL_KEYS } from '../../lib/agencies/agency-names';
import { enabledAgencyIds } from '../../lib/agencies/agency-switches';
import type { MarkScope } from '../../lib/agencies/deliveries/upload-marks';
import {
  batchClearStatus,
  batchMarkSubmitted,
  type StatusMarkRequest,
  setMsStatus,
} from '../../lib/agencies/statuses/status-marks';
import type { UploadMarkRequest } from '../../lib/agencies/upload-targets';
import { describeServerError } from '../../lib/client/api';
import { getClientLogger } from '../../lib/client/client-log';
import { ALL_FOLDER_CONTENTS } from '../../lib/client/queries';
import { fileNameOf } from '../../lib/files/paths';
import { useAgencyEnabled } from '../../lib/settings/settings';
import { notify } from '../../lib/shell/toast';
import { runRefresh } from '../../processing/runs/run-refresh';
import { ConfirmDialog } from '../common/ConfirmDialog';
import { UntrackedUploadMenuItems } from '../deliveries/UploadMarks';
import { MenuItem, MenuSeparator, MenuSub } from '../ui/menu';

interface MsStatusSubmenuProps {
  label: string;
  /** Keys of the agencies' names. */
  names?: Record<TrackedAgency, string>;
  /** Also the agencies that are switched off. */
  listsAll?: boolean;
  onStatusMark: (request: StatusMarkRequest) => void;
  onUploadMark: (request: UploadMarkRequest) => void;
  /** The entry that asks an agency itself, between marking and clearing. */
  refreshItem?: (agency: TrackedAgency) => ReactNode;
}

/** In the menu of a file or a folder: correcting by hand what went where. */
export function MsStatusSubmenu(props: MsStatusSubmenuProps): ReactElement {
  const { label, names = AGENCY_LABEL_KEYS, listsAll, onStatusMark, onUploadMark, refreshItem } = props;
  const { t } = useTranslation('workspace');
  const enabled = enabledAgencyIds(useAgencyEnabled());
  return (
    <MenuSub label={label}>
      {(listsAll ? TRACKED_AGENCIES : enabled).map((agency) => (
        <MenuSub key={agency} label={<span className={AGENCY_COLORS[agency].name}>{t(names[agency])}</span>}>
          <MenuItem
            title={t('contextMenu.markAsSubmittedHint')}
            onSelect={() => onStatusMark({ agency, status: 'submitted' })}
          >
            {t('contextMenu.markAsSubmitted')}
          </MenuItem>
          {refreshItem?.(agency)}
          <MenuSeparator />
          <MenuItem danger onSelect={() => onStatusMark({ agency, status: 'clear' })}>
            {t('contextMenu.clearMsStatus')}
          </MenuItem>
        </MenuSub>
      ))}
      <UntrackedUploadMenuItems onChoose={onUploadMark} />
    </MenuSub>
  );
}

interface Question extends StatusMarkRequest {
  scope: MarkScope;
}

/** Asks, then writes the statuses. `dialog` must be on the page. */
export function useStatusMarkActions(): {
  ask: (request: StatusMarkRequest, scope: MarkScope) => void;
  dialog: ReactNode;
} {
  const { t } = useTranslation('workspace');
  const carryOut = useStatusWriter();
  const [question, setQuestion] = useState<Question | null>(null);
  const ask = (request: StatusMarkRequest, scope: MarkScope) => setQuestion({ ...request, scope });
  if (!question) return { ask, dialog: null };

  const { agency, status, scope } = question;
  const isClearing = status === 'clear';

  const suffix =
    'files' in scope
      ? t('contextMenu.uploadMarkFiles', { count: scope.files.length })
      : `— ${fileNameOf(scope.folder)}`;
  const wording = isClearing
    ? {
        title: `${t('contextMenu.clearMsStatus')} ${suffix}`,
        description: t('contextMenu.clearMsStatusDescription', { agency: t(AGENCY_LABEL_KEYS[agency]) }),
        variant: 'destructive' as const,
        requireTypedConfirmation: 'Clear',
        typedPlaceholder: t('contextMenu.clearMsStatusPlaceholder'),
      }
    : {
        title: t('contextMenu.markAsSubmitted') + ('files' in scope ? '' : ` ${suffix}`),
        description: `${t(AGENCY_LABEL_KEYS[agency])}: ${t('contextMenu.markAsSubmittedHint')}`,
      };
  const dialog = (
    <ConfirmDialog
      open
      {...wording}
      additionalWarning={'folder' in scope ? t('contextMenu.clearMsStatusWarning') : undefined}
      onConfirm={() => {
        setQuestion(null);
        void carryOut(question);
      }}
      onCancel={() => setQuestion(null)}
    />
  );
  return { ask, dialog };
}

/** Writes the statuses without a question, and tells of a failure. */
export function useStatusWriter(): (question: Question) => Promise<void> {
  const { t } = useTranslation('workspace');
  const queryClient = useQueryClient();
  return async (question) => {
    const { agency, status, scope } = question;
    const isClearing = status === 'clear';
    const name = t(AGENCY_LABEL_KEYS[agency]);
    try {
      const { succeeded } = await write(question);
      const line = `${name} ${isClearing ? 'Clear Status' : 'Set Submitted'}: ${succeeded} files`;
      getClientLogger('files').info(line, { op: 'ms-status' });
    } catch (error) {
      const key = isClearing ? 'contextMenu.clearStatusFailed' : 'contextMenu.setSubmittedFailed';
      notify.error(t(key, { agency: name, reason: describeServerError(error, t) }));
    }
    if ('files' in scope) void runRefresh(scope.files.map(fileNameOf));
    // Also after a failure: a folder may be half done.
    await queryClient.invalidateQueries({ queryKey: ALL_FOLDER_CONTENTS });
  };
}

function write({ agency, status, scope }: Question) {
  if ('files' in scope) return setMsStatus(scope, agency, status);
  return (status === 'clear' ? batchClearStatus : batchMarkSubmitted)(scope.folder, agency);
}
