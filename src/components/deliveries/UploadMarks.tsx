import { type ReactElement, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, UNTRACKED_AGENCIES } from '../../../common/agencies/agencies';
import { AGENCY_COLORS, FTP_DESTINATION_COLORS } from '../../lib/agencies/agency-colors';
import { useFtpDestinations } from '../../lib/agencies/deliveries/destinations';
import { type MarkScope, useUntrackedUploadMarks } from '../../lib/agencies/deliveries/upload-marks';
import {
  ftpTargetKey,
  isFtpTargetKey,
  type UploadMarkRequest,
  type UploadTargetKey,
  useUploadMarkRequest,
} from '../../lib/agencies/upload-targets';
import { fileNameOf } from '../../lib/files/paths';
import { ConfirmDialog } from '../common/ConfirmDialog';
import { cn } from '../ui/cn';
import { MenuItem, MenuSeparator, MenuSub } from '../ui/menu';

const CLEAR_WORD = 'Clear';

/** The end of the status menu of a file or a folder: for each upload target, marking by hand. */
export function UntrackedUploadMenuItems({
  onChoose,
}: {
  onChoose: (request: UploadMarkRequest) => void;
}): ReactElement {
  const { t } = useTranslation('workspace');
  const { destinations } = useFtpDestinations();
  const submenu = (agency: UploadTargetKey, name: string, color: string) => (
    <MenuSub
      key={agency}
      label={
        <span className={cn('max-w-[14em] truncate', color)} title={name}>
          {name}
        </span>
      }
    >
      <MenuItem
        title={t('contextMenu.markAsUploadedHint')}
        onSelect={() => onChoose({ agency, action: 'mark' })}
      >
        {t('contextMenu.markAsUploaded')}
      </MenuItem>
      <MenuSeparator />
      <MenuItem danger onSelect={() => onChoose({ agency, action: 'clear' })}>
        {t('contextMenu.clearUploaded')}
      </MenuItem>
    </MenuSub>
  );
  return (
    <>
      <MenuSeparator />
      {UNTRACKED_AGENCIES.map((agency) => submenu(agency, AGENCIES[agency].name, AGENCY_COLORS[agency].name))}
      {destinations.length > 0 && <MenuSeparator />}
      {destinations.map(({ id, name }) => submenu(ftpTargetKey(id), name, FTP_DESTINATION_COLORS.name))}
    </>
  );
}

/** Asks, then writes the marks. `dialog` must be on the page. */
export function useUploadMarkActions(): {
  ask: (request: UploadMarkRequest, scope: MarkScope) => void;
  dialog: ReactNode;
} {
  const { t } = useTranslation('workspace');
  const { nameOf, setMarks } = useUntrackedUploadMarks();
  const { pending, requestMark, requestClear, confirm, cancel } = useUploadMarkRequest();
  const [scope, setScope] = useState<MarkScope>({ files: [] });

  const ask = ({ agency, action }: UploadMarkRequest, askedScope: MarkScope) => {
    setScope(askedScope);
    (action === 'mark' ? requestMark : requestClear)(
      agency,
      isFtpTargetKey(agency) ? nameOf(agency) : undefined,
    );
  };
  if (!pending) return { ask, dialog: null };

  const { name, action } = pending;
  const suffix =
    'files' in scope
      ? t('contextMenu.uploadMarkFiles', { count: scope.files.length })
      : `— ${fileNameOf(scope.folder)}`;
  const wording =
    action === 'mark'
      ? {
          title: `${t('contextMenu.markAsUploaded')} ${suffix}`,
          description: name
            ? t('contextMenu.markAsUploadedTo', { name })
            : t('contextMenu.markAsUploadedHint'),
        }
      : {
          title: `${t('contextMenu.clearUploaded')} ${suffix}`,
          description: t('contextMenu.clearUploadedDescription'),
          variant: 'destructive' as const,
          requireTypedConfirmation: CLEAR_WORD,
          typedPlaceholder: t('settings:ftp.delete.typedPlaceholder', { word: CLEAR_WORD }),
        };
  const dialog = (
    <ConfirmDialog
      open
      {...wording}
      additionalWarning={'folder' in scope ? t('contextMenu.clearMsStatusWarning') : undefined}
      onConfirm={() => {
        const request = confirm();
        if (request) void setMarks(request, scope, name);
      }}
      onCancel={cancel}
    />
  );
  return { ask, dialog };
}
