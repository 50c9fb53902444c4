import { clockTime } from '../../../../common/local-time';
import { renderTag } from '../core';
import { logJson } from '../log-json';
import type { LogEntry, LogSink } from '../types';

/** Prints entries for whoever runs the program from a terminal; silent in an installed copy. */
export class ConsoleSink implements LogSink {
  private readonly dev: boolean;

  constructor({ dev = process.env.NODE_ENV !== 'production' }: { dev?: boolean } = {}) {
    this.dev = dev;
  }

  write(entry: LogEntry): void {
    if (!this.dev) return;
    try {
      // The console, unlike the bare streams, survives a reader that has closed the pipe.
      if (entry.level === 'error') console.error(consoleLine(entry));
      else console.log(consoleLine(entry));
    } catch {
      // Nobody is left to tell.
    }
  }
}

function consoleLine(entry: LogEntry): string {
  const { ts, level, message, context } = entry;
  const values = Object.keys(context).length > 0 ? ` ${logJson(context)}` : '';
  return `[${clockTime(new Date(ts))}][${level}][${renderTag(entry)}] ${message}${values}`;
}
