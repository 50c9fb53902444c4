import { existsSync, mkdirSync, mkdtempSync, statSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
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
export const hasOtherDrive = existsSync(IN_MEMORY) && statSync(IN_MEMORY).dev !== statSync(tmpdir()).dev;

/** Runs the real server for the tests of a file, on workspaces of their own. */
export function runLibraryServer(): void {
  beforeAll(async () => {
    running = await createServer({ port: 0 });
    base = `http://127.0.0.1:${running.port}`;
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
      await rm(path, { recursive: true, force: true, maxRetries: 5 });
    }
  });
}

export const JSON_HEADERS = { 'Content-Type': 'application/json' };
export const call = (path: string, init?: RequestInit) => fetch(base + path, init);
export const get = (path: string, query: Record<string, string>, headers?: Record<string, string>) =>
  call(`${path}?${new URLSearchParams(query)}`, { headers });

export const post = (path: string, body: object) =>
  read(call(path, { method: 'POST', headers: JSON_HEADERS, body: JSON.stringify(body) }));

export async function read(request: Promise<Response>): Promise<[status: number, body: unknown]> {
  const response = await request;
  return [response.status, await response.json()];
}

export const at = (...parts: string[]) => join(library, ...parts);
export const refusal = (code: string) => ({ error: expect.objectContaining({ code }) });
/** A whole answer that refuses. */
export const refused = (status: number, code: string, message: unknown = expect.any(String)) => [
  status,
  { error: { code, message } },
];

export function makeFolder(...parts: string[]): string {
  mkdirSync(at(...parts), { recursive: true });
  return at(...parts);
}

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

export const flagsOf = (path: string) =>
  getDb()
    .prepare(
      'SELECT commercial, editorial, ai_generated, illustration FROM folder_flags WHERE folder_path = ?',
    )
    .raw()
    .get(path);
