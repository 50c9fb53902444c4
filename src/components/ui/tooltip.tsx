import { Tooltip as RadixTooltip } from 'radix-ui';
import type { ReactElement, ReactNode } from 'react';

interface TooltipProps {
  /** Nothing, or an empty text, shows no tooltip. */
  content: ReactNode;
  side?: 'top' | 'right' | 'bottom' | 'left';
  /** Milliseconds of hovering before it shows. */
  delay?: number;
  /** One element that takes a ref and the usual event handlers. */
  children: ReactElement;
}

/** For long lists give the cells a plain `title` instead: each tooltip costs a component. */
export function Tooltip({ content, side = 'bottom', delay = 300, children }: TooltipProps): ReactElement {
  return (
    <RadixTooltip.Provider delayDuration={delay} disableHoverableContent>
      <RadixTooltip.Root>
        <RadixTooltip.Trigger asChild>{children}</RadixTooltip.Trigger>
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
