import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import tls from 'node:tls';
import { findChrome } from '../../server/lib/chrome';
import { isProgram } from '../../server/lib/is-program';
import { standInCertificate } from './certificate';
import { startDisplay } from './display';
import { type StandInPorts, standInEnvironment } from './resolver';

/** Looked for at once: later `CVO_CHROME` names the script of an earlier test, which is gone. */
const realChrome = findChrome();

/** Debian's Chromium without its parts for windows. The command of that name is a script: to end it ends no browser. */
const SHELL = '/usr/lib/chromium/chromium-headless-shell';

/** For browsers that nobody sees: where it is installed, one that starts at half the cost. */
export const hiddenChrome = !process.env.CVO_CHROME && isProgram(SHELL) ? SHELL : realChrome;

/**
 * The real Chrome, made to trust the stand-ins and to reach nothing else, with a screen for its windows. Give
 * `environment` to a Corvalo, or assign it to `process.env`. With `isLean`, what is hidden costs less.
 */
export async function prepareChrome(ports: StandInPorts, { hasScreen = false, isLean = false } = {}) {
  const { spki } = await standInCertificate();
  const folder = mkdtempSync(join(tmpdir(), 'stand-in-chrome-'));
  const script = join(folder, 'chrome');
  const starts = join(folder, 'starts');
  const trust = `--ignore-certificate-errors-spki-list=${spki} --no-proxy-server`;
  // The switch saves a process. It stands behind all others, for the last of its kind counts.
  const lean = `exec '${hiddenChrome}' ${trust} "$@" --enable-features=NetworkServiceInProcess2`;
  const lines = [
    '#!/bin/sh',
    `echo "$$ $*" >> '${starts}'`,
    ...(isLean ? [`case "$*" in *--headless*) ${lean} ;; esac`] : []),
    `exec '${realChrome}' ${trust} "$@"`,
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
      ...(display && { DISPLAY: display.name, XDG_SESSION_TYPE: 'x11' }),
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
