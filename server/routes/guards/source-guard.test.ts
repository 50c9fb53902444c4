import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Context } from 'koa';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { isInsideWorkspace } from '../../services/sources/workspace-path';
import { addWorkspace, invalidateSourceRoots, removeWorkspace } from '../../services/sources/workspaces';
import { closeDatabase } from '../../services/storage/database';
import { guardSource, guardSources } from './source-guard';

let folder: string;
let here: string;
let away: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-guard-'));
  openMemoryDatabase();
  here = join(folder, 'Here');
  away = join(folder, 'Here', 'Away');
  mkdirSync(here);
  addWorkspace(here);
  addWorkspace(away);
  invalidateSourceRoots();
});

afterEach(() => {
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
});

const request = () => ({}) as Context;

test('lets paths pass whose workspace is there, and those outside every workspace', async () => {
  const ctx = request();
  expect(await guardSource(ctx, join(here, 'gone', 'a.jpg'), { fresh: true })).toBe('continue');
  expect(await guardSources(ctx, [here, join(folder, 'x'), '/elsewhere'])).toBe('continue');
  expect(await guardSources(ctx, [])).toBe('continue');
  expect(ctx).toEqual({});
});

test('one path in a workspace that is away refuses the whole list, without naming the path', async () => {
  const refusal = {
    status: 503,
    body: {
      error: {
        code: 'folders.sourceUnavailable',
        message: 'Source folder unavailable',
        root: away,
        state: 'missing',
      },
    },
  };
  const single = request();
  expect(await guardSource(single, join(away, 'secret.jpg'))).toBe('sent');
  expect(single).toEqual(refusal);
  const list = request();
  expect(await guardSources(list, [join(here, 'a.jpg'), join(away, 'b.jpg')], { fresh: true })).toBe('sent');
  expect(list).toEqual(refusal);
});

test('tells which paths belong to the library', () => {
  const inside = (...parts: string[]) => isInsideWorkspace(join(folder, ...parts));
  expect([inside('Here'), inside('hERE', 'a.jpg'), inside('Here', 'x', '..', 'b.jpg')]).toEqual([
    true,
    true,
    true,
  ]);
  expect([inside('Here2', 'a.jpg'), inside('Here', '..', 'a.jpg'), inside()]).toEqual([false, false, false]);
  removeWorkspace(here);
  removeWorkspace(away);
  expect(inside('Here')).toBe(false);
  addWorkspace('/');
  expect(inside('Here2', 'a.jpg')).toBe(true);
});
