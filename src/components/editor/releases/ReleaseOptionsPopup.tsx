import type { ReactElement } from 'react';
import { Checkbox } from '../../ui/choices';
import { cn } from '../../ui/cn';

export interface ReleaseOption {
  value: string;
  label: string;
  secondary?: string;
  muted?: boolean;
  note?: string;
  disabled?: boolean;
  tooltip?: string;
  /** Shown only while it is chosen, so that it can be unticked. */
  hidden?: boolean;
}

interface ReleaseOptionsPopupProps {
  options: readonly ReleaseOption[];
  isChosen: (value: string) => boolean;
  onToggle: (value: string, wanted: boolean) => void;
  errorMessage?: string;
  /** Why the last tick was not taken; the line under the row that says so lies behind the popup. */
  objection?: string;
  emptyMessage?: string;
  listFooter?: string;
  disabled?: boolean;
}

const bringIntoView = (popup: HTMLElement | null) => void popup?.scrollIntoView?.({ block: 'nearest' });

export function ReleaseOptionsPopup(props: ReleaseOptionsPopupProps): ReactElement | null {
  const { isChosen, onToggle, emptyMessage, listFooter, disabled } = props;
  const problem = props.objection ?? props.errorMessage;
  const visible = props.options.filter(({ hidden, value }) => !hidden || isChosen(value));
  if (visible.length === 0 && !problem && !emptyMessage) return null;
  return (
    <div
      ref={bringIntoView}
      className="floating absolute inset-x-0 top-full z-10 mt-1 max-h-56 scroll-mb-2 overflow-y-auto p-1"
    >
      {problem && <p className="px-2 py-1 text-sm text-destructive">{problem}</p>}
      {visible.length === 0 && emptyMessage && (
        <p className="px-2 py-1 text-sm text-muted-foreground">{emptyMessage}</p>
      )}
      {visible.map((option) => (
        <div key={`${option.value} ${option.secondary}`} title={option.tooltip}>
          <Checkbox
            className="flex h-auto w-full gap-2 rounded-sm px-2 py-1 hover:bg-hover"
            checked={isChosen(option.value)}
            disabled={disabled || option.disabled}
            onCheckedChange={(wanted) => onToggle(option.value, wanted)}
          >
            <span className={cn('block wrap-anywhere', option.muted && 'opacity-60')}>{option.label}</span>
            <span className="block text-xs wrap-anywhere text-muted-foreground">{option.secondary}</span>
            {option.note && <span className="block text-xs text-warning">{option.note}</span>}
          </Checkbox>
        </div>
      ))}
      {listFooter && <p className="mt-1 border-t px-2 pt-1 text-xs text-muted-foreground">{listFooter}</p>}
    </div>
  );
}
