import { type ReactElement, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { AgencyId } from '../../../common/agencies/agencies';
import { CONTENT_TYPE_PICKS, type ContentTypePick } from '../../../common/agencies/content-type';
import {
  CONTENT_TYPE_COLOR_KEYS,
  contentTypeChips,
  type MarkedFile,
} from '../../lib/agencies/deliveries/content-type-chips';
import { useContentTypeColors } from '../../lib/folders/content-type-colors';
import { useSettings } from '../../lib/settings/settings';
import { Segmented } from '../ui/choices';
import { cn } from '../ui/cn';
import { Badge } from '../ui/display';

const AS_MARKED = 'asMarked';

interface ContentTypeOverridePickerProps {
  agency: AgencyId;
  files: readonly MarkedFile[];
  /** None leaves each file as it is marked. */
  pick: ContentTypePick | undefined;
  onPickChange: (pick: ContentTypePick | undefined) => void;
  /** Scrolls sideways instead of wrapping. */
  singleRow?: boolean;
}

/** As what the files of one upload go out, and the choice of another type for it. */
export function ContentTypeOverridePicker({
  agency,
  files,
  pick,
  onPickChange,
  singleRow = false,
}: ContentTypeOverridePickerProps): ReactElement {
  const { t } = useTranslation('operate');
  const colors = useContentTypeColors(useSettings().settings);
  const colorOf = (type: ContentTypePick) => colors[CONTENT_TYPE_COLOR_KEYS[type]];
  const chips = useMemo(() => contentTypeChips(files, agency, pick), [files, agency, pick]);
  const choices = CONTENT_TYPE_PICKS[agency].map((type) => ({
    value: type,
    label: (
      <>
        <span aria-hidden className="size-2 flex-none rounded-full" style={{ background: colorOf(type) }} />
        {t(`contentTypeOverride.${type}`)}
      </>
    ),
  }));
  return (
    <div className="flex flex-col gap-1.5">
      <div className="mb-1.5 flex flex-wrap gap-1.5 empty:hidden">
        {chips.map(({ type, count, notSent }) => (
          <Badge
            key={type}
            color={colorOf(type)}
            className={cn('gap-1.5 uppercase', notSent && 'line-through grayscale')}
            title={notSent ? t('contentTypeOverride.notSentToDepositphotos') : undefined}
          >
            {t(`contentTypeOverride.${type}`)} <b>{count}</b>
          </Badge>
        ))}
      </div>
      <div className="text-sm text-muted-foreground">{t('contentTypeOverride.label')}</div>
      <div className="overflow-x-auto">
        <Segmented<ContentTypePick | typeof AS_MARKED>
          label={t('contentTypeOverride.label')}
          className={cn(!singleRow && 'flex-wrap')}
          value={pick ?? AS_MARKED}
          onValueChange={(value) => onPickChange(value === AS_MARKED ? undefined : value)}
          options={[{ value: AS_MARKED, label: t('contentTypeOverride.asMarked') }, ...choices]}
        />
      </div>
    </div>
  );
}
