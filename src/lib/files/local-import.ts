import type { FileImportResult } from '../../../common/library/operation-results';
import { fetchJson } from '../client/api';
import { asFileWork } from './file-work';
import type { DuplicateAction } from './upload';

/** Opens the system's file dialog on the computer that the server runs on. */
export async function pickFilesOnServer(): Promise<string[] | 'no picker'> {
  const answer = await fetchJson<{ paths: string[]; hasPicker?: false }>('/api/pick-files');
  return answer.hasPicker === false ? 'no picker' : answer.paths;
}

/** A failed check is none: the server never writes over a file, whatever it is told. */
export async function findDuplicates(filenames: readonly string[], destination: string): Promise<string[]> {
  try {
    const { duplicates } = await fetchJson<{ duplicates: string[] }>('/api/files/check-duplicates', {
      method: 'POST',
      body: { destination, filenames },
    });
    return duplicates;
  } catch {
    return [];
  }
}

export function copyIntoFolder(body: {
  paths: string[];
  destination: string;
  duplicateAction?: DuplicateAction;
}): Promise<FileImportResult> {
  return asFileWork(fetchJson('/api/files/import-local', { method: 'POST', body }));
}
