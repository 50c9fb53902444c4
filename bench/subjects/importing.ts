import { execFile } from 'node:child_process';
import { renameSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { exiftoolPath } from 'exiftool-vendored';
import { type Finding, sideBySide, timed } from '../findings';
import { drawPhotos } from '../photos';
import { startServer } from '../running-server';

export async function importing(folder: string): Promise<Finding[]> {
  let photos = drawPhotos(folder, 2000);
  const server = await startServer();
  const exiftool = await exiftoolPath();
  let round = 0;

  const importAll = () => {
    // Under a new name the files are new to the index.
    const renamed = join(folder, `Import ${++round}`);
    renameSync(photos, renamed);
    photos = renamed;
    return timed(() => server.ask('POST', '/api/metadata/scan-all', { path: photos }));
  };
  const readAll = () =>
    timed(() => promisify(execFile)(exiftool, ['-json', '-r', photos], { maxBuffer: 2 ** 30 }));
  return sideBySide(
    { what: 'read and stored in the index', run: importAll },
    { what: 'read by ExifTool alone', run: readAll },
    { rounds: 3, aim: 'under 1' },
  );
}
