import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { closeDatabase } from '../../../services/storage/database';
import { noteTransit } from '../../core/same-name/in-transit';
import { noteLeaving } from '../in-transit';
import { leaveOutSent, planTransfer } from './plan';
import { nothingTransferred } from './transferred';

it("does not wait for another card's clip that lies in the FTP folder under a renamed one's name", async () => {
  openMemoryDatabase();
  const folder = mkdtempSync(join(tmpdir(), 'plan-'));
  onTestFinished(() => {
    closeDatabase();
    rmSync(folder, { recursive: true });
  });
  const absPath = join(folder, 'pier.mp4');
  writeFileSync(absPath, 'clip');
  noteTransit('depositphotos', 'C0001.MP4', { name: 'C0001.MP4', absPath, leftAt: 1, dueAt: Date.now() - 1 });
  noteLeaving('/card-2', 'pier.mp4', true);

  const context = { folder, emit: () => {}, signal: new AbortController().signal };
  const result = nothingTransferred();
  const planned = await planTransfer(context, ['pier.mp4'], new Map(), result);
  expect(leaveOutSent(context, planned, new Map([['pier.mp4', 4]]), result)).toEqual([]);
  expect(result).toMatchObject({ markedUploaded: ['pier.mp4'], alreadyInFtp: [] });
});
