import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import {
  formatShootDateKey,
  isShootDateManual,
  parseUserShootDate,
  SHOOT_DATE_TYPED_MIN_YEAR,
} from '../../../../../common/library/shoot-date';
import { Checkbox } from '../../../ui/choices';
import { Field } from '../../../ui/field';
import { TypedField } from './TypedField';

interface ShootDateFieldProps {
  /** "false" when the folder's own date applies. */
  autoFlag: string;
  dateValue: string;
  /** Without a date the stored one stays; an empty one clears it. */
  onChange: (auto: boolean, date?: string) => void;
  /** Only the box: what is typed into the date meanwhile must not be lost. */
  disabled: boolean;
}

/** The day that counts for every file of the folder, where the files' own dates are wrong or missing. */
export function ShootDateField({
  autoFlag,
  dateValue,
  onChange,
  disabled,
}: ShootDateFieldProps): ReactElement {
  const { t } = useTranslation('workspace');
  const isManual = isShootDateManual(autoFlag);
  const isInvalid = (text: string) => text !== '' && !parseUserShootDate(text);
  return (
    <div className="flex flex-col gap-1.5">
      <Checkbox
        checked={!isManual}
        onCheckedChange={(auto) => onChange(auto, isInvalid(dateValue) ? undefined : dateValue || undefined)}
        disabled={disabled}
        className="text-sm"
      >
        {t('folderData.shootDateAuto')}
      </Checkbox>
      {isManual && (
        <Field label={t('folderData.shootDate')} hint={t('folderData.shootDateHint')}>
          <TypedField
            type="date"
            size="sm"
            min={`${SHOOT_DATE_TYPED_MIN_YEAR}-01-01`}
            max={formatShootDateKey(new Date())}
            value={dateValue}
            isInvalid={isInvalid}
            onCommit={(text) => {
              if (text !== dateValue && !isInvalid(text)) onChange(false, text);
            }}
          />
        </Field>
      )}
    </div>
  );
}
