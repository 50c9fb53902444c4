import { readdir, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { SUPPORTED_EXTENSIONS } from '../../../common/agencies/still-extensions';
import { isAbsoluteEntry } from '../../../common/jobs/submit-file-key';
import { VIDEO_EXTENSIONS } from '../../../common/library/media-types';
import { inTurns } from '../../lib/turns/in-turns';
import { isUserEntry } from '../../services/sources/scanner';
import {
  checkSourcesFor,
  firstUnavailable,
  SOURCE_UNAVAILABLE_MESSAGE,
} from '../../services/sources/source-probe';
import { resolveSourceRoots } from '../../services/sources/workspaces';
import { storedForm } from '../../services/storage/stored-paths';
import { eachOnce } from './files/each-once';
import { currentPathOf } from './files/filename-sanitizer';

export { SUPPORTED_EXTENSIONS };
export const ALL_MEDIA_EXTENSIONS: ReadonlySet<string> = new Set([
  ...SUPPORTED_EXTENSIONS,
  ...VIDEO_EXTENSIONS,
]);

export interface PipelineFile {
  absPath: string;
  /** The name under which it is delivered and found again on the portal. */
  basename: string;
}

export function pipelineFileAt(absPath: string): PipelineFile {
  return { absPath, basename: basename(absPath) };
}

export function hasExtension(name: string, extensions: ReadonlySet<string>): boolean {
  return extensions.has(extname(name).toLowerCase());
}

/** The sorted names of the media directly in a folder. Fails when the folder cannot be read. */
export async function listMediaFiles(folder: string): Promise<string[]> {
  return (await resolvePipelineFiles(folder, [])).map((file) => file.basename);
}

/**
 * The files of a run that exist now, each once, in the order given. Entries are full paths or names in the folder;
 * without any, the run takes the whole folder. Fails when none is there because their drive is away.
 */
export async function resolvePipelineFiles(
  folder: string,
  files: readonly string[] | undefined,
): Promise<PipelineFile[]> {
  const paths = files?.length
    ? files.map((entry) => (isAbsoluteEntry(entry) ? storedForm(entry) : join(folder, entry)))
    : await scan(folder);
  if (files?.length && !paths.some((path) => hasExtension(path, ALL_MEDIA_EXTENSIONS))) {
    const kinds = [...ALL_MEDIA_EXTENSIONS].map((extension) => extension.slice(1)).join(', ');
    throw new Error(`Nothing was submitted: agencies take only these kinds of files: ${kinds}`);
  }
  const isMedia = (path: string) => hasExtension(path, ALL_MEDIA_EXTENSIONS) && isUserEntry(basename(path));
  const found: PipelineFile[] = [];
  for await (const portion of inTurns(paths.filter(isMedia))) {
    for (const path of await Promise.all(portion.map(whereItIs))) if (path) found.push(pipelineFileAt(path));
  }
  if (found.length === 0) await failIfDriveIsAway(paths);
  return eachOnce(found, ({ absPath }) => absPath);
}

/** Or the run would end as done, with nothing to send, and its job would be gone. */
async function failIfDriveIsAway(paths: readonly string[]): Promise<void> {
  const checks = await checkSourcesFor(resolveSourceRoots(paths), { fresh: true, emptyIsAway: true });
  const away = firstUnavailable(checks.values());
  if (away) throw new Error(`${SOURCE_UNAVAILABLE_MESSAGE}: ${away.root}`);
}

/** Whether some row asks for a model release and names one. */
export function batchHasRelease(
  rows: readonly { modelRelease: boolean; adobeReleaseTitles: readonly string[] }[],
): boolean {
  return rows.some((row) => row.modelRelease && row.adobeReleaseTitles.some((title) => title.trim() !== ''));
}

async function scan(folder: string): Promise<string[]> {
  return (await readdir(folder)).sort().map((name) => join(folder, name));
}

async function whereItIs(path: string): Promise<string | null> {
  if (await isFile(path)) return path;
  const current = await currentPathOf(path);
  return current !== path && (await isFile(current)) ? current : null;
}

function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (stats) => stats.isFile(),
    () => false,
  );
}
