/* One file into a batch without the page: an entry, the bytes into the bucket, and the two tied together. */
import { type FileHandle, open } from 'node:fs/promises';
import { basename } from 'node:path';
import { errorText } from '../../../../lib/error-text';
import { HttpFailure } from '../../../../lib/http-client';
import { logAs } from '../log';
import { BATCHES_API } from '../urls';
import { type EspAccess, espCreate, espFetch } from './esp-request';
import { detectMimeType } from './mime-types';
import { makeS3Key, type S3Content, s3Upload } from './s3-upload';

const DEFAULT_CHUNK_SIZE = 10 * 1024 * 1024;

/** A whole part would be in memory twice: as it was read, and encrypted for the line. */
const PIECE_SIZE = 256 * 1024;
const FILE_UPLOAD_PREFIX = 'submission/assets';
const UPLOAD_BUCKET = 'oregon';
const CHANGED = 'changed while it was being uploaded';

const log = logAs('getty-api-upload');

export async function uploadSingleFile(access: EspAccess, batchId: string, filePath: string): Promise<void> {
  const fileName = basename(filePath);
  const contentType = detectMimeType(filePath);
  // First, so that a file that cannot be read leaves no empty entry in the batch.
  const file = await open(filePath);
  try {
    const content = await contentOf(file, fileName);
    const contributionId = await createContribution(access, batchId, fileName);
    const key = makeS3Key(FILE_UPLOAD_PREFIX, batchId, fileName);
    log(`Uploading ${fileName} (${contentType}) → S3 key: ${key}`);
    await s3Upload({ access, key, content, contentType, chunkSize: DEFAULT_CHUNK_SIZE });
    if ((await file.stat()).size !== content.size) throw new Error(`${fileName} ${CHANGED}`);
    await registerUploadedFile(access, batchId, contributionId, fileName, key);
    const mode = content.size > DEFAULT_CHUNK_SIZE ? 'chunked' : 'single-part';
    log(`${fileName} uploaded successfully (${content.size} bytes, ${mode})`);
  } finally {
    await file.close();
  }
}

async function createContribution(access: EspAccess, batchId: string, fileName: string): Promise<string> {
  log(`POST contributions: creating entry for ${fileName} in batch ${batchId}`);
  const id = await espCreate(`${BATCHES_API}/${batchId}/contributions`, access, {
    contribution: { file_name: fileName, upload_bucket: UPLOAD_BUCKET },
  });
  log(`Contribution created: id=${id}`);
  return id;
}

async function registerUploadedFile(
  access: EspAccess,
  batchId: string,
  id: string,
  fileName: string,
  key: string,
): Promise<void> {
  log(`PUT contributions/${id}: registering file_path=${key}`);
  const register = () =>
    espFetch(`${BATCHES_API}/${batchId}/contributions/${id}`, access, 'PUT', {
      contribution: {
        file_name: fileName,
        file_path: key,
        id,
        submission_batch_id: batchId,
        upload_bucket: UPLOAD_BUCKET,
      },
    });
  try {
    await register();
  } catch (error) {
    if (!(error instanceof HttpFailure && error.sent) || access.signal?.aborted) throw error;
    // It may have counted, and the page would add a second copy. So from here on the file's card decides.
    await register().catch((again) => log(`No answer for contribution ${id}: ${errorText(again)}`));
  }
  log(`Contribution ${id} registered with S3 key`);
}

/** Every piece passes through the same buffer. */
async function contentOf(file: FileHandle, fileName: string): Promise<S3Content> {
  const { size } = await file.stat();
  const buffer = Buffer.allocUnsafe(Math.min(size, PIECE_SIZE));
  return {
    size,
    async *read(start, end) {
      for (let from = start; from < end; from += PIECE_SIZE) {
        const length = Math.min(PIECE_SIZE, end - from);
        for (let filled = 0; filled < length; ) {
          const { bytesRead } = await file.read(buffer, filled, length - filled, from + filled);
          if (bytesRead === 0) throw new Error(`${fileName} ${CHANGED}`);
          filled += bytesRead;
        }
        yield buffer.subarray(0, length);
      }
    },
  };
}
