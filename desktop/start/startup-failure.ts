import { mkdirSync, writeFileSync } from 'node:fs';
import { arch, platform, release, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { damagedLibraryText } from '../../server/lib/error-text';
import type { Logger } from '../../server/lib/logger/types';
import { STARTUP_LOG_FILENAME, TMPDIR_FALLBACK_FILENAME } from '../debug-log-export';

interface StartupFailure {
  name: string;
  message: string;
  stack?: string;
}

type GlobalFailureKind = 'uncaughtException' | 'unhandledRejection';

export interface FailureNetDeps {
  appVersion(): string;
  /** The installed browser that shows the window, with its version. */
  browserVersion(): string | undefined;
  /** Throws while it is not known. */
  logFolder(): string;
  dataFolder(): string;
  /** Where users report failures. A build may have none. */
  supportAddress?: string;
  /** Settles when the user has read it. */
  showError(title: string, text: string): Promise<void>;
  quit(): void;
}

/**
 * Where the process's failures go. Until the page has loaded for the first time they are loud: written down,
 * shown once, and the program ends. Afterwards they are logged and it runs on.
 */
export function createFailureNets(deps: FailureNetDeps) {
  let startupComplete = false;
  let isReported = false;
  let getShellLogger: (() => Logger) | undefined;

  const tryGetShellLogger = (): Logger | undefined => {
    try {
      return getShellLogger?.();
    } catch {
      return undefined;
    }
  };

  const handleStartupFailure = async (thrown: unknown): Promise<void> => {
    if (isReported) return;
    isReported = true;
    const failure = normalizeFailure(thrown);
    const details = saveReport(failure, deps);
    const advice = adviceFor(thrown, deps.dataFolder());
    const text = [`${failure.name}: ${failure.message}`, advice, details].filter(
      (part) => part !== undefined,
    );
    await deps.showError('Corvalo failed to start', text.join('\n\n')).catch(() => {});
    deps.quit();
  };

  const logRuntimeFailure = (kind: GlobalFailureKind, thrown: unknown): void => {
    const { message, stack } = normalizeFailure(thrown);
    logSafely(tryGetShellLogger(), 'error', `${kind}: ${message}`, { op: 'lifecycle', kind, stack });
  };

  return {
    setLoggerAccessor: (accessor: () => Logger) => {
      getShellLogger = accessor;
    },
    /** True only for the call that ends the start-up. */
    markStartupComplete: () => {
      const isFirst = !startupComplete;
      startupComplete = true;
      return isFirst;
    },
    handleStartupFailure,
    routeGlobalFailure: (kind: GlobalFailureKind, thrown: unknown) => {
      if (startupComplete) logRuntimeFailure(kind, thrown);
      else handleStartupFailure(thrown);
    },
    handleRenderProcessGone: ({ reason, exitCode }: { reason: string; exitCode: number }) => {
      const context = { op: 'window', reason, exitCode };
      logSafely(tryGetShellLogger(), levelForReason(reason), `renderer process gone: ${reason}`, context);
    },
  };
}

export type FailureNets = ReturnType<typeof createFailureNets>;

/** Sends what nobody caught to the nets. A development run keeps Node's own report in the terminal. */
export function registerProcessHandlers(nets: FailureNets): void {
  process.on('uncaughtException', (error) => nets.routeGlobalFailure('uncaughtException', error));
  process.on('unhandledRejection', (reason) => nets.routeGlobalFailure('unhandledRejection', reason));
}

function normalizeFailure(thrown: unknown): StartupFailure {
  if (!(thrown instanceof Error)) return { name: 'Error', message: String(thrown) };
  const { name, message, stack } = thrown;
  return { name: name || 'Error', message, ...(stack && { stack }) };
}

function levelForReason(reason: string): 'info' | 'warn' | 'error' {
  if (reason === 'clean-exit') return 'info';
  return reason === 'killed' || reason === 'abnormal-exit' ? 'warn' : 'error';
}

function buildStartupLogEntry(
  { name, message, stack }: StartupFailure,
  { appVersion, browserVersion }: { appVersion: string; browserVersion: string },
): string {
  const lines = [
    `Timestamp: ${new Date().toISOString()}`,
    `App version: ${appVersion}`,
    `Browser: ${browserVersion}`,
    `Node.js: ${process.versions.node}`,
    `Platform: ${platform()}`,
    `Arch: ${arch()}`,
    `OS release: ${orUnknown(release)}`,
    `Error name: ${name}`,
    `Error message: ${message}`,
    `Error stack: ${stack ?? '(no stack)'}`,
  ];
  return lines.map((line) => `${line}\n`).join('');
}

const MAY_NOT_WRITE = new Set(['SQLITE_READONLY', 'SQLITE_CANTOPEN', 'EACCES', 'EPERM', 'EROFS']);

/** What the user can do about the failures that are not the program's own. */
function adviceFor(thrown: unknown, dataFolder: string): string | undefined {
  const damage = damagedLibraryText(thrown, dataFolder);
  if (damage) return damage;
  const code = thrown instanceof Error ? (thrown as NodeJS.ErrnoException).code : undefined;
  if (code?.startsWith('SQLITE_IOERR') || code === 'EIO') {
    return `The disk with Corvalo's data folder is full or failing. Free some space, or copy this folder to another disk: ${dataFolder}`;
  }
  if (code === 'SQLITE_FULL' || code === 'ENOSPC')
    return 'The disk is full. Free some space and start again.';
  if (code === 'EADDRINUSE') return 'Another program has just taken the port. Please start Corvalo again.';
  if (code === 'ERR_DLOPEN_FAILED' && process.platform === 'win32') {
    return 'If Windows has blocked a part of Corvalo, switch off Smart App Control (Windows Security → App & browser control).';
  }
  if (code && MAY_NOT_WRITE.has(code)) {
    return `Corvalo is not allowed to write to its data folder. Check who owns it and its files: ${dataFolder}`;
  }
  return undefined;
}

/** Writes the report and says where it is. */
function saveReport(failure: StartupFailure, deps: FailureNetDeps): string {
  const address = deps.supportAddress;
  try {
    const file = resolveStartupLogPath(deps.logFolder);
    const appVersion = orUnknown(deps.appVersion);
    const browserVersion = orUnknown(deps.browserVersion);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, buildStartupLogEntry(failure, { appVersion, browserVersion }));
    return `Details saved to: ${file}${address ? `\n\nPlease report this at: ${address}` : ''}`;
  } catch {
    return address
      ? `Diagnostic log could not be written. Please copy this message and report it at: ${address}`
      : 'Diagnostic log could not be written.';
  }
}

function resolveStartupLogPath(logFolder: () => string): string {
  try {
    return join(logFolder(), STARTUP_LOG_FILENAME);
  } catch {
    return join(tmpdir(), TMPDIR_FALLBACK_FILENAME);
  }
}

function orUnknown(read: () => string | undefined): string {
  try {
    return read() || 'unknown';
  } catch {
    return 'unknown';
  }
}

/** A failure here would come back into the very net that is reporting. */
function logSafely(
  logger: Logger | undefined,
  level: 'info' | 'warn' | 'error',
  message: string,
  context: Record<string, unknown>,
): void {
  try {
    logger?.[level](message, context);
  } catch {
    // Nobody is left to tell.
  }
}
