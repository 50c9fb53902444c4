/* All around the program: the stand-ins, the line to them, and a data folder that knows their logins. */
import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { addWorkspace } from '../../server/services/sources/workspaces';
import { closeDatabase, initDatabase } from '../../server/services/storage/database';
import { runMigrations } from '../../server/services/storage/migrate';
import { allMigrations } from '../../server/services/storage/migrations';
import { setSetting } from '../../server/services/storage/settings';
import { seededRandom } from '../stand-ins/bad-line';
import { freePort, installOllamaScript } from '../stand-ins/models/ollama-script';
import { startStandIns } from '../stand-ins/starter';
import { createLine } from './line';

export type World = Awaited<ReturnType<typeof createWorld>>;

/** More than twenty, or Pond5 would not take the file. */
export const KEYWORDS =
  `harbour sunset boat fishing sea golden sky calm evening coast water pier rope net wave
  cloud light travel village bay shore anchor sail horizon`.split(/\s+/);

const MODEL_REPLY = [
  'SUBJECT: Golden harbour at sunset',
  'DESCRIPTION: Fishing boats rest in a calm harbour under a golden evening sky.',
  `KEYWORDS: ${KEYWORDS.map((word, at) => `${at + 1}:${word}`).join(', ')}`,
].join('\n');

const AGENCIES = ['adobe', 'shutterstock', 'getty', 'pond5', 'depositphotos', 'dreamstime'] as const;

export async function createWorld(seed: number) {
  const folder = mkdtempSync(join(tmpdir(), 'corvalo-endurance-'));
  const library = join(folder, 'Photos');
  mkdirSync(library);
  mkdirSync(join(folder, 'tmp'));
  Object.assign(process.env, { APPDATA: folder, CVO_NOMINATIM_URL: '' });
  runMigrations(initDatabase(), allMigrations);

  const beside = await startStandIns([...AGENCIES, 'sftp', 'model'], { isLean: false });
  const { adobe, shutterstock, pond5, depositphotos, dreamstime, model } = beside.standIns;
  // Its first session is a word that any log may hold.
  adobe.endSession();
  await beside.signIn();
  // As the real ones, they list a file a while after it came: the time in which a second copy would go unseen.
  Object.assign(adobe.state.delays, { listing: 2, review: 1 });
  Object.assign(shutterstock.state.delays, { arrival: 1, reviewList: 1 });
  pond5.state.delays.hiddenReads = 1;
  depositphotos.state.delays.hiddenReads = 1;
  dreamstime.state.listingsToIngest = 2;

  const line = createLine();
  const ollama = await installOllamaScript(join(folder, 'bin'), { reply: MODEL_REPLY });
  const apiKey = `sk-${randomUUID()}`;
  Object.assign(model.state, { apiKey, reply: () => sleep(700, MODEL_REPLY) });
  const port = await freePort();
  const settings = {
    remotePort: `${port}`,
    httpsEnabled: '0',
    recordAgencyReplies: '1',
    debugLogVerbose: '1',
    debugLogTags: '',
    defaultCountry: 'Norway',
    aiProvider: 'api',
    aiApiUrl: await line.through(model.apiUrl),
    aiApiKey: apiKey,
    aiKeywordsMin: '21',
    ollamaUrl: ollama.url,
  };
  for (const [key, value] of Object.entries(settings)) setSetting(key, value);
  addWorkspace(library);
  closeDatabase();

  const random = seededRandom(seed);
  const began = Date.now();
  return {
    ...beside.standIns,
    folder,
    library,
    line,
    ollama,
    address: `http://127.0.0.1:${port}`,
    destinationId: beside.destinationIds.sftp as string,
    environment: {
      ...process.env,
      ENDURANCE_RUN: folder,
      PATH: ollama.searchPath,
      TMPDIR: join(folder, 'tmp'),
      CVO_SMOKE_HOST_RESOLVER_RULES: await line.through(process.env.CVO_SMOKE_HOST_RESOLVER_RULES ?? ''),
    },
    random,
    pick: <Item>(items: readonly Item[]): Item | undefined => items[Math.floor(random() * items.length)],
    say: (text: string) =>
      console.log(
        `${new Date().toISOString().slice(11, 23)} ${Math.round((Date.now() - began) / 1000)}s ${text}`,
      ),
    async close() {
      line.close();
      initDatabase();
      await beside.close();
      closeDatabase();
    },
  };
}
