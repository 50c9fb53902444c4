import type { ReactElement } from 'react';
import { cn } from '../ui/cn';
import { Tooltip } from '../ui/tooltip';

interface SideTabStripProps<Id extends string = string> {
  tabs: readonly { id: Id; label: string }[];
  activeTab: Id;
  onTabChange: (id: Id) => void;
  /** The side of the window on which the strip stands. */
  side: 'left' | 'right';
  /** Height in px of the panel header beside it, below which the first tab begins. */
  headerOffset?: number;
}

/** The narrow strip of upright labels at the outer edge of a side panel. */
export function SideTabStrip<Id extends string = string>({
  tabs,
  activeTab,
  onTabChange,
  side,
  headerOffset,
}: SideTabStripProps<Id>): ReactElement {
  const left = side === 'left';
  return (
    <div className="flex w-7 flex-none flex-col bg-muted/50">
      {headerOffset !== undefined && (
        <div className="flex-none border-b" style={{ height: headerOffset }} aria-hidden />
      )}
      <div className={cn('flex min-h-0 flex-1 flex-col gap-1 pt-1', left ? 'border-r' : 'border-l')}>
        {tabs.map(({ id, label }) => (
          <Tooltip key={id} content={label} side={left ? 'right' : 'left'} delay={300}>
            <button
              type="button"
              aria-pressed={id === activeTab}
              onClick={() => onTabChange(id)}
              className={cn(
                'border pt-3 pb-3 text-2xs tracking-[0.5px] [writing-mode:vertical-rl]',
                // Chinese characters stand one below the other, and are too dense for the smallest size.
                '[&:lang(zh)]:text-xs [&:lang(zh)]:tracking-[2px]',
                'flex items-center justify-center focus-visible:-outline-offset-2',
                left ? '-mr-px rounded-l-md border-r-0' : '-ml-px rounded-r-md border-l-0',
                id === activeTab
                  ? 'bg-card font-medium'
                  : 'border-transparent text-muted-foreground hover:bg-hover hover:text-foreground',
              )}
            >
              {label}
            </button>
          </Tooltip>
        ))}
      </div>
    </div>
  );
}
