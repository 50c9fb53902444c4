import { AGENCIES } from '../../../../../common/agencies/agencies';
import { pathKey } from '../../../../lib/path-key';
import { isVideoFile } from '../../../../services/sources/scanner';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { emitBrowser } from '../../../core/run-voice';
import { acceptedIds, rememberedUntil } from '../../../core/same-name/portal-session-memory';
import { recordSameNameRefusals } from '../../../core/same-name/same-name-guard-record';
import { shutterstockDescription } from '../../../csv/csv-generator';
import type { CsvRowMap } from '../../portal/media';
import type { EarlierFiles } from '../records/earlier-files';
import { type Chunk, namesOf, type Run } from '../run-state';
import { SHUTTER_AGENCY, shutterKeyOf } from './arrival-notes';
import { type GuardOptions, guardShutterstockChunk } from './chunk-guard';

/** Its rows are those that go. */
export interface PreparedChunk extends Chunk {
  /** Of this chunk alone: a namesake in another has other metadata. */
  csvRowMap: CsvRowMap;
  uncheckedNames: string[];
  acceptedIds: Set<string>;
  /** The portal's clock less ours. */
  serverOffsetMs: number | null;
}

/** Refuses the files that have a namesake. Nothing after a stop. */
export async function prepareShutterstockChunk(
  run: Run & Pick<GuardOptions, 'gate' | 'sameNames'>,
  chunk: Chunk,
  { openKeys, reasons }: Pick<EarlierFiles, 'openKeys' | 'reasons'>,
): Promise<PreparedChunk | null> {
  const { gate, sameNames, signal, emit } = run;
  const { mediaType, labelPrefix } = chunk;
  const startedAt = new Date().toISOString();
  const guard = await guardShutterstockChunk({
    gate,
    mediaType,
    names: namesOf(chunk),
    sameNames,
    signal,
    onLog: (line) => emitBrowser(emit, labelPrefix + line),
  });
  if (guard.kind === 'aborted') return null;

  const kinds = new Map(guard.refused.map(({ name, kind }) => [name, kind]));
  const refused = chunk.rows.flatMap(({ filename: name, absPath }) => {
    const key = shutterstockNameKey(name);
    const kind = kinds.get(name) ?? (openKeys.has(key) ? 'earlier-same-name-may-arrive' : undefined);
    const reason = reasons.get(pathKey(absPath)) ?? (kind && { kind });
    if (reason?.kind !== 'earlier-same-name-may-arrive') return reason ? { name, absPath, ...reason } : [];
    const arrival = rememberedUntil(SHUTTER_AGENCY, name, shutterKeyOf(mediaType));
    const from = [arrival, openKeys.get(key)].filter(Boolean).sort().at(-1);
    return { name, absPath, ...reason, from };
  });
  recordSameNameRefusals({
    ...run,
    refused,
    agencyName: AGENCIES.shutterstock.name,
    batchType: mediaType,
    startedAt,
  });

  const rows = chunk.rows.filter(({ filename }) => !refused.some(({ name }) => name === filename));
  const names = namesOf({ rows });
  return {
    ...chunk,
    rows,
    csvRowMap: csvRowsOf(rows),
    uncheckedNames: guard.unchecked.filter((name) => names.includes(name)),
    acceptedIds: acceptedIds(SHUTTER_AGENCY),
    serverOffsetMs: guard.read.serverOffsetMs,
  };
}

export function csvRowsOf(rows: Chunk['rows']): CsvRowMap {
  return new Map(
    rows.map((row) => {
      // Clips are no illustrations.
      const illustration = row.illustration && !isVideoFile(row.filename);
      const description = shutterstockDescription(row.description);
      const told = { ...row, description, illustration, releaseIds: row.shutterReleaseIds };
      return [shutterstockNameKey(row.filename), told];
    }),
  );
}
