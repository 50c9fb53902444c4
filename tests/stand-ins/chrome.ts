import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import tls from 'node:tls';
import { findChrome } from '../../server/lib/chrome';
import { standInCertificate } from './certificate';
import { startDisplay } from './display';
import { type StandInPorts, standInEnvironment } from './resolver';

/** Looked for once: later `CVO_CHROME` names the script of an earlier test, which is gone. */
let realChrome: ReturnType<typeof findChrome> | undefined;

/**
 * The real Chrome, made to trust the stand-ins and to reach nothing else, with a screen for its windows. Give
 * `environment` to a Corvalo, or assign it to `process.env`.
 */
export async function prepareChrome(ports: StandInPorts, { hasScreen = false } = {}) {
  const { spki } = await standInCertificate();
  const folder = mkdtempSync(join(tmpdir(), 'stand-in-chrome-'));
  const script = join(folder, 'chrome');
  const starts = join(folder, 'starts');
  realChrome ??= findChrome();
  const lines = [
    '#!/bin/sh',
    `echo "$$ $*" >> '${starts}'`,
    `exec '${realChrome}' --ignore-certificate-errors-spki-list=${spki} --no-proxy-server "$@"`,
  ];
  writeFileSync(script, `${lines.join('\n')}\n`, { mode: 0o755 });
  /** By their place among the starts: the system soon gives their numbers to others. */
  const ended = new Set<number>();
  const reset = () => {
    writeFileSync(starts, '');
    ended.clear();
  };
  reset();
  const display = process.platform === 'linux' && !hasScreen ? await startDisplay() : undefined;

  const launches = () =>
    [...readFileSync(starts, 'utf8').matchAll(/^(\d+) (.*)$/gm)].map(([, pid, switches = '']) => ({
      pid: Number(pid),
      mode: switches.includes('--headless') ? 'headless' : 'visible',
    }));
  const running = () =>
    launches().filter(({ pid }, at) => {
      if (!isAlive(pid)) ended.add(at);
      return !ended.has(at);
    });

  return {
    environment: {
      ...(await standInEnvironment(ports)),
      CVO_CHROME: script,
      ...(display && { DISPLAY: display.name }),
    },
    /** Of every Chrome that was started, in order. */
    modes: () => launches().map(({ mode }) => mode),
    running,
    /** As when the user closes the window: Chrome ends in good order. */
    closeWindow() {
      for (const { pid, mode } of running()) if (mode === 'visible') process.kill(pid, 'SIGINT');
    },
    reset,
    close() {
      display?.program.kill();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** For `httpRequest` in the test's own process, which was started before the certificate was made. */
export async function trustStandInsHere(): Promise<void> {
  const { cert } = await standInCertificate();
  const create = tls.createSecureContext;
  tls.createSecureContext = (options) => create({ ca: cert, ...options });
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
