import { afterEach, beforeEach, expect, it } from 'vitest';
import type { FtpDestination } from '../../../common/agencies/deliveries/destinations';
import { MASKED_SENTINEL } from '../../../common/settings-defaults';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { recordDestinationUploads } from '../../services/status-controller/upload-records';
import { closeDatabase, getDb } from '../../services/storage/database';
import { getSetting, setSetting } from '../../services/storage/settings';
import { csvRemoteName } from './csv-step';
import {
  countRecords,
  createDestination,
  deleteDestination,
  getDestination,
  getDestinationPassword,
  readDestinations,
  readMaxRuns,
  saveUploadPrefs,
  updateDestination,
} from './store';

const FORM = { name: ' NAS ', protocol: 'ftp', host: 'nas', port: 21, username: ' jane ', password: '  ' };
let nas: FtpDestination;

beforeEach(() => {
  openMemoryDatabase();
  createDestination(FORM);
  nas = readDestinations()[0] as FtpDestination;
});
afterEach(() => closeDatabase());

it.each([
  ['name', ['', 'nas', 'x'.repeat(41), 'a\nb', 7]],
  ['protocol', ['FTP', undefined]],
  ['host', ['', 'ftp://nas', 'nas:21', 'my nas']],
  ['port', ['21', 0, 65536, 2.5]],
  ['username', [' ', 'jane\r\nDELE a']],
  ['password', [undefined, '', MASKED_SENTINEL, `${MASKED_SENTINEL}x`, 'a\n']],
  ['parallelUploads', [0, 17, 2.5, null]],
])('refuses a bad %s', (field, values) => {
  for (const value of values) {
    expect(createDestination({ ...FORM, name: 'Other', [field]: value })).toEqual({ ok: false, field });
  }
  expect(readDestinations()).toEqual([nas]);
});

it('keeps in an edit what the form leaves out', () => {
  expect(nas).toMatchObject({ name: 'NAS', username: 'jane', parallelUploads: 2 });
  updateDestination(nas, { ...FORM, parallelUploads: 5, password: 'new' });
  const upload = { folder: '/', files: [], remoteDir: '/in' };
  const current = () => getDestination(nas.id) as FtpDestination;
  saveUploadPrefs(current(), { ...upload, csv: { format: '123rf' } });
  saveUploadPrefs(current(), { ...upload, csv: null });
  updateDestination(current(), { ...FORM, name: 'nas', password: MASKED_SENTINEL });
  expect(current()).toEqual({
    ...nas,
    name: 'nas',
    parallelUploads: 5,
    lastFolder: '/in',
    csv: { on: false, format: '123rf' },
  });
  expect(getDestinationPassword(nas.id)).toBe('new');
});

it('reads what is left of a damaged list', () => {
  setSetting('ftpDestinations', JSON.stringify([null, { id: 'short' }, { ...nas, parallelUploads: 0 }]));
  expect(readDestinations()).toEqual([nas]);
  setSetting('ftpDestinations', '{');
  expect(readDestinations()).toEqual([]);
});

it('deletes entry, password and records together or not at all', () => {
  const left = () => [readDestinations().length, getDestinationPassword(nas.id), countRecords(nas.id)];
  recordDestinationUploads(nas.id, '/shoot', ['a.jpg', 'b.jpg']);
  getDb().exec("CREATE TRIGGER jam BEFORE DELETE ON untracked_uploads BEGIN SELECT RAISE(ABORT, 'jam'); END");
  expect(() => deleteDestination(nas.id)).toThrow('jam');
  expect(left()).toEqual([1, '  ', 2]);
  getDb().exec('DROP TRIGGER jam');
  expect(deleteDestination(nas.id)).toBe(2);
  expect(left()).toEqual([0, null, 0]);
  expect(getSetting('ftpDestRetiredIds')).toBe(nas.id);
});

it.each([
  ['', 3],
  ['2.5', 3],
  ['-4', 1],
  ['12', 10],
  [' 5 ', 5],
])('reads the run limit "%s" as %i', (text, limit) => {
  setSetting('ftpDestMaxRuns', text);
  expect(readMaxRuns()).toBe(limit);
});

it.each([
  ['D:\\', 'cvo'],
  ['/photos/海邊', 'cvo'],
  ['/photos/_Rome _ (day 2)/', 'Rome_day_2'],
])('names the CSV of %s', (folder, base) => {
  expect(csvRemoteName(folder, '123rf', new Date(2025, 0, 2, 3, 4, 5))).toBe(
    `${base}_123rf_2025-01-02_030405.csv`,
  );
});
