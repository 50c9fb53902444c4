import { appendFileSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { dayFileName, localDate, resolveLogDir } from '../log-files';
import { logJson } from '../log-json';
import type { LogEntry, LogSink } from '../types';

const MAX_LOG_SIZE = 10 * 1024 * 1024;
const DEFAULT_RETENTION_DAYS = 14;

/** Day files, and the logs that earlier versions wrote. Nothing else in the folder is ever deleted. */
const EXPIRING_FILE_RE =
  /^(\d{4}-\d{2}-\d{2})(?:\.jsonl|-(?:debug|error|badge|adobe|shutterstock|getty)\.log)(?:\.1)?$/;

interface FileSinkOptions {
  logDir?: string;
  maxFileSize?: number;
}

/** The durable log: one JSON line an entry, one file a local day. */
export class FileSink implements LogSink {
  private readonly givenLogDir: string | undefined;
  private logDir = '';
  private readonly maxFileSize: number;
  private currentDate = '';
  private currentSize = 0;

  constructor(options: FileSinkOptions = {}) {
    this.givenLogDir = options.logDir;
    this.maxFileSize = options.maxFileSize ?? MAX_LOG_SIZE;
  }

  write(entry: LogEntry): void {
    try {
      const today = localDate(new Date());
      if (today !== this.currentDate) this.openDay(today);
      if (this.currentSize >= this.maxFileSize) this.rotate();
      const line = `${logJson(entry)}\n`;
      appendFileSync(this.dayFilePath(), line);
      this.currentSize += Buffer.byteLength(line);
    } catch {
      // The entry is lost. Opening the day again brings back a log folder that somebody deleted meanwhile.
      this.currentDate = '';
    }
  }

  private dayFilePath(): string {
    return join(this.logDir, dayFileName(this.currentDate));
  }

  private openDay(date: string): void {
    this.currentDate = date;
    this.logDir = this.givenLogDir ?? resolveLogDir();
    mkdirSync(this.logDir, { recursive: true });
    this.currentSize = sizeOf(this.dayFilePath());
    this.applyRetention();
  }

  /**
   * Another sink writes to the same file and may have rotated it already. Renaming its young file over the
   * full backup would lose most of the day, so the real size decides.
   */
  private rotate(): void {
    const file = this.dayFilePath();
    this.currentSize = sizeOf(file);
    if (this.currentSize < this.maxFileSize) return;
    rmSync(`${file}.1`, { force: true });
    renameSync(file, `${file}.1`);
    this.currentSize = 0;
  }

  private applyRetention(): void {
    const cutoff = localDate(new Date(), DEFAULT_RETENTION_DAYS);
    for (const name of namesIn(this.logDir)) {
      const date = EXPIRING_FILE_RE.exec(name)?.[1];
      if (date === undefined || date >= cutoff) continue;
      try {
        rmSync(join(this.logDir, name));
      } catch {
        // Perhaps open in another program; the next day tries again.
      }
    }
  }
}

function sizeOf(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.size ?? 0;
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
