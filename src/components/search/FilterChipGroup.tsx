import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { Segmented } from '../ui/choices';
import { cn } from '../ui/cn';

interface FilterChipGroupProps<Value extends string> {
  label: string;
  options: readonly { value: Value; label: string }[];
  /** Null looks for all of them. */
  value: Value | null;
  onChange: (value: Value | null) => void;
}

export function FilterChipGroup<Value extends string>(props: FilterChipGroupProps<Value>): ReactElement {
  const { label, options, value, onChange } = props;
  const { t } = useTranslation('search');
  const choices = [{ value: 'all' as const, label: t('filter.all') }, ...options];
  return (
    <div className="flex flex-col gap-0.5">
      <span aria-hidden className="text-xs text-muted-foreground">
        {label}
      </span>
      <Segmented<Value | 'all'>
        size="sm"
        className={cn(
          'grid w-full *:h-auto *:min-h-5 *:min-w-min *:px-0.5 *:leading-tight *:whitespace-normal',
          // Two or three columns leave no row of six half full.
          choices.length > 4
            ? 'grid-cols-[repeat(auto-fit,minmax(max(66px,30%),1fr))]'
            : 'auto-cols-[1fr] grid-flow-col',
        )}
        label={label}
        value={value ?? 'all'}
        onValueChange={(next) => onChange(next === 'all' ? null : next)}
        options={choices}
      />
    </div>
  );
}
