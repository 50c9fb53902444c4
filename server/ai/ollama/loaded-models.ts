/* Ollama keeps a model in memory for minutes unless it is told to let go of it. */
import { isDeepStrictEqual } from 'node:util';
import { httpRequest } from '../../lib/http-client';
import { isBatchActive } from '../core/batch-state';

type Models = { url: string; model: string }[];

/** Auto makes a batch of each photo, and the model would be loaded anew for every one. */
const NEXT_BATCH_MS = 2000;
/** A frozen server would keep the connection open. */
const UNLOAD_TIMEOUT_MS = 30_000;

/** What the last work has used, until it is told to go. */
let loaded: Models = [];
let timer: NodeJS.Timeout | undefined;

/** To be called when AI work ends. Another batch that follows at once finds its model still there. */
export function unloadSoon(used: Models): void {
  // What the user has put another model in the place of only takes up room.
  void unload(loaded.filter((model) => !used.some((one) => isDeepStrictEqual(one, model))));
  loaded = used;
  clearTimeout(timer);
  timer = setTimeout(() => {
    if (!isBatchActive()) void unloadAtOnce();
  }, NEXT_BATCH_MS).unref();
}

/** Also for the end of the program, which may come before the next batch would have. */
export async function unloadAtOnce(): Promise<void> {
  clearTimeout(timer);
  const models = loaded;
  loaded = [];
  await unload(models);
}

/** Nobody hears of a failure: Ollama frees the memory by itself in the end. */
async function unload(models: Models): Promise<void> {
  const requests = models.map(async ({ url, model }) => {
    const answer = await httpRequest(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ model, keep_alive: 0 }),
      timeoutMs: UNLOAD_TIMEOUT_MS,
    });
    await answer.text();
  });
  await Promise.allSettled(requests);
}
