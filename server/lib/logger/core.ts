import { domainFilterOf, filterAllows, passesLogGate } from '../../../common/log-domains';
import { maskEntry } from './mask';
import type { LogContext, LogDomain, LogEntry, Logger, LogLevel, LogSink, LogSource } from './types';

const UNMASKABLE = '<unmaskable>';

let debugLogs = false;
let domainFilter = domainFilterOf([]);

export function setDebugLogs(enabled: boolean): void {
  debugLogs = enabled;
}

export function isDebugLogsEnabled(): boolean {
  return debugLogs;
}

export function setDomainFilter(tokens: readonly string[]): void {
  domainFilter = domainFilterOf(tokens);
}

export function domainFilterAllows(domain: LogDomain): boolean {
  return filterAllows(domainFilter, domain);
}

export function passesGate(level: LogLevel, domain: LogDomain): boolean {
  return passesLogGate({ enabled: debugLogs, domains: domainFilter }, level, domain);
}

interface LoggerOptions {
  domain: LogDomain;
  source: LogSource;
  sinks: readonly LogSink[];
  context?: LogContext;
}

/** A logger of one domain. Its calls never throw; what the gate holds back costs only the test. */
export function createLogger(options: LoggerOptions): Logger {
  const { domain, source, sinks } = options;
  const bound = { ...options.context };
  const logAt = (level: LogLevel) => (message: string, context?: LogContext) => {
    if (!passesGate(level, domain)) return;
    const entry = maskedEntry({ level, domain, source, message }, bound, context);
    for (const sink of sinks) {
      try {
        sink.write(entry);
      } catch {
        // A broken sink must not keep the entry from the others.
      }
    }
  };
  return {
    debug: logAt('debug'),
    info: logAt('info'),
    warn: logAt('warn'),
    error: logAt('error'),
    child: (context) => createLogger({ domain, source, sinks, context: { ...bound, ...context } }),
  };
}

/** The tag of an entry: `domain` or `domain:op`. */
export function renderTag({ domain, op }: Pick<LogEntry, 'domain' | 'op'>): string {
  return op === undefined ? domain : `${domain}:${op}`;
}

type Facts = Pick<LogEntry, 'level' | 'domain' | 'source' | 'message'>;

/** Values that cannot be read are left out altogether, so that nothing unmasked ever reaches a sink. */
function maskedEntry(facts: Facts, bound: LogContext, context?: LogContext): LogEntry {
  let entry = entryOf(facts, {});
  try {
    entry = entryOf(facts, { ...bound, ...context });
    return maskEntry(entry);
  } catch {
    return { ...entry, message: UNMASKABLE, context: { context: UNMASKABLE } };
  }
}

/** `op` and `ts` travel in the context of a call, but belong to the entry itself. */
function entryOf({ level, domain, source, message }: Facts, merged: LogContext): LogEntry {
  const { op, ts, ...context } = merged;
  return {
    ts: typeof ts === 'string' ? ts : new Date().toISOString(),
    level,
    domain,
    ...(typeof op === 'string' ? { op } : {}),
    message,
    context,
    source,
  };
}
