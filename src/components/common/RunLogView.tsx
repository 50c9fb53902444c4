import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Badge, ScrollArea } from '../ui/display';

export interface RunLogViewProps {
  lines: readonly string[];
  defaultOpen?: boolean;
  /** For a host that keeps the state. */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
}

/** The log of a run, folded away. */
export function RunLogView({
  lines,
  defaultOpen = false,
  open,
  onOpenChange,
}: RunLogViewProps): ReactElement | null {
  const { t } = useTranslation('submission');
  const [ownOpen, setOwnOpen] = useState(defaultOpen);
  if (lines.length === 0) return null;
  const isOpen = open ?? ownOpen;
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <div className="flex flex-col gap-1">
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex items-center gap-1 self-start text-xs text-muted-foreground hover:text-foreground"
        onClick={(event) => {
          event.stopPropagation();
          setOwnOpen(!isOpen);
          onOpenChange?.(!isOpen);
        }}
      >
        <Chevron className="size-3" aria-hidden />
        {t('history.log')}
        <Badge>{lines.length}</Badge>
      </button>
      {isOpen && (
        <ScrollArea
          tabIndex={0}
          role="log"
          className="max-h-48 rounded-sm border bg-background p-1.5 font-mono text-xs wrap-anywhere select-text"
        >
          {lines.map((line, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines repeat, and never change places
            <div key={at} className={logLineTone(line)}>
              {line}
            </div>
          ))}
        </ScrollArea>
      )}
    </div>
  );
}

export function logLineTone(line: string): string {
  if (line.includes('✓')) return 'text-success';
  return line.includes('✗') || line.includes('error') ? 'text-destructive' : 'text-muted-foreground';
}
