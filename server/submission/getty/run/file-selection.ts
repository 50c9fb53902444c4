/* Which files go to Getty, and as what. */
import type { ContentTypePick } from '../../../../common/agencies/content-type';
import type { PipelineSummary } from '../../../../common/jobs/pipeline';
import { isAbsoluteEntry } from '../../../../common/jobs/submit-file-key';
import type { ContentFlags } from '../../../../common/library/records';
import { normalizePath } from '../../../../common/paths';
import { errorText } from '../../../lib/error-text';
import { resolveImageFlags } from '../../../services/metadata/folder-flags';
import { placeNow } from '../../../services/storage/moved-files';
import { recordChunk, refusedFields } from '../../core/chunk-record';
import type { BatchContentType } from '../../core/files/batch-grouping';
import { readRunFile, withDeliveryName } from '../../core/files/run-files';
import { listMediaFiles, type PipelineFile, resolvePipelineFiles } from '../../core/pipeline-shared';
import { type Emit, emitFile, emitStage } from '../../core/run-voice';
import { findUnreleased } from './metadata/releases';
import { type Chunk, type GettyChunkEntry, type GettyRun, logRun, pathsOf } from './run-state';

const GENERATED = 'AI-generated — Getty does not accept AI-generated work';

export type GettyGroups = Record<BatchContentType, GettyChunkEntry[]>;

/** Full paths first, then names in the folder, each file once. Only a request for nothing means the whole folder. */
export async function selectFiles(
  folder: string,
  requested: readonly string[] = [],
): Promise<PipelineFile[]> {
  if (requested.length === 0) return resolvePipelineFiles(folder, []);
  const names = requested.filter((entry) => !isAbsoluteEntry(entry) && !/[\\/]/.test(entry));
  const listed = names.length > 0 ? await listMediaFiles(folder) : [];
  const entries = [...requested.filter(isAbsoluteEntry), ...asListed(names, listed).sort()];
  const chosen = entries.length > 0 ? entries : names;
  return chosen.length > 0 ? resolvePipelineFiles(folder, chosen) : [];
}

/** Differs from the function of this name in `core/`: an AI-generated illustration goes to Getty as an illustration. */
export function resolveContentType(
  flags: Pick<ContentFlags, 'editorial' | 'illustration' | 'aiGenerated'>,
): Exclude<BatchContentType, 'video'> {
  if (flags.editorial) return 'editorial';
  if (flags.illustration) return 'illustration';
  return flags.aiGenerated ? 'ai' : 'none';
}

/** The page starts no submission with such files, but one may be marked while its own waits. */
export function leaveOutGenerated(
  run: GettyRun,
  contentType: BatchContentType,
  entries: readonly GettyChunkEntry[],
): GettyChunkEntry[] {
  const isGenerated = (path: string) => resolveImageFlags(placeNow('getty', path)).aiGenerated;
  const reasons = pathsOf(entries)
    .filter(isGenerated)
    .map((path) => [path, GENERATED] as const);
  return leaveOut(run, contentType, entries, 'skipped', new Map(reasons));
}

/** They would be uploaded and then deleted. With Auto Submit off they stay, and the user adds the releases there. */
export function leaveOutUnreleased(
  run: GettyRun,
  contentType: BatchContentType,
  entries: readonly GettyChunkEntry[],
): GettyChunkEntry[] {
  if (run.options.dryRun) return [...entries];
  return leaveOut(run, contentType, entries, 'error', findUnreleased(pathsOf(entries)));
}

/** Gives the others. The reasons are by path. */
export function leaveOut(
  { options, emit, summary }: GettyRun,
  contentType: BatchContentType,
  entries: readonly GettyChunkEntry[],
  as: 'skipped' | 'error',
  reasons: ReadonlyMap<string, string>,
): GettyChunkEntry[] {
  const left = entries.filter(({ absPath }) => reasons.has(absPath));
  if (left.length === 0) return [...entries];
  summary[as === 'error' ? 'failed' : as] += left.length;
  for (const { file, absPath } of left) emitFile(emit, file, as, { error: reasons.get(absPath) });
  const kind = 'metadata-excluded';
  const row = refusedFields(left.map(({ absPath }) => ({ absPath, kind, detail: reasons.get(absPath) })));
  const startedAt = new Date().toISOString();
  recordChunk({ ...options, agency: 'getty' }, { batch_type: contentType, started_at: startedAt, ...row });
  return entries.filter(({ absPath }) => !reasons.has(absPath));
}

/** Those that the user has given another type since. A batch is for one type, and Getty takes nothing generated. */
export async function findRetyped(
  { contentType, entries }: Pick<Chunk, 'contentType' | 'entries'>,
  pick?: ContentTypePick,
): Promise<GettyChunkEntry[]> {
  const retyped: GettyChunkEntry[] = [];
  for (const entry of entries) {
    const file = { absPath: entry.absPath, basename: entry.file };
    const { isVideo, flags, metadata } = await readRunFile('getty', file, pick);
    // With a file that was deleted since, its marks are gone too.
    if (!metadata.title && metadata.keywords.length === 0) continue;
    const type = isVideo ? 'video' : resolveContentType(flags);
    if (type !== contentType || flags.aiGenerated) retyped.push(entry);
  }
  return retyped;
}

/** May give files safe names on disk. After a stop it gives what it has. */
export async function readAndGroupMetadata(
  files: readonly PipelineFile[],
  summary: PipelineSummary,
  emit: Emit,
  signal: AbortSignal,
  pick?: ContentTypePick,
): Promise<GettyGroups> {
  emitStage(emit, 'scanning', `Reading metadata for ${files.length} files…`);
  const groups: GettyGroups = { none: [], editorial: [], illustration: [], ai: [], video: [] };
  for (const [place, found] of files.entries()) {
    if (signal.aborted) break;
    const named = await withDeliveryName('getty', found);
    const { basename: file, absPath } = named;
    logRun(`Reading metadata [${place + 1}/${files.length}]: ${file}`);
    try {
      const { isVideo, flags, metadata } = await readRunFile('getty', named, pick);
      const { keywords, country } = metadata;
      const entry = { file, absPath, keywords, country: country.trim() };
      groups[isVideo ? 'video' : resolveContentType(flags)].push(entry);
    } catch (error) {
      logRun(`Error reading metadata for ${file}: ${errorText(error)}`);
      summary.failed++;
      emitFile(emit, file, 'error', { error: errorText(error) });
    }
  }
  for (const [type, { length }] of Object.entries(groups))
    if (length > 0) logRun(`${type}: ${length} file(s)`);
  return groups;
}

/** A name that is not listed stays: another agency's run may just have given the file its safe name. */
function asListed(names: readonly string[], listed: readonly string[]): string[] {
  const exact = new Set(listed);
  const byKey = new Map(listed.map((name) => [normalizePath(name), name]));
  return names.map((name) => (exact.has(name) ? name : (byKey.get(normalizePath(name)) ?? name)));
}
