import { open } from 'node:fs/promises';

/** Opens the file, for systems remember for seconds what was on a share. */
export async function isGone(file: string): Promise<boolean> {
  return open(file).then(
    (opened) => opened.close().then(() => false),
    (error) => error.code === 'ENOENT',
  );
}
