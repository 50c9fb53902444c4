import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Agent, fetch } from 'undici';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { type FrontDoor, openFrontDoor } from './front-door';

let page: string;
let door: FrontDoor;
const agent = new Agent({ connect: { rejectUnauthorized: false } });
const ask = (path: string, init = {}) =>
  fetch(`https://127.0.0.1:${door.port}${path}`, { dispatcher: agent, ...init });

beforeEach(async () => {
  page = mkdtempSync(join(tmpdir(), 'corvalo-door-'));
  writeFileSync(join(page, 'opening.html'), 'one moment');
  writeFileSync(join(page, 'index.html'), 'the page');
  door = await openFrontDoor({ port: 0, staticDir: page });
});

afterEach(async () => {
  await door.close();
  rmSync(page, { recursive: true });
});

it('answers the opening page at once, and everything else when the server is there', async () => {
  const early = ask('/api/notes', { method: 'POST', body: 'kept' }).then((answer) => answer.text());
  expect(await (await ask('/opening.html')).text()).toBe('one moment');
  expect(await Promise.race([early, 'waiting'])).toBe('waiting');

  door.answerWith(async (request, response) => {
    const parts = await request.toArray();
    response.end(`${request.url}: ${Buffer.concat(parts)}`);
  });
  expect(await early).toBe('/api/notes: kept');
  expect(await (await ask('/opening.html')).text()).toBe('/opening.html: ');
});

it('says when its port is taken', async () => {
  await expect(openFrontDoor({ port: door.port, staticDir: page })).rejects.toThrow('EADDRINUSE');
});
