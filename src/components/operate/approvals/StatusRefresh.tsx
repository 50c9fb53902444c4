import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import {
  cancelStatusRefresh,
  confirmStatusRefresh,
  usePendingRefresh,
} from '../../../processing/approvals/status-refresh';
import {
  STATUS_REFRESH_AGENCIES,
  statusRefreshEtaMinutes,
  statusRefreshMenuKey,
  wordsOf,
} from '../../../processing/approvals/status-refresh-texts';
import { ConfirmDialog } from '../../common/ConfirmDialog';
import { useDeveloperMode } from '../../shell/developer-mode';
import { MenuItem } from '../../ui/menu';

export function StatusRefreshMenuItem(props: {
  agency: TrackedAgency;
  onSelect: () => void;
}): ReactElement | null {
  const { t } = useTranslation();
  if (!useDeveloperMode().enabled) return null;
  return <MenuItem onSelect={props.onSelect}>{t(statusRefreshMenuKey(props.agency))}</MenuItem>;
}

export function FolderStatusRefreshConfirm(): ReactElement | null {
  const { t } = useTranslation();
  const pending = usePendingRefresh();
  if (!pending) return null;
  const { agency, target, displayName, count } = pending;
  const words = wordsOf(agency, t);
  const minutes = statusRefreshEtaMinutes(count, agency);
  const nothing = 'files' in target ? t(STATUS_REFRESH_AGENCIES[agency].nothingKey) : words('nothingToCheck');
  const question = words('confirm') + (minutes > 0 ? `\n${words('estimate', { count: minutes })}` : '');
  const countOnOneLine = words('titleCount', { count }).replaceAll(' ', '\u00a0');
  return (
    <ConfirmDialog
      open
      title={`${t(statusRefreshMenuKey(agency))} — ${displayName} ${countOnOneLine}`}
      description={count > 0 ? question : nothing}
      hideCancel={count === 0}
      confirmLabel={count === 0 ? t('common:button.ok') : undefined}
      onConfirm={() => void confirmStatusRefresh()}
      onCancel={cancelStatusRefresh}
    />
  );
}
