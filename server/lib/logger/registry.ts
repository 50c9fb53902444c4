import { createLogger } from './core';
import { type ErrorReporter, NoopReporter } from './error-reporter';
import { ConsoleSink } from './sinks/console-sink';
import { FileSink } from './sinks/file-sink';
import { RemoteSink } from './sinks/remote-sink';
import type { LogDomain, Logger, LogSink, LogSource } from './types';

let processSinks: readonly LogSink[] | undefined;
const loggers = new Map<string, Logger>();

/** Builds the sinks that every logger of this process writes to. `dev` prints entries to the console too. */
export function initProcessLogger(reporter: ErrorReporter, dev?: boolean): readonly LogSink[] {
  processSinks = [new ConsoleSink({ dev }), new FileSink(), new RemoteSink(reporter)];
  loggers.clear();
  return processSinks;
}

/** The logger of a domain. Works before `initProcessLogger` too, for modules that log while they load. */
export function getLogger(domain: LogDomain, source: LogSource = 'server'): Logger {
  const key = `${domain}|${source}`;
  const known = loggers.get(key);
  if (known) return known;
  const sinks = processSinks ?? initProcessLogger(new NoopReporter());
  const logger = createLogger({ domain, source, sinks });
  loggers.set(key, logger);
  return logger;
}
