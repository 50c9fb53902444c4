import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DEFAULT_ENTRY_ID, entryById, entryFiles, filePath } from '../../../server/ai/llamacpp/catalogue';
import { PINNED_LLAMACPP_TAG, type RuntimeManifest } from '../../../server/ai/llamacpp/runtime';
import { getAppDataDir } from '../../../server/lib/app-data-dir';
import type { RouterScript } from './llamacpp-router.mjs';

/** The text of a `llama-server`. It names Node itself: through `env` the process would change its name. */
export const ROUTER_PROGRAM = `#!${process.execPath}
import(${JSON.stringify(new URL('./llamacpp-router.mjs', import.meta.url).href)});
`;

interface RouterRequest {
  pid: number;
  /** "POST /models/load" and the like, or "START" with the command line as its body. */
  route: string;
  body?: unknown;
}

/**
 * Makes a data folder look as if llama.cpp and these models had been downloaded. Corvalo starts the router itself,
 * on its one fixed port: only one test file at a time can use it there.
 */
export function installLlamacppStandIn({
  dataDir = getAppDataDir(),
  entries = [DEFAULT_ENTRY_ID],
  script = {} as RouterScript,
} = {}) {
  const tag = PINNED_LLAMACPP_TAG;
  const asset = `llama-${tag}-bin-macos-x64.tar.gz`;
  const folder = join(dataDir, `llamacpp-${tag}-${asset}`);
  const executable = join(folder, 'llama-server');
  const manifest: RuntimeManifest = {
    tag,
    asset,
    backend: 'CPU',
    serverSha256: createHash('sha256').update(ROUTER_PROGRAM).digest('hex'),
    totalVramMiB: null,
    freeVramMiBAtProvision: null,
  };
  mkdirSync(folder, { recursive: true });
  writeFileSync(executable, ROUTER_PROGRAM, { mode: 0o755 });
  writeFileSync(join(folder, 'runtime-manifest.json'), JSON.stringify(manifest));

  const standIn = {
    asset,
    folder,
    executable,
    /** Replaces what the router does, also while it runs. */
    play(next: RouterScript): void {
      writeFileSync(join(folder, 'stand-in.next'), JSON.stringify(next));
      renameSync(join(folder, 'stand-in.next'), join(folder, 'stand-in.json'));
    },
    /** Files of the right size that take no space. */
    addModel(id: string): void {
      for (const file of entryFiles(entryById(id)!)) {
        const path = filePath(file, join(dataDir, 'llamacpp-models'));
        mkdirSync(dirname(path), { recursive: true });
        writeFileSync(path, '');
        truncateSync(path, file.bytes);
      }
    },
    /** What the routers of this folder were asked: everything, or one route. */
    journal(route?: string): RouterRequest[] {
      const path = join(folder, 'journal.jsonl');
      const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : [];
      const requests = lines.map((line) => JSON.parse(line) as RouterRequest);
      return requests.filter((request) => route === undefined || request.route === route);
    },
  };
  standIn.play(script);
  for (const id of entries) standIn.addModel(id);
  return standIn;
}
