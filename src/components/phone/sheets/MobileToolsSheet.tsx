import {
  BadgeCheck,
  CalendarClock,
  Download,
  FolderInput,
  Gauge,
  Sparkles,
  TextCursorInput,
  Trash2,
  VolumeX,
} from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, UNTRACKED_AGENCIES } from '../../../../common/agencies/agencies';
import { enabledAgencyIds } from '../../../lib/agencies/agency-switches';
import { useFtpDestinations } from '../../../lib/agencies/deliveries/destinations';
import {
  type FilesToMark,
  filesToMark,
  useUntrackedUploadMarks,
} from '../../../lib/agencies/deliveries/upload-marks';
import { statusMarkActionId } from '../../../lib/agencies/statuses/status-marks';
import { ftpTargetKey, type UploadTargetKey, uploadMarkActionId } from '../../../lib/agencies/upload-targets';
import { downloadFiles } from '../../../lib/files/files';
import { useAgencyEnabled } from '../../../lib/settings/settings';
import { openScheduleDialog } from '../../schedule/schedule-request';
import { useStatusWriter } from '../../statuses/StatusMarks';
import { Button } from '../../ui/button';
import { DialogBody, oneClick } from '../../ui/dialog';
import type { FileActions } from '../../workspace/files/file-actions';
import type { ContextActionId } from '../../workspace/state/context-actions';
import {
  clearSelection,
  selectAllFiles,
  selectRange,
  useSelectedFiles,
} from '../../workspace/state/selection';
import { useShownFiles } from '../in-scope';
import { closeOverlay, showOverlay } from '../phone-state';
import { MobileActionButton } from '../wheel/MobileActionButton';
import { ListRow, Sheet } from './Sheet';

/** Every entry that acts closes the sheet. */
const closing = (action: () => void) => () => {
  closeOverlay();
  action();
};

/** What can be done with the selection. */
export function MobileToolsSheet({ fileActions }: { fileActions: FileActions }): ReactElement {
  const { t } = useTranslation('workspace');
  const [page, setPage] = useState<'main' | 'schedule' | 'ms-status'>('main');
  const selected = useSelectedFiles();
  const shown = useShownFiles();
  const agencies = enabledAgencyIds(useAgencyEnabled());
  const [first] = selected;
  const run = (action: ContextActionId) =>
    closing(() => first && fileActions.handleContextAction(action, first));
  const turnTo = (next: typeof page) => oneClick(() => setPage(next));
  const frame = { onClose: closeOverlay, onBack: () => setPage('main') };

  if (page === 'ms-status') {
    return (
      <Sheet title={t('mobile.changeMsStatus')} {...frame}>
        <MobileStatusMarkPanel scope={filesToMark(selected)} askToClear={run} />
      </Sheet>
    );
  }
  if (page === 'schedule') {
    return (
      <Sheet title={t('tabs.schedule')} {...frame}>
        {agencies.map((agency) => (
          <ListRow
            key={agency}
            icon={<CalendarClock aria-hidden size={20} />}
            label={AGENCIES[agency].phoneName}
            onClick={closing(() => openScheduleDialog(selected, [agency]))}
          />
        ))}
      </Sheet>
    );
  }

  return (
    <Sheet title={t('mobile.toolsCount', { count: selected.length })} onClose={closeOverlay}>
      <DialogBody className="grid grid-cols-6 gap-2 *:col-span-2">
        <div className="col-span-full! grid grid-cols-2 gap-2">
          {selected.length === 2 ? (
            <Button onClick={closing(selectRange)}>{t('mobile.selectRange')}</Button>
          ) : (
            <Button
              onClick={closing(selectAllFiles)}
            >{`${t('common:button.selectAll')} (${shown.length})`}</Button>
          )}
          <Button onClick={closing(clearSelection)}>{t('common:button.deselectAll')}</Button>
        </div>
        <MobileActionButton
          icon={BadgeCheck}
          label={`${t('contextMenu.msStatus')} ›`}
          onClick={turnTo('ms-status')}
        />
        <MobileActionButton icon={Sparkles} label={t('folderData.aiHints')} onClick={run('generate-ai')} />
        <MobileActionButton
          icon={TextCursorInput}
          label={t('common:button.rename')}
          onClick={run('rename')}
        />
        <MobileActionButton
          icon={Download}
          label={t('mobile.download')}
          onClick={closing(() => downloadFiles(selected.map(({ path }) => path)))}
        />
        <MobileActionButton icon={FolderInput} label={t('mobile.move')} onClick={() => showOverlay('move')} />
        <MobileActionButton
          icon={CalendarClock}
          label={`${t('tabs.schedule')} ›`}
          onClick={turnTo('schedule')}
        />
        {selected.some(({ mediaType }) => mediaType === 'video') && (
          <>
            <h3 className="col-span-full! text-sm text-muted-foreground">{t('mobile.videoTools')}</h3>
            <MobileActionButton icon={VolumeX} label={t('mobile.mute')} onClick={run('mute-video')} />
            <MobileActionButton icon={Gauge} label={t('mobile.fixFps')} onClick={run('fix-fps')} />
          </>
        )}
        <Button variant="destructive" className="col-span-full! mt-1" onClick={run('delete')}>
          <Trash2 aria-hidden />
          {t('common:button.delete')}
        </Button>
      </DialogBody>
    </Sheet>
  );
}

function MobileStatusMarkPanel({
  scope,
  askToClear,
}: {
  scope: FilesToMark;
  /** As the menus do: what is cleared is sent again. */
  askToClear: (action: ContextActionId) => () => void;
}): ReactElement {
  const { t } = useTranslation('workspace');
  const agencies = enabledAgencyIds(useAgencyEnabled());
  const { destinations } = useFtpDestinations();
  const writeStatus = useStatusWriter();
  const { setMarks } = useUntrackedUploadMarks();
  const row = (key: string, name: string, markLabel: string, mark: () => unknown, clear: ContextActionId) => (
    <fieldset key={key} aria-label={name} className="flex min-w-0 items-center gap-2">
      <span className="min-w-0 flex-1 truncate font-medium" title={name}>
        {name}
      </span>
      <Button className="w-27" onClick={closing(mark)}>
        {markLabel}
      </Button>
      <Button onClick={askToClear(clear)}>{t('common:button.clear')}</Button>
    </fieldset>
  );
  const uploadRow = (agency: UploadTargetKey, name: string) =>
    row(
      agency,
      name,
      t('grid.filter.uploaded'),
      () => setMarks({ agency, action: 'mark' }, scope, name),
      uploadMarkActionId({ agency, action: 'clear' }),
    );
  return (
    <DialogBody className="flex flex-col gap-2">
      {agencies.map((agency) =>
        row(
          agency,
          AGENCIES[agency].phoneName,
          t('grid.filter.submitted'),
          () => writeStatus({ agency, status: 'submitted', scope }),
          statusMarkActionId({ agency, status: 'clear' }),
        ),
      )}
      {UNTRACKED_AGENCIES.map((agency) => uploadRow(agency, AGENCIES[agency].name))}
      {destinations.map(({ id, name }) => uploadRow(ftpTargetKey(id), name))}
    </DialogBody>
  );
}
