import type { SpawnOptions } from 'node:child_process';
import { constants } from 'node:fs';
import { chown, copyFile, rm, stat } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname, extname } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ExifTool } from 'exiftool-vendored';
import type { WritableMetadata } from '../../../../common/library/writable-metadata';
import { createSlotPool } from '../../../../common/slot-pool';
import { draftIn } from '../../../lib/drafts';
import { fileLocksFree, withFileLock } from '../../../lib/file-lock';
import { spawnConsole } from '../../../lib/process-gateway';
import { programFile } from '../../../lib/program-dir';
import { renameWithRelease } from '../../../lib/rename-with-release';
import { isVideoFile } from '../../sources/scanner';
import { updateMetadataMtime } from '../metadata-index';

/** The one client of ExifTool, which keeps its processes open between tasks. */

// Loaded when it is first needed: the start of the program is quicker without it.
const load = () => createRequire(import.meta.url)('exiftool-vendored') as typeof import('exiftool-vendored');

let client: ExifTool | undefined;
let isRetired = false;

export function getExifTool(): ExifTool {
  // Work that is still under way when the program ends must not leave a new one running behind it.
  if (isRetired) throw new Error('Corvalo is ending');
  client ??= new (load().ExifTool)({
    taskTimeoutMillis: 30_000,
    // Its rules would write further tags than those that are named.
    useMWG: false,
    ...(process.platform === 'win32' ? { processFactory: spawnHidden } : { exiftoolEnv: endWithParent() }),
  });
  return client;
}

/** Lets the writes that wait finish, then ends ExifTool. Unless that is `forGood`, it starts again when asked. */
export async function shutdownExifTool({ forGood = false } = {}): Promise<void> {
  await fileLocksFree();
  isRetired = forGood;
  const ending = client;
  client = undefined;
  await ending?.end();
}

function endWithParent(): NodeJS.ProcessEnv {
  return { PERL5OPT: '-MEndWithParent', PERL5LIB: programFile('server/scripts') };
}

/** ExifTool sees nothing of the server's environment but its own settings. */
export function buildExifToolSpawnOptions(): SpawnOptions {
  const home = process.env.EXIFTOOL_HOME;
  return {
    stdio: 'pipe',
    shell: false,
    detached: false,
    windowsHide: true,
    env: { LANG: 'C', ...(home?.trim() && { EXIFTOOL_HOME: home }) },
  };
}

/**
 * Writes the metadata into the picture itself. Videos are left alone: rewriting a large one on a slow disk may
 * run past the time limit, which would lose it. Fails with ExifTool's error.
 */
export async function writeMetadata(filePath: string, metadata: WritableMetadata): Promise<void> {
  if (isVideoFile(filePath)) return removeLeftover(filePath);
  await withFileLock(filePath, async () => {
    await removeLeftover(filePath);
    await copies.run(() => replaceTags(filePath, tagsOf(metadata)));
    // The index knows all that changed in the file, so the next read need not open it.
    const { mtimeMs } = await stat(filePath);
    updateMetadataMtime(filePath, mtimeMs);
  });
}

/** How many files have a copy at once. After a large edit, thousands wait for ExifTool. */
const copies = createSlotPool(4);

/**
 * Changes a copy, which then takes the place of the file in a single step. Left to replace the file by itself,
 * ExifTool deletes the photo when its new one cannot be renamed, be it because another program took that away.
 */
async function replaceTags(filePath: string, tags: TagValues): Promise<void> {
  // ExifTool knows some formats by their extension only.
  const draft = draftIn(dirname(filePath), extname(filePath));
  try {
    await copyFile(filePath, draft, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    await getExifTool().write(draft, tags, ['-overwrite_original', ...keepOtherTexts(tags)]);
    const { uid, gid } = await stat(filePath);
    await chown(draft, uid, gid).catch(() => {});
    await renameWithRelease(draft, filePath);
  } catch (error) {
    await rm(draft, { force: true }).catch(() => {});
    throw error;
  }
}

async function spawnHidden() {
  const { DefaultExiftoolArgs, exiftoolPath } = load();
  return spawnConsole(await exiftoolPath(), DefaultExiftoolArgs, buildExifToolSpawnOptions());
}

/** Longer than ExifTool needs from the last byte of its copy to the renaming. */
const LEFTOVER_REST_MS = 300;

/**
 * Earlier versions had ExifTool replace the file, which leaves a half-written copy behind when it is killed. A copy
 * that another program is writing must stay: see above.
 */
async function removeLeftover(filePath: string): Promise<void> {
  const leftover = `${filePath}_exiftool_tmp`;
  const found = await stat(leftover).catch(() => undefined);
  if (!found) return;
  await sleep(LEFTOVER_REST_MS);
  const { ino, mtimeMs } = await stat(leftover).catch(() => found);
  if (ino === found.ino && mtimeMs === found.mtimeMs) await rm(leftover, { force: true }).catch(() => {});
}

type TagValues = Record<string, string | string[] | null>;

/**
 * IPTC texts are Latin and short by default: Chinese would become question marks, and long titles be cut. The
 * character set counts for all of them, so those that stay are written anew in it.
 */
function keepOtherTexts(tags: TagValues): string[] {
  const replaced = Object.keys(tags).filter((tag) => tag.startsWith('IPTC:'));
  const others = ['-tagsfromfile', '@', '-iptc:all', ...replaced.map((tag) => `--${tag}`)];
  return ['-m', '-codedcharacterset=utf8', ...others];
}

function tagsOf(metadata: WritableMetadata): TagValues {
  const title = escapeEntities(metadata.title.trim());
  const description = escapeEntities(metadata.description.trim());
  const keywords = metadata.keywords.map(escapeEntities);
  const copyright = escapeEntities(metadata.copyright);
  const creator = escapeEntities(metadata.creator);
  const country = escapeEntities(metadata.country);
  return {
    'IPTC:ObjectName': title,
    'IPTC:Caption-Abstract': description,
    'IPTC:Keywords': keywords,
    'XMP-dc:Title': title,
    'XMP-dc:Description': description,
    'XMP-dc:Subject': keywords,
    // What Windows shows as the subject, and reads before the fields above.
    'EXIF:XPSubject': toSurrogateEntities(description),
    // Nobody empties these in Corvalo: without a value, what the file says of them stays.
    ...(copyright && { 'IPTC:CopyrightNotice': copyright, 'XMP-dc:Rights': copyright }),
    ...(creator && { 'IPTC:By-line': creator, 'XMP-dc:Creator': creator }),
    ...(country && { 'IPTC:Country-PrimaryLocationName': country, 'XMP-photoshop:Country': country }),
  };
}

/** Values travel as HTML text, in which the client does not mark what only looks like an entity. */
function escapeEntities(text: string): string {
  return text.replace(/&(?=#?\w+;)/g, '&amp;');
}

/** ExifTool cuts emoji in half in this tag, unless it is given both halves. */
function toSurrogateEntities(text: string): string {
  return text.replace(/[\u{10000}-\u{10ffff}]/gu, (c) => `&#${c.charCodeAt(0)};&#${c.charCodeAt(1)};`);
}
