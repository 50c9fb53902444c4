import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { build } from 'esbuild';

export interface KillableServer {
  process: ChildProcess;
  port: number;
  kill(): Promise<void>;
}

/** A server in a process of its own, on the library below `home`. `contents` starts it, and first sends its port. */
export async function startKillableServer(home: string, contents: string): Promise<KillableServer> {
  const outfile = `dist/server/killable-${process.pid}.js`;
  await build({
    stdin: { contents, resolveDir: '.' },
    outfile,
    bundle: true,
    packages: 'external',
    platform: 'node',
    format: 'esm',
  });
  const env = { ...process.env, HOME: home, USERPROFILE: home, APPDATA: home, XDG_CONFIG_HOME: home };
  const server = spawn(process.execPath, [outfile], { env, stdio: ['ignore', 'ignore', 'inherit', 'ipc'] });
  const [port] = await once(server, 'message');
  rmSync(outfile, { force: true });
  return {
    process: server,
    port,
    async kill() {
      if (server.kill('SIGKILL')) await once(server, 'exit');
    },
  };
}
