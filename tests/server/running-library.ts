import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect } from 'vitest';
import { createServer, type RunningServer } from '../../server/app';
import { getDb } from '../../server/services/storage/database';

let running: RunningServer;
export let base: string;
/** The workspace of each test, and one on another drive where the system has one in memory. */
export let library: string;
export let otherDrive: string;

const IN_MEMORY = '/dev/shm';

/** Runs the real server for the tests of a file, on workspaces of their own. */
export function runLibraryServer(): void {
  beforeAll(async () => {
    running = await createServer({ port: 0 });
    base = `http://127.0.0.1:${await running.listening}`;
  });

  afterAll(() => running.shutdown());

  beforeEach(async () => {
    library = mkdtempSync(join(tmpdir(), 'corvalo-files-'));
    otherDrive = mkdtempSync(join(existsSync(IN_MEMORY) ? IN_MEMORY : tmpdir(), 'corvalo-files-'));
    for (const path of [library, otherDrive]) await post('/api/workspaces', { path });
  });

  afterEach(async () => {
    for (const path of [library, otherDrive]) {
      await call('/api/workspaces', {
        method: 'DELETE',
        headers: JSON_HEADERS,
        body: JSON.stringify({ path }),
      });
      rmSync(path, { recursive: true, force: true });
    }
  });
}

export const JSON_HEADERS = { 'Content-Type': 'application/json' };
export const call = (path: string, init?: RequestInit) => fetch(base + path, init);
export const get = (path: string, query: Record<string, string>, headers?: Record<string, string>) =>
  call(`${path}?${new URLSearchParams(query)}`, { headers });

export async function post(path: string, body: object): Promise<[number, unknown]> {
  const response = await call(path, { method: 'POST', headers: JSON_HEADERS, body: JSON.stringify(body) });
  return [response.status, await response.json()];
}

export const at = (...parts: string[]) => join(library, ...parts);
export const refusal = (code: string) => ({ error: expect.objectContaining({ code }) });

export function write(path: string, content = path): string {
  writeFileSync(path, content);
  return path;
}

export function rememberTitle(path: string, title: string): void {
  getDb()
    .prepare('INSERT INTO image_metadata (file_path, file_mtime, title) VALUES (?, 1, ?)')
    .run(path, title);
}

export const titleOf = (path: string) =>
  getDb().prepare('SELECT title FROM image_metadata WHERE file_path = ?').pluck().get(path);
