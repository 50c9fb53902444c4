import { Popover as RadixPopover } from 'radix-ui';
import type { ReactElement, ReactNode } from 'react';
import { cn } from './cn';
import { keepToItself } from './keys';

interface PopoverProps {
  /** The element that opens it; takes a ref (any piece of this folder does). */
  trigger: ReactElement;
  /** Accessible name of the panel. */
  label: string;
  className?: string;
  children: ReactNode;
}

export function Popover({ trigger, label, className, children }: PopoverProps): ReactElement {
  return (
    <RadixPopover.Root>
      <RadixPopover.Trigger asChild>{trigger}</RadixPopover.Trigger>
      <RadixPopover.Portal>
        <RadixPopover.Content
          aria-label={label}
          align="end"
          sideOffset={4}
          collisionPadding={8}
          className={cn('floating max-h-(--radix-popper-available-height) overflow-y-auto p-3', className)}
          onKeyDown={keepToItself}
          onEscapeKeyDown={keepToItself}
        >
          {children}
        </RadixPopover.Content>
      </RadixPopover.Portal>
    </RadixPopover.Root>
  );
}
