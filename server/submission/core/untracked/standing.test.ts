import { resolve } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { insertUntrackedUploads } from '../../../services/status-controller/upload-records';
import { closeDatabase, getDb } from '../../../services/storage/database';
import { noteTransit } from '../same-name/in-transit';
import { type Standing, standingsIn } from './standing';

beforeEach(() => void openMemoryDatabase());
afterEach(closeDatabase);

const FOLDER = resolve('/p');
const DUE = { dueAt: Date.now() + 3_600_000 };
const OVER = { dueAt: Date.now() - 3_600_000 };
const WHOLE = { leftAt: 1 };
const CUT = { leftAt: 1, isDoubtful: true };
const TOLD = { ...CUT, isTold: true };

interface Known {
  /** What left under each name: the file itself, unless it says otherwise. */
  noted?: Record<
    string,
    { dueAt: number; leftAt?: number; isDoubtful?: boolean; isTold?: boolean; of?: string }
  >;
  recordedAs?: string;
  listed?: string[];
}

it.each<[Standing, Known]>([
  ['new', {}],
  ['listed', { listed: ['a.jpg', 'old.jpg'], noted: { 'old.jpg': { ...DUE, ...WHOLE } } }],
  ['renamed', { listed: ['old.jpg'], noted: { 'old.jpg': { ...OVER, ...CUT } } }],
  ['renamed', { listed: ['old.jpg'], recordedAs: 'old.jpg' }],
  ['renamed', { noted: { 'old.jpg': { ...DUE, ...CUT } } }],
  ['on its way', { noted: { 'a.jpg': { ...DUE, ...WHOLE } }, recordedAs: 'a.jpg' }],
  ['doubtful', { noted: { 'a.jpg': { ...DUE, ...TOLD } } }],
  ['marked', { noted: { 'a.jpg': { ...OVER, ...CUT } }, recordedAs: 'a.jpg' }],
  ['marked', { noted: { 'a.jpg': { ...DUE, of: 'another' } }, recordedAs: 'a.jpg' }],
  ['left', { noted: { 'a.jpg': { ...OVER, ...WHOLE } } }],
  ['left', { noted: { 'a.jpg': { ...DUE, of: 'another' }, 'old.jpg': { ...OVER, ...WHOLE } } }],
  ['doubtful', { noted: { 'old.jpg': { ...OVER, ...CUT } } }],
  ['new', { noted: { 'a.jpg': { ...OVER, ...TOLD } } }],
  // The program ended in the middle of its transfer.
  ['new', { noted: { 'a.jpg': OVER } }],
  ['name taken', { noted: { 'a.jpg': { ...DUE, of: 'another' } } }],
  ['new', { noted: { 'a.jpg': { ...OVER, ...WHOLE, of: 'another' } } }],
])('calls a file "%s" after %j', (standing, { noted = {}, recordedAs, listed = [] }) => {
  for (const [name, { of = 'a.jpg', ...note }] of Object.entries(noted)) {
    noteTransit('pond5', name, { name, absPath: resolve(FOLDER, of), ...note });
  }
  if (recordedAs) insertUntrackedUploads(getDb(), 'pond5', [resolve(FOLDER, 'a.jpg')], 'run', [recordedAs]);
  const find = standingsIn('pond5', FOLDER, (name) => listed.includes(name));
  expect(find('a.jpg').standing).toBe(standing);
});
