import { clockTime } from '../../../common/local-time';
import { createLogger, domainFilterAllows, isDebugLogsEnabled, passesGate, setDomainFilter } from './core';
import { isErrorObject, logJson } from './log-json';
import { maskJson, maskText } from './mask';
import { FileSink } from './sinks/file-sink';
import { targetOfTag } from './tag-map';
import { isErrorLine, readDayLines, rewriteDayFile } from './today-log';
import type { LogDomain, Logger } from './types';

export { isDebugLogsEnabled, setDebugLogs } from './core';

const DEFAULT_MAX_LINES = 500;

let verbose = false;
let echoes = true;

/** Writes an info line under a free-form tag, when the user's debug switches let it pass. */
export function debugLog(tag: string, message: string, ...extra: unknown[]): void {
  const { domain, op } = targetOfTag(tag);
  if (!passesGate('info', domain)) return;
  const text = joinMessage(message, extra);
  loggerFor(domain).info(text, { op });
  // Agency lines pass the gate always, but fill the console only when asked for.
  if (echoes && isDebugLogsEnabled() && domainFilterAllows(domain)) {
    console.log(`[${clockTime(new Date())}][${tag}] ${maskText(text)}`);
  }
}

/**
 * Writes an error line under a free-form tag, whatever the debug switches say. In Windows' console a click into the
 * text holds up whoever prints the next line, and the whole server with it: there the log alone has it.
 */
export function debugError(tag: string, message: string, ...extra: unknown[]): void {
  const { domain, op } = targetOfTag(tag);
  const text = joinMessage(message, extra);
  if (process.platform !== 'win32') {
    console.error(`[${clockTime(new Date())}][${tag}] ERROR: ${maskText(text)}`);
  }
  loggerFor(domain).error(text, { op });
}

/** Off where the console is the user's terminal, not a developer's. Errors appear there all the same, but on Windows. */
export function setConsoleEcho(enabled: boolean): void {
  echoes = enabled;
}

/** The domains to log. A name that is no domain lets all of them pass. */
export function setDebugTags(tags: readonly string[]): void {
  setDomainFilter(tags.filter((tag) => tag !== ''));
}

/** Callers with chatty lines ask `isDebugVerbose` before they write them. */
export function setDebugVerbose(enabled: boolean): void {
  verbose = enabled;
}

export function isDebugVerbose(): boolean {
  return verbose;
}

/** The newest lines of today's log, oldest first. */
export function readDebugLog(maxLines = DEFAULT_MAX_LINES): string {
  return newestLines(() => true, maxLines);
}

export function readErrorLog(maxLines = DEFAULT_MAX_LINES): string {
  return newestLines(isErrorLine, maxLines);
}

/** Keeps the error lines, which have a view of their own. */
export function clearDebugLog(): void {
  clearLines((line) => !isErrorLine(line));
}

/** Keeps everything that is no error. */
export function clearErrorLog(): void {
  clearLines(isErrorLine);
}

function newestLines(wanted: (line: string) => boolean, maxLines: number): string {
  try {
    const lines = readDayLines().filter(wanted);
    return lines.slice(Math.max(0, lines.length - maxLines)).join('\n');
  } catch {
    return '';
  }
}

function clearLines(unwanted: (line: string) => boolean): void {
  try {
    rewriteDayFile((line) => !unwanted(line));
  } catch {
    // The old file is still whole.
  }
  // A new sink learns the new size of the file.
  fileSink = undefined;
  loggers.clear();
}

/** The day file only: the console has its own short lines, and the error reporter gets its errors elsewhere. */
let fileSink: FileSink | undefined;
const loggers = new Map<LogDomain, Logger>();

function loggerFor(domain: LogDomain): Logger {
  const known = loggers.get(domain);
  if (known) return known;
  fileSink ??= new FileSink();
  const logger = createLogger({ domain, source: 'server', sinks: [fileSink] });
  loggers.set(domain, logger);
  return logger;
}

function joinMessage(message: string, extra: unknown[]): string {
  return [message, ...extra.map(textOf)].join(' ');
}

/** Once in the message, a value can only be masked as text, so its secret members are hidden before. */
function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  try {
    if (isErrorObject(value)) return value.stack || `${value.name}: ${value.message}`;
    return typeof value === 'object' && value !== null ? logJson(maskJson(value)) : String(value);
  } catch {
    return '<unreadable>';
  }
}
