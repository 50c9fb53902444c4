import { useEffect } from 'react';
import {
  domainFilterOf,
  type LogDomain,
  type LogGate,
  type LogLevel,
  passesLogGate,
} from '../../../common/log-domains';
import { settingOrDefault, useSettings } from '../settings/settings';

export interface ClientLogEntry {
  ts: string;
  level: LogLevel;
  domain: LogDomain;
  op?: string;
  message: string;
  context: Record<string, unknown>;
  source: 'renderer';
}

type Context = Record<string, unknown>;
type Log = (message: string, context?: Context) => void;

interface ClientLogger extends Record<LogLevel, Log> {
  /** A logger that adds this context to everything it writes. */
  child: (context: Context) => ClientLogger;
}

const loggers = new Map<LogDomain, ClientLogger>();
let shipper: LogShipper | undefined;

/** The page's logger for one domain. Its entries end up in the same day files as the server's. */
export function getClientLogger(domain: LogDomain): ClientLogger {
  if (!shipper) {
    shipper = createLogShipper();
    shipper.start();
  }
  const logger = loggers.get(domain) ?? createClientLogger({ domain, enqueue: shipper.enqueue });
  loggers.set(domain, logger);
  return logger;
}

interface ClientLoggerOptions {
  domain: LogDomain;
  enqueue: (entry: ClientLogEntry) => void;
  context?: Context;
}

export function createClientLogger({ domain, enqueue, context: bound }: ClientLoggerOptions): ClientLogger {
  const logAt =
    (level: LogLevel): Log =>
    (message, callContext) => {
      try {
        if (!shouldShipLog(level, domain)) return;
        const { op, ...context } = { ...bound, ...callContext };
        const named = typeof op === 'string' ? { op } : {};
        const ts = new Date().toISOString();
        enqueue({ ts, level, domain, ...named, message, context, source: 'renderer' });
      } catch {
        // Logging never fails its caller.
      }
    };
  return {
    debug: logAt('debug'),
    info: logAt('info'),
    warn: logAt('warn'),
    error: logAt('error'),
    child: (context) => createClientLogger({ domain, enqueue, context: { ...bound, ...context } }),
  };
}

let gate: LogGate = { enabled: false, domains: domainFilterOf([]) };

export function configureClientLogging({ enabled, domains }: { enabled: boolean; domains: string[] }): void {
  gate = { enabled, domains: domainFilterOf(domains) };
}

export const shouldShipLog = (level: LogLevel, domain: LogDomain) => passesLogGate(gate, level, domain);

/** Keeps the gate in step with the debug-log settings, without a reload. */
export function useDebugLogSettingsBridge(): void {
  const { settings } = useSettings();
  const debugLogs = settingOrDefault(settings, 'debugLogs');
  const debugLogTags = settingOrDefault(settings, 'debugLogTags');
  useEffect(() => {
    configureClientLogging({
      enabled: debugLogs === '1',
      domains: debugLogTags.split(',').filter(Boolean),
    });
  }, [debugLogs, debugLogTags]);
}

export interface LogShipper {
  enqueue: (entry: ClientLogEntry) => void;
  flush: () => void;
  start: () => void;
  stop: () => void;
}

const ENDPOINT = '/api/client-log';
const MAX_QUEUE = 200;
const BATCH_SIZE = 50;

/** Sends entries in batches: every few seconds, when enough wait, at once with an error. */
export function createLogShipper(): LogShipper {
  let queue: ClientLogEntry[] = [];
  let timer: ReturnType<typeof setInterval> | undefined;

  /** Empties the queue. Nothing comes back when there is nothing to send or it cannot be written. */
  const takeBatch = (): string | undefined => {
    if (queue.length === 0) return undefined;
    const entries = queue;
    queue = [];
    try {
      return stringifyOnce({ entries });
    } catch {
      return undefined;
    }
  };

  const post = (body: string, keepalive = false) => {
    const headers = { 'Content-Type': 'application/json' };
    fetch(ENDPOINT, { method: 'POST', headers, body, credentials: 'same-origin', keepalive }).catch(() => {});
  };

  const flush = () => {
    const body = takeBatch();
    if (body) post(body);
  };

  /** A page that goes away takes its open requests with it; a beacon outlives it. */
  const flushOnLeaving = () => {
    const body = takeBatch();
    if (body && !sendBeacon(body)) post(body, true);
  };

  const onVisibilityChange = () => {
    if (document.visibilityState === 'hidden') flushOnLeaving();
  };

  return {
    enqueue(entry) {
      queue.push(entry);
      if (queue.length > MAX_QUEUE) queue = queue.slice(-MAX_QUEUE);
      if (queue.length >= BATCH_SIZE || entry.level === 'error') flush();
    },
    flush,
    start() {
      if (timer !== undefined) return;
      timer = setInterval(flush, 5000);
      window.addEventListener('pagehide', flushOnLeaving);
      document.addEventListener('visibilitychange', onVisibilityChange);
    },
    stop() {
      clearInterval(timer);
      timer = undefined;
      window.removeEventListener('pagehide', flushOnLeaving);
      document.removeEventListener('visibilitychange', onVisibilityChange);
    },
  };
}

/** JSON in which an object that was written before, in a circle or not, reads "[Circular]". */
export function stringifyOnce(value: unknown): string | undefined {
  const written = new WeakSet<object>();
  return JSON.stringify(value, (_key, part: unknown) => {
    if (typeof part !== 'object' || part === null) return part;
    if (written.has(part)) return '[Circular]';
    written.add(part);
    return part;
  });
}

function sendBeacon(body: string): boolean {
  try {
    return navigator.sendBeacon(ENDPOINT, new Blob([body], { type: 'application/json' }));
  } catch {
    return false;
  }
}
