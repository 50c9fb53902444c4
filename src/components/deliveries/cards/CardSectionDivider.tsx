import { Eye, EyeOff } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { Visibility } from '../../../lib/settings/list-setting';
import { SwitchMenuItem, type SwitchMenuItemProps } from '../../common/SwitchMenuItem';
import { IconButton } from '../../ui/button';
import { DropdownMenu, MenuLabel, MenuSeparator } from '../../ui/menu';

interface CardSectionDividerProps<Key extends string> {
  caption: string;
  /** The key under which lie `pickerButton`, `pickerButtonHidden`, `note` and `allHidden`. */
  texts: string;
  visibility: Visibility<Key>;
  lookOf: (key: Key) => Pick<SwitchMenuItemProps, 'label' | 'labelClass' | 'dot' | 'title'>;
  onToggle: (key: Key) => void;
}

/** The rule above a group of cards, with the eye that hides and shows them. */
export function CardSectionDivider<Key extends string>({
  caption,
  texts,
  visibility,
  lookOf,
  onToggle,
}: CardSectionDividerProps<Key>): ReactElement {
  const { t } = useTranslation('operate');
  const { entries, hiddenCount: count, allHidden } = visibility;
  const eye = (
    <IconButton
      size="sm"
      label={t(count > 0 ? `${texts}.pickerButtonHidden` : `${texts}.pickerButton`, { count })}
    >
      {count > 0 ? <EyeOff /> : <Eye />}
    </IconButton>
  );
  return (
    <div>
      <div className="flex items-center gap-2">
        <span className="h-px flex-1 bg-border" />
        <span className="truncate text-2xs tracking-wide text-muted-foreground uppercase">
          {caption}
          {count > 0 && ' · '}
          {count > 0 && (
            <span className="text-warning">{t('untracked.visibility.hiddenCount', { count })}</span>
          )}
        </span>
        <span className="h-px flex-1 bg-border" />
        <DropdownMenu align="end" trigger={eye}>
          <MenuLabel>{t('untracked.visibility.header')}</MenuLabel>
          {entries.map(({ key, shown, locked }) => (
            <SwitchMenuItem
              key={key}
              {...lookOf(key)}
              on={shown}
              disabled={locked}
              hint={locked ? t('untracked.visibility.runningLock') : undefined}
              onSelect={() => onToggle(key)}
            />
          ))}
          <MenuSeparator />
          <div className="max-w-60 px-2 py-1 text-xs whitespace-normal text-muted-foreground">
            {t(`${texts}.note`)}
          </div>
        </DropdownMenu>
      </div>
      {allHidden && (
        <div className="text-center text-xs text-muted-foreground">{t(`${texts}.allHidden`)}</div>
      )}
    </div>
  );
}
