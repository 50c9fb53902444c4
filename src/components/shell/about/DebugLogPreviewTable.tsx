import { memo, type ReactElement, useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { DebugLogPreviewEntry } from '../../../../common/desktop-bridge';
import { cn } from '../../ui/cn';
import { ScrollArea } from '../../ui/display';
import { highlightMaskedTokens } from './debug-log';

interface DebugLogPreviewTableProps {
  entries: readonly DebugLogPreviewEntry[];
  /** Stands in the box in place of the table. */
  notice: string | null;
  /** The entries belong to an earlier choice; newer ones are on their way. */
  dimmed: boolean;
}

export function DebugLogPreviewTable({ entries, notice, dimmed }: DebugLogPreviewTableProps): ReactElement {
  const { t } = useTranslation('common');
  const box = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: new entries are read from their top
  useLayoutEffect(() => {
    if (box.current) box.current.scrollTop = 0;
  }, [entries]);

  const frame = 'h-[340px] flex-none rounded-md border bg-input';
  if (notice) {
    return (
      <div className={cn(frame, 'flex items-center justify-center text-muted-foreground')}>{notice}</div>
    );
  }
  return (
    <ScrollArea
      ref={box}
      tabIndex={0}
      className={cn(frame, 'font-mono text-[11.5px]/4 select-text', dimmed && 'opacity-50')}
    >
      <table className="w-full border-collapse">
        <thead className="sticky top-0 bg-secondary text-left font-sans text-sm">
          <tr>
            <th className="px-2 py-1 font-medium">{t('debugLog.colTime')}</th>
            <th className="px-2 py-1 font-medium">{t('debugLog.colLevel')}</th>
            <th className="w-[calc(16ch+16px)] px-2 py-1 font-medium">{t('debugLog.colArea')}</th>
            <th className="w-full min-w-56 px-2 py-1 font-medium">{t('debugLog.colMessage')}</th>
          </tr>
        </thead>
        <tbody>
          {entries.map((entry, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: entries have no identity and never move
            <DebugLogPreviewRow key={index} entry={entry} index={index} />
          ))}
        </tbody>
      </table>
    </ScrollArea>
  );
}

const LEVEL_COLORS: Record<string, string> = {
  ERROR: 'text-destructive',
  WARN: 'text-warning',
  INFO: 'text-info',
};

const CELL = 'px-2 py-0.5 align-top';

const DebugLogPreviewRow = memo(function DebugLogPreviewRow({
  entry: { time, level, area, message, context },
  index,
}: {
  entry: DebugLogPreviewEntry;
  index: number;
}): ReactElement {
  return (
    <tr className={index % 2 === 1 ? 'bg-hover' : undefined}>
      <td className={cn(CELL, 'whitespace-nowrap text-muted-foreground')}>{time}</td>
      <td className={cn(CELL, 'font-bold', LEVEL_COLORS[level] ?? 'text-muted-foreground')}>{level}</td>
      <td className={CELL} title={area}>
        <div className="w-[16ch] truncate">{area}</div>
      </td>
      <td className={cn(CELL, 'wrap-anywhere')}>
        <Highlighted text={message} />
        {context && (
          <span className="text-muted-foreground">
            {' '}
            <Highlighted text={context} />
          </span>
        )}
      </td>
    </tr>
  );
});

function Highlighted({ text }: { text: string }): ReactElement[] {
  return highlightMaskedTokens(text).map(({ text, masked }, at) =>
    masked ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of one text never move
      <mark key={at} className="rounded-sm bg-success/20 px-0.5 text-success">
        {text}
      </mark>
    ) : (
      // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of one text never move
      <span key={at}>{text}</span>
    ),
  );
}
