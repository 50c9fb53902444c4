import { Tooltip as RadixTooltip } from 'radix-ui';
import type { FocusEvent, ReactElement, ReactNode } from 'react';

interface TooltipProps {
  /** Nothing, or an empty text, shows no tooltip. */
  content: ReactNode;
  side?: 'top' | 'right' | 'bottom' | 'left';
  /** Milliseconds of hovering before it shows. */
  delay?: number;
  /** One element that takes a ref and the usual event handlers. */
  children: ReactElement;
}

/**
 * Focus that comes from nowhere is given back: by a dialog or menu that has closed, or by the system to its window.
 * The tooltip would come up uncalled, and stay until the focus moves on.
 */
function stayHiddenOnReturn(event: FocusEvent): void {
  const isFromNowhere = !event.relatedTarget || event.relatedTarget === document.body;
  if (isFromNowhere) event.preventDefault();
}

/** For long lists give the cells a plain `title` instead: each tooltip costs a component. */
export function Tooltip({ content, side = 'bottom', delay = 300, children }: TooltipProps): ReactElement {
  return (
    <RadixTooltip.Provider delayDuration={delay} disableHoverableContent>
      <RadixTooltip.Root>
        <RadixTooltip.Trigger asChild onFocus={stayHiddenOnReturn}>
          {children}
        </RadixTooltip.Trigger>
        {content ? (
          <RadixTooltip.Portal>
            <RadixTooltip.Content
              side={side}
              sideOffset={5}
              collisionPadding={6}
              className="floating tooltip pointer-events-none"
            >
              {content}
            </RadixTooltip.Content>
          </RadixTooltip.Portal>
        ) : null}
      </RadixTooltip.Root>
    </RadixTooltip.Provider>
  );
}
