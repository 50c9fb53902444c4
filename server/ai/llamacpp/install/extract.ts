/*
 * Unpacks an archive into a fresh folder inside the destination, then moves the members up by
 * renaming. When a single folder is all that came out, the move starts inside it, so a wrapped and
 * a flat archive end in the same layout. One destination may take several archives in turn:
 * directories are merged, and a file replaces an earlier file of its name. Failures surface as a
 * LlamacppProvisionError with the reason 'extract'.
 */
import { randomBytes } from 'node:crypto';
import { lstat, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText } from '../../../lib/error-text';
import { untilReleased } from '../../../lib/rename-with-release';
import { NO_EXTRACTOR, unpackArchive } from '../../core/download/unpack';
import { LlamacppProvisionError } from './provision-error';

/** Puts an archive's members at the top of the destination, whether or not they are packed in one folder. */
export async function extractArchive(
  archive: string,
  destination: string,
  platform?: NodeJS.Platform,
): Promise<void> {
  // Inside the destination, so that placing is renaming. Its own, so that an earlier archive is not misread.
  const scratch = join(destination, `.extract-${randomBytes(8).toString('hex')}`);
  try {
    if (!(await unpackArchive(archive, scratch, platform))) {
      throw new LlamacppProvisionError('extract', NO_EXTRACTOR);
    }
    // An empty archive has no first entry, so `scratch` itself is lifted and nothing moves.
    const [first, ...others] = await readdir(scratch, { withFileTypes: true });
    await lift(
      first?.isDirectory() && others.length === 0 ? join(scratch, first.name) : scratch,
      destination,
    );
  } catch (error) {
    if (error instanceof LlamacppProvisionError) throw error;
    throw new LlamacppProvisionError(
      'extract',
      `Extraction failed while placing members: ${errorText(error)}`,
    );
  } finally {
    // Runs after a failure too, and swallows its own error so as not to hide the outcome.
    await rm(scratch, { recursive: true, force: true }).catch(() => {});
  }
}

async function lift(source: string, destination: string): Promise<void> {
  for (const member of await readdir(source, { withFileTypes: true })) {
    const from = join(source, member.name);
    const to = join(destination, member.name);
    // `lstat` judges a link by itself, so a link to a directory counts as a file.
    const present = await lstat(to).catch(() => undefined);
    if (present && kindOf(present) !== kindOf(member)) {
      throw new LlamacppProvisionError(
        'extract',
        `Archive member "${member.name}" is a ${kindOf(member)} but a ${kindOf(present)} of that name is already present.`,
      );
    }
    // A directory that is new here moves whole, in one rename.
    await (present?.isDirectory() ? lift(from, to) : untilReleased(() => rename(from, to)));
  }
}

function kindOf(entry: { isDirectory(): boolean }): 'directory' | 'file' {
  return entry.isDirectory() ? 'directory' : 'file';
}
