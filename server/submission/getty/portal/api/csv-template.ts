import type { Page } from 'puppeteer-core';
import { twoDigits } from '../../../../../common/local-time';
import { logAs } from '../log';
import { accessOf, espCreate, espFetch } from './esp-request';
import { inMemory, makeS3Key, s3Upload } from './s3-upload';

const TEMPLATES_API = '/api/submission/v1/csv_templates';

const log = logAs('getty-csv');

/** The portal imports the template in its own time, and may drop a field: only the cards tell what came of it. */
export async function uploadAndApplyGettyCsv(
  page: Page,
  batchId: string,
  csv: string,
  fileName: string,
  signal: AbortSignal,
): Promise<void> {
  log(`Uploading ${fileName} to batch ${batchId} (${csv.length} characters)`);
  const access = await accessOf(page, signal);
  const content = inMemory(Buffer.from(csv));
  const key = makeS3Key('submission/csv_templates', batchId, fileName);
  log(`${fileName}: ${content.size} bytes → ${key}`);
  await s3Upload({ access, key, content, contentType: 'text/csv' });
  const id = await espCreate(TEMPLATES_API, access, {
    csv_template: { original_file_name: fileName, submission_batch_id: batchId },
  });
  await espFetch(`${TEMPLATES_API}/${id}`, access, 'PUT', {
    csv_template: { file_path: key, time_zone: timeZone() },
  });
  log(`Template ${id} applied to batch ${batchId}`);
}

/** Such as "+05:45". */
export function timeZone(minutesEast = -new Date().getTimezoneOffset()): string {
  const minutes = Math.abs(minutesEast);
  return `${minutesEast < 0 ? '-' : '+'}${twoDigits(Math.floor(minutes / 60))}:${twoDigits(minutes % 60)}`;
}
