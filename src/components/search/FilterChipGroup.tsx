import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { Segmented } from '../ui/choices';

interface FilterChipGroupProps<Value extends string> {
  label: string;
  options: readonly { value: Value; label: string; disabled?: boolean; title?: string }[];
  /** For more options than a line holds. */
  layout?: 'wrap' | 'columns';
  /** Null looks for all of them. */
  value: Value | null;
  onChange: (value: Value | null) => void;
}

export function FilterChipGroup<Value extends string>(props: FilterChipGroupProps<Value>): ReactElement {
  const { label, options, value, onChange, layout = 'wrap' } = props;
  const { t } = useTranslation('search');
  return (
    <div className="flex flex-col gap-0.5">
      <span aria-hidden className="text-xs text-muted-foreground">
        {label}
      </span>
      <Segmented<Value | 'all'>
        size="sm"
        className={
          layout === 'wrap'
            ? 'flex w-full flex-wrap *:flex-auto'
            : 'grid w-full grid-cols-[repeat(auto-fit,minmax(66px,1fr))] *:h-auto *:min-h-5 *:px-1 *:leading-tight *:whitespace-normal'
        }
        label={label}
        value={value ?? 'all'}
        onValueChange={(next) => onChange(next === 'all' ? null : next)}
        options={[{ value: 'all', label: t('filter.all') }, ...options]}
      />
    </div>
  );
}
