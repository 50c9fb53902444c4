import { Check, ChevronDown } from 'lucide-react';
import { Select as RadixSelect } from 'radix-ui';
import { type ReactElement, type ReactNode, useMemo, useState } from 'react';
import { cn } from './cn';
import { dropRestOfDoubleClick } from './dialog';
import { keepToItself } from './keys';
import { PageAtRest } from './page-at-rest';

interface SelectOption<Value extends string = string> {
  value: Value;
  label: ReactNode;
  disabled?: boolean;
}

interface SelectGroup<Value extends string = string> {
  group: string;
  /** Of its heading. */
  className?: string;
  options: readonly SelectOption<Value>[];
}

interface SelectProps<Value extends string = string> {
  /** Undefined while nothing is chosen; the empty text is a value like any other. */
  value: Value | undefined;
  onValueChange: (value: Value) => void;
  options: readonly (SelectOption<Value> | SelectGroup<Value>)[];
  /** Accessible name; leave out inside a `Field`. */
  label?: string;
  placeholder?: string;
  size?: 'sm' | 'md';
  disabled?: boolean;
  className?: string;
}

export function Select<Value extends string = string>({
  value,
  onValueChange,
  options,
  label,
  placeholder,
  size = 'md',
  disabled,
  className,
}: SelectProps<Value>): ReactElement {
  const [isOpen, setOpen] = useState(false);
  // Letters choose in the closed list, too, but only where the focus is. Until then nobody needs its rows.
  const [isInUse, setInUse] = useState(false);
  const rows = useMemo(
    () =>
      options.map((entry) =>
        'group' in entry ? (
          <RadixSelect.Group key={entry.group}>
            <RadixSelect.Label className={cn('menu-label', entry.className)}>{entry.group}</RadixSelect.Label>
            {entry.options.map(optionRow)}
          </RadixSelect.Group>
        ) : (
          optionRow(entry)
        ),
      ),
    [options],
  );
  const chosen = options
    .flatMap((entry) => ('group' in entry ? entry.options : entry))
    .find((option) => option.value === value);
  return (
    <RadixSelect.Root
      value={value === undefined ? '' : encode(value)}
      onValueChange={(next) => next && onValueChange(decode(next) as Value)}
      onOpenChange={setOpen}
      disabled={disabled}
    >
      <RadixSelect.Trigger
        aria-label={label}
        className={cn('field select-trigger', size === 'sm' && 'field-sm', className)}
        onFocus={() => setInUse(true)}
      >
        <RadixSelect.Value placeholder={placeholder}>{chosen?.label}</RadixSelect.Value>
        <ChevronDown aria-hidden />
      </RadixSelect.Trigger>
      {(isOpen || isInUse) && (
        <RadixSelect.Portal>
          <RadixSelect.Content
            position="popper"
            sideOffset={4}
            collisionPadding={8}
            className="floating menu min-w-(--radix-select-trigger-width)"
            onKeyDown={keepToItself}
            onEscapeKeyDown={keepToItself}
          >
            {isOpen && <PageAtRest />}
            {/* Without a scroll bar a long list seems to end at its edge. */}
            <RadixSelect.Viewport style={{ scrollbarWidth: 'thin' }}>{rows}</RadixSelect.Viewport>
          </RadixSelect.Content>
        </RadixSelect.Portal>
      )}
    </RadixSelect.Root>
  );
}

function optionRow(option: SelectOption): ReactElement {
  return (
    <RadixSelect.Item
      key={option.value}
      value={encode(option.value)}
      disabled={option.disabled}
      className="menu-item menu-item-choice"
      // The list goes, also with the choice it had, and may lie over the folders. A mouse chooses before its click.
      onPointerUp={({ pointerType }) => pointerType === 'mouse' && dropRestOfDoubleClick()}
      onClick={dropRestOfDoubleClick}
    >
      <RadixSelect.ItemIndicator className="menu-item-mark">
        <Check />
      </RadixSelect.ItemIndicator>
      <RadixSelect.ItemText>{option.label}</RadixSelect.ItemText>
    </RadixSelect.Item>
  );
}

// The select underneath keeps the empty text for "nothing chosen", but "" often is the choice "All".
const encode = (value: string): string => `=${value}`;
const decode = (value: string): string => value.slice(1);
