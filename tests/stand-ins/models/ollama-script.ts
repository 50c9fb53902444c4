import { spawn } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { build } from 'esbuild';
import { findFreePort } from '../../../desktop/start/free-port';
import type { ModelState } from './model-server';

interface OllamaScriptOptions extends Partial<Pick<ModelState, 'models' | 'pullError'>> {
  reply?: string;
  /** Where it listens unless OLLAMA_HOST says otherwise. A free port unless given. */
  port?: number;
  /** The one that `startForeign` starts lists its models, but answers every question with a crash. */
  foreignCrashes?: boolean;
  /** Runs, but never listens. */
  silent?: boolean;
}

/**
 * Puts a program named `ollama` into the folder, whose `serve` runs the model server. With `searchPath` as its PATH
 * Corvalo finds it; in the pinned Ollama's folder it is that one.
 */
export async function installOllamaScript(folder: string, options: OllamaScriptOptions = {}) {
  const port = options.port ?? (await freePort());
  const program = join(folder, 'ollama');
  const journal = join(folder, 'ollama-starts.log');
  const { outputFiles } = await build({
    stdin: {
      resolveDir: import.meta.dirname,
      contents: `
        import { appendFileSync } from 'node:fs';
        import { startModelServer } from './model-server';
        const { silent, foreignCrashes, ...state } = ${JSON.stringify(options)};
        if (process.argv[2] !== 'serve') process.exit(1);
        const crash = { status: 500, body: { error: 'llama runner process has terminated' } };
        if (foreignCrashes && process.argv[3]) state.fault = ({ path }) => (path === '/api/chat' ? crash : undefined);
        process.title = 'ollama';
        appendFileSync(${JSON.stringify(journal)}, process.pid + '\\n');
        if (silent) setInterval(() => {}, 60000);
        else startModelServer(state, Number(process.env.OLLAMA_HOST?.split(':').at(-1) || ${port}));`,
    },
    banner: { js: `#!${process.execPath}` },
    bundle: true,
    platform: 'node',
    write: false,
  });
  mkdirSync(folder, { recursive: true });
  writeFileSync(program, outputFiles[0]!.text, { mode: 0o755 });

  return {
    port,
    url: `http://127.0.0.1:${port}`,
    searchPath: `${folder}${delimiter}${process.env.PATH}`,
    /** The process ids of all its starts so far. */
    starts: () => (existsSync(journal) ? readFileSync(journal, 'utf8').trim().split('\n').map(Number) : []),
    /** Starts it as the user would, so that Corvalo finds a foreign Ollama. The caller ends it. */
    startForeign: () => spawn(program, ['serve', 'foreign'], { stdio: 'ignore' }),
  };
}

/** Below those that the system hands out: the next server or connection of another test could be given one of them. */
export async function freePort(): Promise<number> {
  const port = randomInt(12_000, 32_000);
  return (await findFreePort(port)) === port ? port : freePort();
}
