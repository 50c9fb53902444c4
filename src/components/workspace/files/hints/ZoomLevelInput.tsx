import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import {
  GPS_ZOOM_MAX,
  GPS_ZOOM_MIN,
  parseGpsZoom,
  resolveZoom,
} from '../../../../../common/library/gps-switches';
import { TypedField } from './TypedField';

interface ZoomLevelInputProps {
  folderOverride: string;
  globalDefault: string;
  fallback: number;
  onChange: (level: number) => void;
  ariaLabel: string;
}

/** How closely a position is turned into a place: from the country to the house. */
export function ZoomLevelInput({
  folderOverride,
  globalDefault,
  fallback,
  onChange,
  ariaLabel,
}: ZoomLevelInputProps): ReactElement {
  const { t } = useTranslation('workspace');
  const effective = resolveZoom(folderOverride, globalDefault, fallback);
  return (
    <span className="flex flex-none items-center gap-1 text-xs text-muted-foreground">
      {t('folderData.geo')}
      <TypedField
        type="number"
        size="sm"
        className="w-11 px-1"
        min={GPS_ZOOM_MIN}
        max={GPS_ZOOM_MAX}
        title={ariaLabel}
        aria-label={ariaLabel}
        value={String(effective)}
        onCommit={(text) => {
          const level = parseGpsZoom(text);
          if (level !== undefined && level !== effective) onChange(level);
        }}
      />
    </span>
  );
}
