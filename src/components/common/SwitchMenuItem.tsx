import type { ReactElement } from 'react';
import { cn } from '../ui/cn';
import { MenuCheckboxItem } from '../ui/menu';
import { SwitchIndicator } from './SwitchIndicator';

export interface SwitchMenuItemProps {
  on: boolean;
  label: string;
  labelClass?: string;
  /** The class of a coloured dot before the label. */
  dot?: string;
  /** At the right end, such as why it is locked. */
  hint?: string;
  title?: string;
  disabled?: boolean;
  onSelect: () => void;
}

/** A switch in a menu, which stays open for the next one. */
export function SwitchMenuItem({
  on,
  label,
  labelClass,
  dot,
  hint,
  ...item
}: SwitchMenuItemProps): ReactElement {
  return (
    <MenuCheckboxItem checked={on} {...item}>
      <SwitchIndicator on={on} />
      {dot && <span aria-hidden className={cn('size-2 flex-none rounded-full', dot)} />}
      <span className={cn('max-w-56 truncate', labelClass, !on && 'text-muted-foreground')}>{label}</span>
      {hint && <span className="ms-auto text-xs text-warning">{hint}</span>}
    </MenuCheckboxItem>
  );
}
