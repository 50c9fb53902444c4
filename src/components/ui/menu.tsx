import { Check, ChevronRight } from 'lucide-react';
import { ContextMenu as RadixContextMenu, DropdownMenu as RadixDropdownMenu } from 'radix-ui';
import { createContext, type PointerEvent, type ReactElement, type ReactNode, use, useRef } from 'react';
import { cn } from './cn';
import { dropRestOfDoubleClick } from './dialog';
import { keepToItself } from './keys';
import { PageAtRest } from './page-at-rest';

/*
 * A menu under a button and a menu at the pointer hold the same entries, so there is one set of entries;
 * each finds out from its surroundings which of the two it stands in.
 */
const MenuKind = createContext<typeof RadixDropdownMenu | typeof RadixContextMenu>(RadixDropdownMenu);

function useMenu(): typeof RadixDropdownMenu {
  return use(MenuKind) as typeof RadixDropdownMenu;
}

interface DropdownMenuProps {
  /** The element that opens it; takes a ref (any piece of this folder does). */
  trigger: ReactElement;
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  side?: 'top' | 'right' | 'bottom' | 'left';
  align?: 'start' | 'center' | 'end';
  className?: string;
  children: ReactNode;
}

export function DropdownMenu({
  trigger,
  open,
  onOpenChange,
  side = 'bottom',
  align = 'start',
  className,
  children,
}: DropdownMenuProps): ReactElement {
  return (
    <RadixDropdownMenu.Root open={open} onOpenChange={onOpenChange}>
      <RadixDropdownMenu.Trigger asChild>{trigger}</RadixDropdownMenu.Trigger>
      <RadixDropdownMenu.Portal>
        <RadixDropdownMenu.Content
          side={side}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          className={cn('floating menu', className)}
          onKeyDown={keepToItself}
          onEscapeKeyDown={keepToItself}
        >
          <PageAtRest />
          <MenuKind value={RadixDropdownMenu}>{children}</MenuKind>
        </RadixDropdownMenu.Content>
      </RadixDropdownMenu.Portal>
    </RadixDropdownMenu.Root>
  );
}

interface ContextMenuProps {
  /** The area that answers to a right click: one element, best a whole list and not each of its rows. */
  trigger: ReactElement;
  disabled?: boolean;
  children: ReactNode;
}

/** How far a hand may slip in a click. */
export const SLIP_PX = 16;

export function ContextMenu({ trigger, disabled, children }: ContextMenuProps): ReactElement {
  const opened = useRef({ x: 0, y: 0 });
  return (
    <RadixContextMenu.Root>
      <RadixContextMenu.Trigger
        asChild
        disabled={disabled}
        onPointerDown={leaveLongPressToBrowser}
        onContextMenu={({ clientX: x, clientY: y }) => {
          opened.current = { x, y };
        }}
      >
        {trigger}
      </RadixContextMenu.Trigger>
      <RadixContextMenu.Portal>
        <RadixContextMenu.Content
          collisionPadding={8}
          className="floating menu"
          // Radix takes the release of the press that opened it for a choice, unless its default is prevented.
          onPointerUpCapture={(event) => {
            const { x, y } = opened.current;
            if (Math.hypot(event.clientX - x, event.clientY - y) <= SLIP_PX) event.preventDefault();
          }}
          onKeyDown={keepToItself}
          onEscapeKeyDown={keepToItself}
        >
          <PageAtRest />
          <MenuKind value={RadixContextMenu}>{children}</MenuKind>
        </RadixContextMenu.Content>
      </RadixContextMenu.Portal>
    </RadixContextMenu.Root>
  );
}

/**
 * Radix opens the menu of a resting finger by a clock of its own. The list would not learn which of its files that is
 * about: the browser tells with "contextmenu", for a finger as for a mouse. Radix asks this flag before it starts the
 * clock, while `preventDefault()` would also keep the browser from its part.
 */
function leaveLongPressToBrowser(event: PointerEvent): void {
  event.defaultPrevented = true;
}

interface MenuItemProps {
  icon?: ReactNode;
  shortcut?: string;
  title?: string;
  danger?: boolean;
  disabled?: boolean;
  onSelect: (event: Event) => void;
  children: ReactNode;
}

export function MenuItem({
  icon,
  shortcut,
  title,
  danger,
  disabled,
  onSelect,
  children,
}: MenuItemProps): ReactElement {
  const Menu = useMenu();
  return (
    <Menu.Item
      className={cn('menu-item', danger && 'menu-item-danger')}
      title={title}
      disabled={disabled}
      onSelect={(event) => {
        onSelect(event);
        // What lies behind the menu is not meant. An entry that leaves it open may be followed by its neighbour.
        if (!event.defaultPrevented) dropRestOfDoubleClick();
      }}
    >
      {icon}
      {children}
      {shortcut && <span className="menu-shortcut">{shortcut}</span>}
    </Menu.Item>
  );
}

export function MenuRadioGroup({
  value,
  onValueChange,
  children,
}: {
  value: string;
  onValueChange: (value: string) => void;
  children: ReactNode;
}): ReactElement {
  const Menu = useMenu();
  return (
    <Menu.RadioGroup value={value} onValueChange={onValueChange}>
      {children}
    </Menu.RadioGroup>
  );
}

export function MenuRadioItem({
  value,
  title,
  children,
}: {
  value: string;
  title?: string;
  children: ReactNode;
}): ReactElement {
  const Menu = useMenu();
  return (
    <Menu.RadioItem
      className="menu-item menu-item-choice"
      value={value}
      title={title}
      onSelect={dropRestOfDoubleClick}
    >
      <Menu.ItemIndicator className="menu-item-mark">
        <Check />
      </Menu.ItemIndicator>
      {children}
    </Menu.RadioItem>
  );
}

interface MenuCheckboxItemProps extends Pick<MenuItemProps, 'title' | 'disabled' | 'children'> {
  checked: boolean;
  onSelect: () => void;
}

/** Draws no mark of its own, and leaves the menu open. */
export function MenuCheckboxItem({ onSelect, ...rest }: MenuCheckboxItemProps): ReactElement {
  const Menu = useMenu();
  return (
    <Menu.CheckboxItem
      {...rest}
      className="menu-item"
      onSelect={(event) => {
        event.preventDefault();
        onSelect();
      }}
    />
  );
}

interface MenuSubProps {
  label: ReactNode;
  disabled?: boolean;
  children: ReactNode;
}

export function MenuSub({ label, disabled, children }: MenuSubProps): ReactElement {
  const Menu = useMenu();
  return (
    <Menu.Sub>
      <Menu.SubTrigger className="menu-item" disabled={disabled}>
        {label}
        <ChevronRight className="ms-auto" />
      </Menu.SubTrigger>
      <Menu.Portal>
        <Menu.SubContent
          sideOffset={4}
          collisionPadding={8}
          className="floating menu"
          onKeyDown={keepToItself}
          onEscapeKeyDown={keepToItself}
        >
          {children}
        </Menu.SubContent>
      </Menu.Portal>
    </Menu.Sub>
  );
}

export function MenuLabel({ children }: { children: ReactNode }): ReactElement {
  const Menu = useMenu();
  return <Menu.Label className="menu-label">{children}</Menu.Label>;
}

export function MenuSeparator(): ReactElement {
  const Menu = useMenu();
  return <Menu.Separator className="menu-separator" />;
}
