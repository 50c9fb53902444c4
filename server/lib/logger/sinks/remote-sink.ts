import type { ErrorReporter } from '../error-reporter';
import { isErrorObject } from '../log-json';
import type { LogEntry, LogSink } from '../types';

/** Hands error entries to the error reporter. */
export class RemoteSink implements LogSink {
  private readonly reporter: ErrorReporter;

  constructor(reporter: ErrorReporter) {
    this.reporter = reporter;
  }

  write({ level, domain, op, message, context, source }: LogEntry): void {
    if (level !== 'error') return;
    try {
      const error = isErrorObject(context.error) ? context.error : new Error(message);
      const named = op === undefined ? {} : { op };
      this.reporter.captureException(error, { domain, ...named, source, ...context });
    } catch {
      // A failing reporter must not fail the code that logs.
    }
  }
}
