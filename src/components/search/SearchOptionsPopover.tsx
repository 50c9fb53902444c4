import { SlidersHorizontal } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { AdvancedSearchFilters } from '../../lib/view/search-options';
import { IconButton } from '../ui/button';
import { Checkbox } from '../ui/choices';
import { Separator } from '../ui/display';
import { Popover } from '../ui/popover';

const TEXT_OPTIONS = ['caseSensitive', 'regex', 'wholeWord'] as const;

interface SearchOptionsPopoverProps {
  filters: Readonly<AdvancedSearchFilters>;
  onFiltersChange: (changes: Partial<AdvancedSearchFilters>) => void;
  autoRefresh: boolean;
  onAutoRefreshChange: (on: boolean) => void;
}

/** How the text is matched, and whether the results follow what happens to the files. */
export function SearchOptionsPopover(props: SearchOptionsPopoverProps): ReactElement {
  const { filters, onFiltersChange, autoRefresh, onAutoRefreshChange } = props;
  const { t } = useTranslation('search');
  const isAnyOn = autoRefresh || TEXT_OPTIONS.some((option) => filters[option]);
  const label = t('advanced.options');
  return (
    <Popover
      label={label}
      trigger={
        <IconButton label={label} className={isAnyOn ? 'text-link' : undefined}>
          <SlidersHorizontal />
        </IconButton>
      }
    >
      <div className="flex flex-col">
        {TEXT_OPTIONS.map((option) => (
          <Checkbox
            key={option}
            checked={filters[option]}
            onCheckedChange={(checked) => onFiltersChange({ [option]: checked })}
          >
            {t(`advanced.${option}`)}
          </Checkbox>
        ))}
        <Separator className="my-2" />
        <Checkbox checked={autoRefresh} onCheckedChange={onAutoRefreshChange}>
          {t('advanced.autoRefresh')}
        </Checkbox>
      </div>
    </Popover>
  );
}
