import { AGENCIES } from '../../../../../common/agencies/agencies';
import { pathKey } from '../../../../lib/path-key';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { emitBrowser } from '../../../core/run-voice';
import {
  acceptedFor,
  acceptedIds,
  isRemembered,
  rememberedUntil,
} from '../../../core/same-name/portal-session-memory';
import { recordSameNameRefusals } from '../../../core/same-name/same-name-guard-record';
import type { AwaitingRead } from '../../portal/awaiting-read';
import type { CsvRowMap, MediaType } from '../../portal/media';
import type { EarlierFiles } from '../records/earlier-files';
import { type Chunk, namesOf, type Run } from '../run-state';
import { recordUploading, SHUTTER_AGENCY, shutterKeyOf } from './arrival-notes';
import { type GuardOptions, guardShutterstockChunk } from './chunk-guard';

/** What the same-name checks of one run hand on to each other. */
export interface ShutterChunkRun {
  lastRead: Partial<Record<MediaType, AwaitingRead>>;
  uploadedKeys: Set<string>;
  recordFields: { logged: boolean };
}

/** Its rows are those that go. */
export interface PreparedChunk extends Chunk {
  /** Of this chunk alone: a namesake in another has other metadata. */
  csvRowMap: CsvRowMap;
  uncheckedNames: string[];
  acceptedIds: Set<string>;
  /** The portal's clock less ours. */
  serverOffsetMs: number | null;
}

export function createShutterChunkRun(): ShutterChunkRun {
  return { lastRead: {}, uploadedKeys: new Set(), recordFields: { logged: false } };
}

/** Refuses the files that have a namesake, and remembers the others as on their way. Nothing after a stop. */
export async function prepareShutterstockChunk(
  run: Run & { gate: GuardOptions['gate']; sameNames: ShutterChunkRun },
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
    lastRead: needsRead(sameNames, chunk, run.dryRun) ? undefined : sameNames.lastRead[mediaType],
    recordFields: sameNames.recordFields,
    signal,
    onLog: (line) => emitBrowser(emit, labelPrefix + line),
  });
  if (guard.kind === 'aborted') return null;
  sameNames.lastRead[mediaType] = guard.read;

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
  recordUploading(mediaType, names);
  for (const name of names) sameNames.uploadedKeys.add(shutterKeyOf(mediaType)(name));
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
    rows.map((row) => [shutterstockNameKey(row.filename), { ...row, releaseIds: row.shutterReleaseIds }]),
  );
}

/** The last read serves as long as this run has done nothing since that concerns the chunk's names. */
function needsRead({ lastRead, uploadedKeys }: ShutterChunkRun, chunk: Chunk, dryRun: boolean): boolean {
  const keyOf = shutterKeyOf(chunk.mediaType);
  const mayBeThere = (name: string) =>
    (uploadedKeys.has(keyOf(name)) && (dryRun || isRemembered(SHUTTER_AGENCY, name, keyOf))) ||
    acceptedFor(SHUTTER_AGENCY, name, keyOf).length > 0;
  return !lastRead[chunk.mediaType]?.complete || namesOf(chunk).some(mayBeThere);
}
