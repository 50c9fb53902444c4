/*
 * Turns the text of a log into a scrollable list of rows. The text is split into rows whenever it
 * changes, and a layout effect then moves the area to its end unless the user has scrolled up.
 * Lines that parse as entries become LogEntryRow; the rest are shown as raw text. Which entries
 * are open is kept here as a set of row keys, so it outlasts the replacement of the text.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { memo, type ReactElement, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../../ui/cn';
import { Badge, ScrollArea, type Tone } from '../../ui/display';
import { formatLogTime, type LogEntry, logRowKey, splitLogLines } from './log-lines';

/**
 * A distance of 40 pixels from the end still counts as being there, 41 does not, so a small nudge
 * does not stop the following.
 */
const LOG_FOLLOW_THRESHOLD_PX = 40;

interface LogRowsProps {
  text: string;
  placeholder: string;
  className?: string;
}

/** Follows the newest lines as long as the user has not scrolled away from them. */
export const LogRows = memo(function LogRows({ text, placeholder, className }: LogRowsProps): ReactElement {
  const rows = useMemo(() => splitLogLines(text), [text]);
  // Holds keys from logRowKey, not positions: a position would open a different entry once lines
  // are added or removed in front of it.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  const area = useRef<HTMLDivElement>(null);
  // A ref, because scrolling must not cause a render. It starts true, so the first layout already
  // jumps to the newest line.
  const isFollowing = useRef(true);

  // biome-ignore lint/correctness/useExhaustiveDependencies: new lines are what it follows
  useLayoutEffect(() => {
    // Runs before the browser paints, so new rows do not first appear at the old scroll position.
    if (area.current && isFollowing.current) area.current.scrollTop = area.current.scrollHeight;
  }, [rows]);

  // Builds a new set each time, because React skips the update when it gets the same object back.
  const toggle = (key: string) =>
    setExpanded((keys) =>
      keys.has(key) ? new Set([...keys].filter((k) => k !== key)) : new Set(keys).add(key),
    );

  return (
    <ScrollArea
      ref={area}
      tabIndex={0}
      className={cn('resize-y rounded-lg border bg-background p-2 font-mono text-xs select-text', className)}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        isFollowing.current = scrollHeight - scrollTop - clientHeight <= LOG_FOLLOW_THRESHOLD_PX;
      }}
    >
      {rows.length === 0 && <em className="text-muted-foreground">{placeholder}</em>}
      {rows.map((row, at) => {
        // Entries with the same time, domain, op and message share this key and so open and close
        // together.
        const key = logRowKey(row);
        return 'raw' in row ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same line may stand there twice
          <div key={at} className="wrap-anywhere whitespace-pre-wrap text-muted-foreground">
            {row.raw}
          </div>
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: as above
          <LogEntryRow key={at} entry={row} isExpanded={expanded.has(key)} onToggle={() => toggle(key)} />
        );
      })}
    </ScrollArea>
  );
});

/**
 * A level that is not listed gives undefined, and its badge is then drawn without a tone of its
 * own.
 */
const LEVEL_TONES: Readonly<Record<string, Tone>> = { error: 'danger', warn: 'warning', info: 'info' };

interface LogEntryRowProps {
  entry: LogEntry;
  isExpanded: boolean;
  onToggle: () => void;
}

function LogEntryRow({ entry, isExpanded, onToggle }: LogEntryRowProps): ReactElement {
  const { t } = useTranslation('settings');
  // The empty default lets an entry without context pass the key count below; it gets a spacer as
  // wide as the chevron, which keeps the columns aligned.
  const { ts, level, domain, op, source, message, context = {} } = entry;
  const Chevron = isExpanded ? ChevronDown : ChevronRight;
  return (
    <div className="py-px">
      <div className="flex items-baseline gap-x-1.5 max-sm:flex-wrap">
        {Object.keys(context).length > 0 ? (
          <button
            type="button"
            className="flex-none self-center rounded-sm hover:bg-hover"
            aria-label={t(isExpanded ? 'developer.log.collapse' : 'developer.log.expand')}
            aria-expanded={isExpanded}
            onClick={onToggle}
          >
            <Chevron className="size-3" />
          </button>
        ) : (
          <span className="w-3 flex-none" />
        )}
        <span className="flex-none text-muted-foreground">{formatLogTime(ts)}</span>
        <Badge tone={LEVEL_TONES[level]}>{level.toUpperCase()}</Badge>
        <span className="flex-none text-link">{op ? `${domain}:${op}` : domain}</span>
        {source && <span className="flex-none text-muted-foreground">{source}</span>}
        <span className="min-w-0 wrap-anywhere">{message}</span>
      </div>
      {isExpanded && (
        <pre className="ms-4.5 wrap-anywhere whitespace-pre-wrap text-muted-foreground">
          {JSON.stringify(context, null, 2)}
        </pre>
      )}
    </div>
  );
}
