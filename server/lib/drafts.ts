import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';

/**
 * A file gets its name when it is whole, so that nobody ever finds half of it. Until then it is a draft beside its
 * place. The dot hides it from the folder watcher.
 */
export function draftIn(folder: string, extension = '.part'): string {
  return join(folder, `.${randomUUID()}${extension}`);
}

export function isDraft(path: string): boolean {
  return /^\.[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\../.test(basename(path));
}

/** Those in work. */
const open = new Set<string>();

/** Does the work that makes a draft and gives it its name. Nothing of it stays behind a failure, or when Corvalo closes. */
export async function withDraft<Result>(draft: string, work: () => Promise<Result>): Promise<Result> {
  open.add(draft);
  try {
    return await work();
  } catch (error) {
    for (const path of remainsOf(draft)) await rm(path, { force: true }).catch(() => {});
    throw error;
  } finally {
    open.delete(draft);
  }
}

/** For the end of the program, which may not wait for what takes long. Never fails. */
export function removeOpenDrafts(others: readonly string[] = []): void {
  for (const path of [...open, ...others].flatMap(remainsOf)) {
    try {
      rmSync(path, { force: true });
    } catch {
      // Windows keeps a file that is still being written. It is removed as one that was left.
    }
  }
}

/** ExifTool, when it is ended, leaves a copy of its own. */
function remainsOf(draft: string): string[] {
  return [draft, `${draft}_exiftool_tmp`];
}

/** Somebody may still be writing a younger one, perhaps on another computer that shares the drive. */
const LEFT_AFTER_MS = 60 * 60 * 1000;

/** Deletes drafts that were left behind when the program was killed. Never fails. */
export async function removeLeftDrafts(drafts: readonly string[]): Promise<void> {
  for (const draft of drafts) {
    // Not the time of modification, which a copy takes over from its original.
    const { ctimeMs } = await stat(draft).catch(() => ({ ctimeMs: Number.POSITIVE_INFINITY }));
    if (Date.now() - ctimeMs > LEFT_AFTER_MS) await rm(draft, { force: true }).catch(() => {});
  }
}
