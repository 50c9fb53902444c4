/*
 * Renders the form part for up to two categories, a country and, once there are videos, the shot
 * speed. The parent owns the category and country values: they come in as props, and edits go back
 * through the change callbacks. Both category lists get each other's value, so that neither offers
 * what the other holds. A choice from a list or a detected country is reported first and saved
 * right after, while typed country text hands its save to the typing hook.
 */
import { memo, type ReactElement, useId, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import {
  SHUTTERSTOCK_CATEGORIES,
  SHUTTERSTOCK_VIDEO_CATEGORIES,
} from '../../../../common/library/categories';
import { settingOrDefault, useSettings } from '../../../lib/settings/settings';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';
import { Input } from '../../ui/field';
import { Select } from '../../ui/select';
import { useCountryDetection } from './country-detection';
import { ShotSpeedSelect } from './ShotSpeedSelect';
import { useTypedText } from './typed-text';

interface CategoryCountryFieldsProps {
  category: string;
  category2: string;
  country: string;
  onCategoryChange: (category: string) => void;
  onCategory2Change: (category: string) => void;
  onCountryChange: (country: string) => void;
  /** What a field says while it is empty for a good reason: the files differ. */
  categoryPlaceholder?: string;
  /**
   * With a placeholder given, an empty field is not marked as missing. The same goes for the other
   * two placeholders.
   */
  category2Placeholder?: string;
  countryPlaceholder?: string;
  /** After a choice, and when the country is left. */
  onSave?: () => void;
  disabled?: boolean;
  /** The file whose position tells the country. */
  filePath: string;
  /** The videos among the files. Their speed is stored by itself, at once. */
  videoPaths: readonly string[];
  shotSpeed?: string;
}

/**
 * The memo compares props by identity, so a parent that passes a new videoPaths array or new
 * callbacks on each render makes this render again too.
 */
export const CategoryCountryFields = memo(function CategoryCountryFields({
  category,
  category2,
  country,
  onCategoryChange,
  onCategory2Change,
  onCountryChange,
  categoryPlaceholder,
  category2Placeholder,
  countryPlaceholder,
  onSave,
  disabled,
  filePath,
  videoPaths,
  shotSpeed,
}: CategoryCountryFieldsProps): ReactElement {
  const { t } = useTranslation('workspace');
  // One video is enough to switch both lists: three photos and one video give the video
  // categories.
  const names = videoPaths.length > 0 ? SHUTTERSTOCK_VIDEO_CATEGORIES : SHUTTERSTOCK_CATEGORIES;
  // The change goes first, so the parent has heard of the new name when the save begins. Both run
  // in the same event, before React renders again, so a save that reads props or state from the
  // last render would still see the old category.
  const choose = (onChange: (category: string) => void) => (name: string) => {
    onChange(name);
    onSave?.();
  };
  return (
    <>
      <div className="grid grid-cols-2 gap-2">
        <CategorySelect
          label={t('metadata.categories')}
          placeholder={categoryPlaceholder}
          value={category}
          other={category2}
          names={names}
          onChange={choose(onCategoryChange)}
          disabled={disabled}
        />
        <CategorySelect
          label={t('metadata.categories2')}
          placeholder={category2Placeholder}
          value={category2}
          other={category}
          names={names}
          onChange={choose(onCategory2Change)}
          disabled={disabled}
        />
      </div>
      <CountryField
        value={country}
        onChange={onCountryChange}
        placeholder={countryPlaceholder}
        onSave={onSave}
        filePath={filePath}
        disabled={disabled}
      />
      {videoPaths.length > 0 && <ShotSpeedSelect paths={videoPaths} stored={shotSpeed} disabled={disabled} />}
    </>
  );
});

interface CategorySelectProps {
  label: string;
  placeholder?: string;
  value: string;
  /** What the other list has chosen; no file is twice in one category. */
  other: string;
  names: readonly string[];
  onChange: (name: string) => void;
  disabled?: boolean;
}

function CategorySelect({
  label,
  placeholder,
  value,
  other,
  names,
  onChange,
  disabled,
}: CategorySelectProps): ReactElement {
  const { t } = useTranslation('workspace');
  const empty = placeholder ?? t('metadata.select');
  // For names A, B, C with value X and other B, X is put in front and B is dropped, which leaves
  // the empty entry, X, A, C. Without X in the list, the select would have no entry for its own
  // value.
  const options = useMemo(() => {
    // A video may hold a category that only photos are offered.
    const offered = value === '' || names.includes(value) ? names : [value, ...names];
    const rest = offered.filter((name) => name !== other).map((name) => ({ value: name, label: name }));
    // The empty entry stays on offer after a choice, so picking it clears the category, and that
    // is saved like any other choice.
    return [{ value: '', label: empty }, ...rest];
  }, [names, value, other, empty]);
  return (
    <div className="flex min-w-0 flex-col gap-1">
      <span className="text-sm text-muted-foreground">{label}</span>
      <Select
        label={label}
        value={value}
        onValueChange={onChange}
        options={options}
        className={cn(
          value === '' && 'text-muted-foreground',
          value === '' && !placeholder && 'field-missing',
        )}
        disabled={disabled}
      />
    </div>
  );
}

interface CountryFieldProps {
  value: string;
  onChange: (country: string) => void;
  placeholder?: string;
  onSave?: () => void;
  filePath: string;
  disabled?: boolean;
}

function CountryField({
  value,
  onChange,
  placeholder,
  onSave,
  filePath,
  disabled,
}: CountryFieldProps): ReactElement {
  const { t } = useTranslation('workspace');
  const id = useId();
  // Only shown as a hint beside the label and in the empty field; it is never passed to onChange
  // here.
  const defaultCountry = settingOrDefault(useSettings().settings, 'defaultCountry');
  const typing = useTypedText(value, onChange, onSave);
  // A detected country comes without any typing to end, so it has to call the save itself, after
  // the change.
  const { detect, isDetecting } = useCountryDetection(filePath, value, (country) => {
    onChange(country);
    onSave?.();
  });
  // The missing mark goes by the text in the typing state, not by the value prop, and spaces alone
  // count as empty.
  return (
    <div className="flex flex-col gap-1">
      <div className="flex items-center gap-1 text-sm text-muted-foreground">
        <label htmlFor={id} className="flex-none">
          {t('metadata.country')}
        </label>
        {defaultCountry && (
          <span className="truncate text-xs">
            ({t('metadata.defaultCountry', { country: defaultCountry })})
          </span>
        )}
        <Button
          size="sm"
          className="ms-auto px-1.5 text-xs"
          busy={isDetecting}
          disabled={disabled}
          onClick={detect}
        >
          {t('metadata.gpsCountry')}
        </Button>
      </div>
      <Input
        id={id}
        placeholder={placeholder ?? (defaultCountry || t('settings:general.defaultCountry.placeholder'))}
        className={cn(!placeholder && typing.value.trim() === '' && 'field-missing')}
        disabled={disabled}
        {...typing}
      />
    </div>
  );
}
