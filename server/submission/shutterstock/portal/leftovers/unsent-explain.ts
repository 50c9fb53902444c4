/* Why files did not go: first from what the run knows, and only for the rest from the portal. */
import type { Page } from 'puppeteer-core';
import type { FailureReason } from '../../../../../common/jobs/failure-reasons';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import type { Exclusion, UnsentReason } from '../batch-result';
import type { CsvRowMap, MediaType } from '../media';
import { lookupUnsent, makeBucketPageRead, readBuildContext } from './unsent-fetch';
import { classifyUnsent, type PortalState, portalStateFor } from './unsent-reasons';

export interface ExplainInput {
  page: Page;
  mediaType: MediaType;
  /** Neither taken nor held for the quota. */
  unsent: readonly string[];
  droppedForKeywords: readonly string[];
  sameName?: readonly string[];
  metadataExcluded: readonly Exclusion[];
  /** Never handed to a submit attempt. */
  neverRendered: readonly string[];
  localMetadata: CsvRowMap;
  /** False forbids asking the portal. */
  portalLookup?: boolean;
  signal?: AbortSignal;
  log(line: string): void;
}

export async function explainUnsent(input: ExplainInput): Promise<UnsentReason[]> {
  const { droppedForKeywords, sameName = [], unsent, localMetadata, log } = input;
  const names = [...new Set([...droppedForKeywords, ...sameName, ...unsent])];
  if (names.length === 0) return [];
  const remainder = names.filter((name) => !knownCause(name, input));
  if (remainder.length === 0) log(`unsent: all ${names.length} file(s) explained without asking the portal`);
  const stateOf = remainder.length > 0 ? await askPortal(remainder, input) : undefined;
  return names.map((name) => ({
    name,
    ...classifyUnsent(knownCause(name, input), stateOf?.(name), localMetadata.get(shutterstockNameKey(name))),
  }));
}

function knownCause(name: string, input: ExplainInput): FailureReason | undefined {
  if (input.sameName?.includes(name)) return { kind: 'same-name-on-portal' };
  if (input.droppedForKeywords.includes(name)) return { kind: 'over-keyword-cap' };
  const withheld = input.metadataExcluded.find((exclusion) => exclusion.name === name);
  if (withheld) return { kind: 'metadata-excluded', detail: withheld.reason };
  return input.neverRendered.includes(name) ? { kind: 'never-rendered' } : undefined;
}

/** Nothing when the portal gave no usable answer. */
async function askPortal(
  targets: readonly string[],
  { page, mediaType, portalLookup = true, signal, log }: ExplainInput,
): Promise<((name: string) => PortalState) | undefined> {
  if (!portalLookup) {
    log(
      `unsent: ${targets.length} file(s) named from the run alone — the outcome read was incomplete, so the portal is not asked`,
    );
    return () => 'not-submitted';
  }
  const context = await readBuildContext(page);
  const read = makeBucketPageRead(page, context);
  const answer = await lookupUnsent({ context, mediaType, targets, read, signal, log });
  if (answer.kind === 'reasons') return (name) => portalStateFor(name, answer.index);
  log(`unsent reasons unavailable: ${answer.reason}`);
}
