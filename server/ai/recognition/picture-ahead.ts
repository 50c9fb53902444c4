/* While the model is asked about one photo of a batch, the picture of the next one is made. */
import { stat } from 'node:fs/promises';
import { prepareImageForAi } from './media';

interface Prepared {
  version: string;
  picture: string;
}

let ahead: { filePath: string; maxSide: number; prepared: Promise<Prepared | undefined> } | undefined;

/** Never fails: a photo that cannot be read tells so when its turn has come. */
export function prepareAhead(filePath: string, maxSide: number): void {
  const prepare = async () => {
    const version = await versionOf(filePath);
    return { version, picture: await prepareImageForAi(filePath, maxSide) };
  };
  ahead = { filePath, maxSide, prepared: prepare().catch(() => undefined) };
}

/** The picture of the photo as it is now. A model may have taken minutes, in which the photo was retouched. */
export async function takePicture(filePath: string, maxSide: number): Promise<string> {
  if (ahead?.filePath === filePath && ahead.maxSide === maxSide) {
    const taken = ahead;
    ahead = undefined;
    const [prepared, version] = await Promise.all([taken.prepared, versionOf(filePath).catch(() => null)]);
    if (prepared?.version === version) return prepared.picture;
  }
  return prepareImageForAi(filePath, maxSide);
}

async function versionOf(filePath: string): Promise<string> {
  const { ino, size, mtimeMs } = await stat(filePath);
  return `${ino} ${size} ${mtimeMs}`;
}
