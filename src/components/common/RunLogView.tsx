import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { ScrollArea } from '../ui/display';
import { Foldable } from './Foldable';

interface RunLogViewProps {
  lines: readonly string[];
  /** "Log", unless it needs to say whose. */
  title?: string;
}

/** The log of a run or a task, folded away. */
export function RunLogView({ lines, title }: RunLogViewProps): ReactElement | null {
  const { t } = useTranslation('submission');
  if (lines.length === 0) return null;
  return (
    <Foldable title={title ?? t('history.log')} count={lines.length}>
      <LogLines lines={lines} />
    </Foldable>
  );
}

export function LogLines({ lines }: Pick<RunLogViewProps, 'lines'>): ReactElement {
  return (
    <ScrollArea
      tabIndex={0}
      role="log"
      className="max-h-48 rounded-md bg-muted p-2 font-mono text-2xs wrap-anywhere select-text"
    >
      {lines.map((line, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines repeat, and have no state
        <div key={at} className={logLineTone(line)}>
          {line}
        </div>
      ))}
    </ScrollArea>
  );
}

function logLineTone(line: string): string {
  if (line.includes('✓')) return 'text-success';
  return /✗|error/.test(line) ? 'text-destructive' : 'text-muted-foreground';
}
