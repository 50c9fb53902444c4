import { ClipboardPaste, Eraser, LocateFixed, MapPinOff } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { gpsEnabledForFolder } from '../../../../../common/library/gps-switches';
import type { FolderData } from '../../../../../common/library/records';
import type { HintAction } from '../../../../lib/folders/folder-data';
import { settingOrDefault, useSettings } from '../../../../lib/settings/settings';
import { Button } from '../../../ui/button';
import { Spinner } from '../../../ui/spinner';
import { PasteCoordinatesBox, usePasteCoordinates } from './PasteCoordinates';
import type { FolderHints } from './use-folder-hints';
import { ZoomLevelInput } from './ZoomLevelInput';

interface GpsHintsProps {
  hints: FolderHints;
  values: FolderData;
  selectedFilePath: string | null;
}

/** Place names that come from the position of the pictures, or from one that the user pastes. */
export function GpsHints({ hints, values, selectedFilePath }: GpsHintsProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { settings } = useSettings();
  const paste = usePasteCoordinates(hints.resolveCoords);
  const isOnElsewhere = settingOrDefault(settings, 'gpsDetectionEnabled') !== 'false';

  if (!gpsEnabledForFolder(values['gps-enabled'], isOnElsewhere)) {
    return (
      <div className="flex flex-col items-start gap-1">
        <span className="text-sm text-muted-foreground">{t('folderData.gps')}</span>
        <Button size="sm" busy={hints.isBusy('set-gps-enabled')} onClick={() => hints.setGpsEnabled(true)}>
          {t('folderData.enableGps')}
        </Button>
      </div>
    );
  }

  const tool = (
    action: HintAction,
    icon: ReactNode,
    text: string,
    title: string,
    onClick: () => void,
  ): ReactElement => (
    <Button
      size="sm"
      className="h-auto min-w-0 flex-1 basis-0 flex-col gap-1 px-0.5 py-1 text-xs"
      title={title}
      disabled={hints.isBusy(action)}
      onClick={onClick}
    >
      {hints.isBusy(action) ? <Spinner /> : icon}
      {text}
    </Button>
  );

  return (
    <div className="flex flex-col gap-1.5">
      <span className="text-sm text-muted-foreground">{t('folderData.gps')}</span>
      <div className="flex gap-1">
        {tool(
          'set-gps-enabled',
          <MapPinOff aria-hidden />,
          t('folderData.disable'),
          t('folderData.disableGps'),
          () => hints.setGpsEnabled(false),
        )}
        {tool('clear-gps', <Eraser aria-hidden />, t('folderData.clear'), t('folderData.clearGps'), () =>
          hints.clearGps(),
        )}
        {tool(
          'resolve-coords',
          <ClipboardPaste aria-hidden />,
          t('folderData.paste'),
          t('folderData.pasteCoordsTitle'),
          paste.openPaste,
        )}
        {tool(
          'detect-location',
          <LocateFixed aria-hidden />,
          t('folderData.detect'),
          t('folderData.detectFromGps'),
          () => hints.detectLocation(selectedFilePath),
        )}
      </div>
      <PasteCoordinatesBox paste={paste} />
      <FoundPlace label={t('folderData.gpsLocation')} value={values['gps-location']}>
        <ZoomLevelInput
          folderOverride={values['gps-location-zoom']}
          globalDefault={settingOrDefault(settings, 'gpsLocationZoom')}
          fallback={6}
          ariaLabel={t('folderData.gpsLocationZoom')}
          onChange={(level) => hints.setGpsZoom('location', level)}
        />
      </FoundPlace>
      <FoundPlace label={t('folderData.gpsKeywords')} value={values['gps-keywords']}>
        <ZoomLevelInput
          folderOverride={values['gps-keywords-zoom']}
          globalDefault={settingOrDefault(settings, 'gpsKeywordsZoom')}
          fallback={18}
          ariaLabel={t('folderData.gpsKeywordsZoom')}
          onChange={(level) => hints.setGpsZoom('keywords', level)}
        />
      </FoundPlace>
      {values['gps-coords'] && (
        <span className="select-text text-xs text-muted-foreground">
          ↳ {t('folderData.gpsFromCoords', { coords: values['gps-coords'] })}
        </span>
      )}
    </div>
  );
}

function FoundPlace({
  label,
  value,
  children,
}: {
  label: string;
  value: string;
  children: ReactNode;
}): ReactElement {
  return (
    <div>
      <div className="flex items-center justify-between gap-2">
        <span className="truncate text-sm text-muted-foreground">{label}</span>
        {children}
      </div>
      <div className="min-h-5 select-text break-words text-sm">{value || '—'}</div>
    </div>
  );
}
