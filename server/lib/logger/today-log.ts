import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseRecord } from '../../../common/json';
import { dayFileName, localDate, resolveLogDir } from './log-files';

/** The lines of today's day file, oldest first. Throws when there is a file that cannot be read. */
export function readDayLines(): string[] {
  try {
    const text = readFileSync(todayFile(), 'utf8');
    return text.split('\n').filter((line) => line !== '');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

/** Keeps only some lines. The old file stays until the new one is complete, so a full disk loses nothing. */
export function rewriteDayFile(keep: (line: string) => boolean): void {
  const kept = readDayLines().filter(keep);
  const file = todayFile();
  const draft = `${file}.tmp`;
  mkdirSync(resolveLogDir(), { recursive: true });
  try {
    writeFileSync(draft, kept.map((line) => `${line}\n`).join(''));
    renameSync(draft, file);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

export function isErrorLine(line: string): boolean {
  // Most lines are no errors, and a day file may hold a hundred thousand of them.
  if (!line.includes('"error"')) return false;
  return parseRecord(line)?.level === 'error';
}

function todayFile(): string {
  return join(resolveLogDir(), dayFileName(localDate(new Date())));
}
