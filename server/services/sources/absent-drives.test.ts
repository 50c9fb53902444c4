import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { setDriveTables } from '../../../tests/drive-tables';
import { isDriveAway } from './absent-drives';

vi.mock('node:fs/promises', { spy: true });

describe.skipIf(process.platform !== 'linux')('a drive of Linux', () => {
  let root: string;
  const lines = (places: string) =>
    places.split(', ').map((place) => place.replace('@', `${root}/`).replace(/^/, 'UUID=1 '));

  beforeAll(() => {
    root = realpathSync(mkdtempSync(join(tmpdir(), 'corvalo-mounts-')));
    for (const folder of ['nas', 'my drive', 'here']) mkdirSync(join(root, folder));
    symlinkSync('nas', join(root, 'link'));
  });

  afterAll(() => rmSync(root, { recursive: true }));

  test.each([
    ['nas', '@nas ext4', '', true],
    ['nas/2024/May', '@nas/ ext4', '@here ext4', true],
    ['nas', '@nas ext4', '@nas ext4', false],
    ['nas2', '@nas ext4', '', false],
    ['here', '@here/nas ext4', '', false],
    ['my drive/May', String.raw`@my\040drive ext4`, '', true],
    ['my drive/May', String.raw`@my\040drive ext4`, String.raw`@my\040drive ext4`, false],
    ['link/May', '@nas ext4', '', true],
    ['nas/May', '@link ext4', '', true],
    ['nas/May', '@link ext4', '@nas ext4', false],
    ['here', '@unmade ext4', '', false],
    ['nas', '@nas nfs', '@nas autofs', true],
    ['nas', '@nas nfs', '@nas autofs, @nas nfs', false],
    ['nas', 'none swap, / ext4', '', false],
  ])('%s with %j expected and %j mounted is away: %s', async (folder, expected, mounted, isAway) => {
    const comment = `# ${join(root, 'nas')} ${join(root, 'nas')} ext4\n\n`;
    setDriveTables(comment + lines(expected).join('\n'), lines(mounted).join('\n'));
    expect(await isDriveAway(join(root, folder))).toBe(isAway);
  });
});
