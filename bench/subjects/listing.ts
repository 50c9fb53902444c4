import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type Finding, median, milliseconds, sideBySide, timed } from '../findings';
import { markEveryPhoto } from '../marks';
import { drawPhotos } from '../photos';
import { startServer } from '../running-server';

export async function listing(folder: string): Promise<Finding[]> {
  const photos = drawPhotos(folder, 10_000);
  const server = await startServer();
  await server.ask('POST', '/api/workspaces', { path: photos });
  // As users meet it: the index knows the files, and the answer tells what it knows.
  await server.ask('POST', '/api/metadata/scan-all', { path: photos });
  await markEveryPhoto(server, folder, photos);

  const holds: number[] = [];
  const list = async () => {
    await server.state();
    const time = await timed(() =>
      server.ask('GET', `/api/folders?${new URLSearchParams({ path: photos })}`),
    );
    holds.push((await server.state()).longestHold);
    return time;
  };
  const read = () =>
    timed(async () => {
      const names = await readdir(photos);
      await Promise.all(names.map((name) => stat(join(photos, name))));
    });
  const findings = await sideBySide(
    { what: 'the listing over HTTP', run: list },
    { what: 'readdir and stat alone', run: read },
    { rounds: 15, aim: 'at most 3' },
  );
  const hold = milliseconds(median(holds.slice(1)));
  return [...findings, { what: 'longest hold of the server', value: hold, aim: 'under 50 ms' }];
}
