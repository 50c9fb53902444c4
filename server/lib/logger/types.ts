import type { LogDomain, LogLevel } from '../../../common/log-domains';

export type { LogDomain, LogLevel };

/** Who wrote an entry: the server, the desktop shell, or the page (whose entries arrive over HTTP). */
export type LogSource = 'server' | 'shell' | 'renderer';

export type LogContext = Record<string, unknown>;

/** One line of a day file. The members are written in this order. */
export interface LogEntry {
  /** ISO-8601, UTC. */
  ts: string;
  level: LogLevel;
  domain: LogDomain;
  op?: string;
  message: string;
  context: LogContext;
  source: LogSource;
}

export interface Logger {
  debug(message: string, context?: LogContext): void;
  info(message: string, context?: LogContext): void;
  warn(message: string, context?: LogContext): void;
  error(message: string, context?: LogContext): void;
  /** A logger that adds these values to every entry. */
  child(context: LogContext): Logger;
}

/** Where entries go. `write` never throws. */
export interface LogSink {
  write(entry: LogEntry): void;
}
