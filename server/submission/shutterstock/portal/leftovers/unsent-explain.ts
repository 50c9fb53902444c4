import type { Page } from 'puppeteer-core';
import type { FailureReason } from '../../../../../common/jobs/failure-reasons';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import type { CsvRowMap, MediaType } from '../media';
import { lookupUnsent, makeBucketPageRead, readBuildContext } from './unsent-fetch';
import { classifyUnsent, portalStateFor } from './unsent-reasons';

interface ExplainInput {
  page: Page;
  mediaType: MediaType;
  localMetadata: CsvRowMap;
  signal?: AbortSignal;
  log(line: string): void;
}

/** Why files did not go of which the run itself does not know it. */
export async function explainUnsent(
  targets: readonly string[],
  { page, mediaType, localMetadata, signal, log }: ExplainInput,
): Promise<Map<string, FailureReason>> {
  const context = await readBuildContext(page);
  const read = makeBucketPageRead(page, context);
  const answer = await lookupUnsent({ context, mediaType, targets, read, signal, log });
  if (answer.kind !== 'reasons') log(`unsent reasons unavailable: ${answer.reason}`);
  return new Map(
    targets.map((name) => {
      const state = answer.kind === 'reasons' ? portalStateFor(name, answer.index) : undefined;
      return [name, classifyUnsent(state, localMetadata.get(shutterstockNameKey(name)))];
    }),
  );
}
