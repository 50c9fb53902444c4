import { isRecord, parseRecord } from '../../../../common/json';

/** A line of the day file: an entry of the logger, or whatever else got in there. */
type LogRow = LogEntry | { raw: string };

export interface LogEntry {
  ts: string;
  level: string;
  domain: string;
  message: string;
  op?: string;
  source?: string;
  context?: Record<string, unknown>;
}

export function splitLogLines(text: string): LogRow[] {
  return text
    .split(/\r?\n/)
    .filter((line) => line.trim() !== '')
    .map(parseLogLine);
}

function parseLogLine(line: string): LogRow {
  const entry = parseRecord(line);
  const { ts, level, domain, message, op, source, context } = entry ?? {};
  if (!isText(ts) || !isText(level) || !isText(domain) || !isText(message)) return { raw: line };
  return {
    ts,
    level,
    domain,
    message,
    ...(isText(op) && { op }),
    ...(isText(source) && { source }),
    ...(isRecord(context) && { context }),
  };
}

/** Names a row across refreshes, so that it stays expanded. */
export function logRowKey(row: LogRow): string {
  return 'raw' in row ? `raw:${row.raw}` : `entry:${row.ts}|${row.domain}|${row.op ?? ''}|${row.message}`;
}

/** The local time of day; a text that is no time stays as it is. */
export function formatLogTime(ts: string): string {
  const time = new Date(ts);
  return Number.isNaN(time.getTime()) ? ts : time.toLocaleTimeString('en-GB');
}

const isText = (value: unknown): value is string => typeof value === 'string';
