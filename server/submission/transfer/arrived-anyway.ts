import { isFileNotFoundError, isFileRefusal, isServerRefusal } from './transfer-error-kinds';
import type { FailedPut } from './transport';

/**
 * Whether a put that failed needs no new attempt. An agency collects whole files from its folder at once, and a
 * second copy would become a second asset: so a file that is gone counts, if every byte had been confirmed.
 */
export async function checkUploadAlreadyComplete(
  remoteSize: () => Promise<number>,
  { sent, acknowledged, localSize, error }: FailedPut,
  isOwnServer: boolean,
): Promise<boolean> {
  // Not all of it has left: what has the full size is an older copy, which some servers keep until the new one is whole.
  if (localSize === null || sent < localSize) return false;
  if (isServerRefusal(error) && acknowledged < localSize) return false;
  try {
    return (await remoteSize()) === localSize;
  } catch (statError) {
    // The user's own server has thrown away what it refused at its end. An agency may answer so when it has taken it.
    const isDiscarded = isOwnServer && isFileRefusal(error);
    return isFileNotFoundError(statError) && acknowledged >= localSize && !isDiscarded;
  }
}
