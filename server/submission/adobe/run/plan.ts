/* From the files asked for to the chunks that go out. */
import type { PipelineSummary } from '../../../../common/jobs/pipeline';
import { isVideoFile } from '../../../services/sources/scanner';
import type { PipelineOptions } from '../../core/agency';
import { CONTENT_TYPE_ORDER, resolveContentType } from '../../core/files/batch-grouping';
import { adobeCollisionKey, cutIntoChunks } from '../../core/files/collision-guard';
import { readRunFile, withDeliveryName } from '../../core/files/run-files';
import type { PipelineFile } from '../../core/pipeline-shared';
import { type Emit, emitFile, emitStage } from '../../core/run-voice';
import type { AdobeFileMeta } from '../portal/batch-info';
import type { AdobeContentType } from '../portal/content-flags';
import { log, type PlannedChunk } from './context';

const BATCH_SIZE = 100;

/** The files that have keywords and a description. Ends early at a stop. */
export async function readFileMetas(
  files: readonly PipelineFile[],
  { contentTypeOverride }: PipelineOptions,
  { emit, signal, summary }: { emit: Emit; signal: AbortSignal; summary: PipelineSummary },
): Promise<AdobeFileMeta[]> {
  const metas: AdobeFileMeta[] = [];
  emitStage(emit, 'csv-generation', `Reading metadata (0/${files.length})…`);
  for (const [place, file] of files.entries()) {
    if (signal.aborted) return metas;
    emitStage(emit, 'csv-generation', `Reading metadata (${place + 1}/${files.length}): ${file.basename}`);
    const named = await withDeliveryName('adobe', file);
    const { metadata, flags } = await readRunFile('adobe', named, contentTypeOverride);
    const lack = !metadata.keywords?.length ? 'No keywords' : !metadata.description && 'No description';
    if (lack) {
      emitFile(emit, named.basename, 'skipped', { error: lack });
      summary.skipped++;
      continue;
    }
    metas.push({
      file: named.basename,
      absPath: named.absPath,
      title: metadata.title || metadata.description,
      keywords: metadata.keywords,
      category: metadata.category,
      aiGenerated: flags.aiGenerated,
      editorial: flags.editorial,
      illustration: flags.illustration,
      modelRelease: metadata.modelRelease,
      adobeReleaseTitles: metadata.adobeReleaseTitles,
    });
  }
  log(`metadata: ${metas.length} valid, ${files.length - metas.length} skipped`);
  return metas;
}

export function planChunks(metas: readonly AdobeFileMeta[]): PlannedChunk[] {
  const types = metas.map(contentTypeOf);
  return CONTENT_TYPE_ORDER.flatMap((contentType) => {
    const group = metas.filter((_, place) => types[place] === contentType);
    if (contentType === 'video' || group.length === 0) return [];
    log(`[group] ${contentType}: ${group.length} files`);
    // The portal composes accents, so two spellings of one name collide there as well.
    const chunks = cutIntoChunks(group, ({ file }) => adobeCollisionKey(file), BATCH_SIZE);
    return chunks.map((chunk) => ({ contentType, metas: chunk }));
  });
}

/** Adobe knows neither editorial nor illustrated videos. */
function contentTypeOf(meta: AdobeFileMeta): AdobeContentType {
  if (!isVideoFile(meta.file)) return resolveContentType(meta);
  const { file, aiGenerated, editorial, illustration } = meta;
  const type = resolveContentType({ aiGenerated, editorial: false, illustration: false });
  log(
    `[group] video ${file}: ai=${aiGenerated} editorial=${editorial} illustration=${illustration} → ${type}`,
  );
  return type;
}
