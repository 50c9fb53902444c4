import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { closeDatabase } from '../../../services/storage/database';
import { noteTransit } from '../../core/same-name/in-transit';
import { noteLeaving } from '../in-transit';
import { noteArrived, type Run } from '../run/run-state';
import { leaveOutSent, planTransfer } from './plan';
import { nothingTransferred } from './transferred';

it.each<[string, (folder: string) => void, number | undefined, object]>([
  [
    "does not wait for another card's clip that lies in the FTP folder under a renamed one's name",
    (folder) => {
      const times = { leftAt: 1, dueAt: Date.now() - 1 };
      const absPath = join(folder, 'pier.mp4');
      noteTransit('depositphotos', 'C0001.MP4', { name: 'C0001.MP4', absPath, ...times });
      noteLeaving('/card-2', 'pier.mp4', true);
    },
    4,
    { markedUploaded: ['pier.mp4'], alreadyInFtp: [] },
  ],
  [
    'waits for a copy in the FTP folder whose original has got other texts since',
    (folder) => noteLeaving(folder, 'pier.mp4', true),
    3,
    { alreadyInFtp: ['pier.mp4'], partialInFtp: [] },
  ],
  [
    'does not wait for a copy in the FTP folder that a killed run has left incomplete',
    (folder) => noteLeaving(folder, 'pier.mp4'),
    3,
    { alreadyInFtp: [], partialInFtp: ['pier.mp4'] },
  ],
  [
    "knows that a file has left, after its item was taken for another card's by Apply CSV",
    (folder) => {
      noteLeaving(folder, 'pier.mp4', true);
      noteArrived({ folder: '/card-2', arrived: new Set<string>() } as Run, ['pier.mp4']);
    },
    undefined,
    { alreadyInFtp: ['pier.mp4'] },
  ],
])('%s', async (_, before, inFtp, lists) => {
  openMemoryDatabase();
  const folder = mkdtempSync(join(tmpdir(), 'plan-'));
  onTestFinished(() => {
    closeDatabase();
    rmSync(folder, { recursive: true });
  });
  writeFileSync(join(folder, 'pier.mp4'), 'clip');
  before(folder);

  const context = { folder, emit: () => {}, signal: new AbortController().signal };
  const result = nothingTransferred();
  const planned = await planTransfer(context, ['pier.mp4'], new Map(), result);
  const root = new Map(inFtp === undefined ? [] : [['pier.mp4', inFtp]]);
  expect(leaveOutSent(context, planned, root, result)).toEqual([]);
  expect(result).toMatchObject(lists);
});
