import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { Segmented } from '../ui/choices';

export interface FilterChipGroupProps<Value extends string> {
  label: string;
  options: readonly { value: Value; label: string }[];
  /** Null looks for all of them. */
  value: Value | null;
  onChange: (value: Value | null) => void;
}

export function FilterChipGroup<Value extends string>(props: FilterChipGroupProps<Value>): ReactElement {
  const { label, options, value, onChange } = props;
  const { t } = useTranslation('search');
  return (
    <div className="flex flex-col gap-0.5">
      <span aria-hidden className="text-xs text-muted-foreground">
        {label}
      </span>
      <Segmented<Value | 'all'>
        size="sm"
        className="flex w-full *:flex-auto"
        label={label}
        value={value ?? 'all'}
        onValueChange={(next) => onChange(next === 'all' ? null : next)}
        options={[{ value: 'all', label: t('filter.all') }, ...options]}
      />
    </div>
  );
}
