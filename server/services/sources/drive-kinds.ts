import { execFileConsole } from '../../lib/process-gateway';
import {
  type DriveKind,
  type DriveTable,
  driveRootKey,
  isPlaceableRoot,
  kindOfRoot,
  parseMountTable,
  parseWindowsDriveList,
  WINDOWS_DRIVE_LIST_COMMAND,
} from './drive-table';

/**
 * Knows which workspace roots lie on a network drive. A share that dropped can hang a file-system call for
 * half a minute, while a local disk that answers late is only busy, and the source probe treats them
 * differently. The kinds come from the system's table of drives; reading it once is a pass. Passes are rare:
 * each starts a program. Nothing here fails towards its callers or keeps the process alive.
 */

/** The longest that a probe waits for a pass. */
const DRIVE_KIND_WAIT_MS = 2000;
const DRIVE_KIND_PASS_TIMEOUT_MS = 5000;
const DRIVE_KIND_REPASS_MIN_MS = 30_000;
const DRIVE_KIND_REPASS_MAX_MS = 300_000;
/** So many failed passes in a row end the re-passes, until the workspaces change or a lost root is back. */
const DRIVE_KIND_MAX_FAILURES = 3;

export interface DriveKinds {
  /** Starts the first pass without waiting for it. Before this call every root is "unknown". */
  startDriveKinds(): void;
  driveKindOf(root: string): DriveKind;
  /** Whether the last probe of the root found it missing or not mounted. */
  isRootAbsent(root: string): boolean;
  /** Ends with the running pass, or after `DRIVE_KIND_WAIT_MS`; nothing when no pass could help. */
  driveKindWait(root: string): Promise<void> | undefined;
  /** Tells the outcome of a probe: a root that went away may come back as another kind of drive. */
  noteRootSettled(root: string, isAbsent: boolean): void;
  /** To be called when the set of workspaces changed. */
  invalidateDriveKinds(): void;
}

/** Starts a console program; the callback comes once, with a failure or with what the program printed. */
export type RunTool = (
  program: string,
  args: string[],
  options: { timeout: number },
  done: (error: Error | null, stdout: string) => void,
) => { kill(): unknown };

interface PassCommand {
  program: string;
  args: string[];
  /** Nothing when the output names no drive at all. */
  readTable(stdout: string): DriveTable | undefined;
}

const PASS_COMMANDS: Partial<Record<NodeJS.Platform, PassCommand>> = {
  win32: {
    program: 'powershell',
    args: ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_DRIVE_LIST_COMMAND],
    readTable(stdout) {
      const drives = parseWindowsDriveList(stdout);
      return drives.size > 0 ? drives : undefined;
    },
  },
  darwin: {
    program: '/sbin/mount',
    args: [],
    readTable(stdout) {
      const mounts = parseMountTable(stdout);
      return mounts.length > 0 ? mounts : undefined;
    },
  },
};

interface Pass {
  generation: number;
  child?: { kill(): unknown };
  deadline?: NodeJS.Timeout;
  waiters: Set<() => void>;
}

export function createDriveKinds(platform: NodeJS.Platform, runTool: RunTool): DriveKinds {
  const command = PASS_COMMANDS[platform];
  let started = false;
  let generation = 0;
  let current: Pass | undefined;
  let table: DriveTable | undefined;
  let rootsChanged = false;
  let lastEndAt = 0;
  let interval = DRIVE_KIND_REPASS_MIN_MS;
  let failures = 0;
  let passAfterCurrent = false;
  // All keyed by root. `seen` holds the roots that each pass places again; `placeAfter` the last pass that
  // may not place a root, because it began before the root went away.
  const known = new Map<string, DriveKind>();
  const seen = new Map<string, string>();
  const absent = new Set<string>();
  const placeAfter = new Map<string, number>();

  function startPass(): void {
    if (!command) return;
    rootsChanged = false;
    generation += 1;
    const pass: Pass = { generation, waiters: new Set() };
    current = pass;
    pass.deadline = setTimeout(() => {
      try {
        pass.child?.kill();
      } catch {
        // It is given up either way.
      }
      finish(pass, undefined);
    }, DRIVE_KIND_PASS_TIMEOUT_MS).unref();
    try {
      const options = { timeout: DRIVE_KIND_PASS_TIMEOUT_MS };
      pass.child = runTool(command.program, command.args, options, (error, stdout) => {
        finish(pass, error ? undefined : command.readTable(stdout));
      });
    } catch {
      finish(pass, undefined);
    }
  }

  /** A failed pass changes no kind: what was learned stays. */
  function finish(pass: Pass, result: DriveTable | undefined): void {
    if (pass !== current) return;
    current = undefined;
    clearTimeout(pass.deadline);
    lastEndAt = Date.now();
    if (result) {
      failures = 0;
      table = result;
      placeSeenRoots(pass.generation);
    } else {
      failures += 1;
    }
    for (const wake of pass.waiters) wake();
    if (passAfterCurrent) {
      passAfterCurrent = false;
      startPass();
    }
  }

  function placeSeenRoots(passGeneration: number): void {
    for (const [key, root] of seen) {
      if ((placeAfter.get(key) ?? 0) >= passGeneration) continue;
      placeAfter.delete(key);
      const isNew = !known.has(key);
      if (learn(key, root) && isNew) interval = DRIVE_KIND_REPASS_MIN_MS;
    }
  }

  /** A root that the table does not list keeps the kind it has. */
  function learn(key: string, root: string): boolean {
    const kind = kindOfRoot(root, platform, table);
    if (kind === 'unknown') return false;
    known.set(key, kind);
    return true;
  }

  function maybeStartPass(): void {
    if (current) return;
    if (rootsChanged) {
      startPass();
    } else if (failures < DRIVE_KIND_MAX_FAILURES && Date.now() - lastEndAt >= interval) {
      interval = Math.min(interval * 2, DRIVE_KIND_REPASS_MAX_MS);
      startPass();
    }
  }

  function driveKindOf(root: string): DriveKind {
    if (!started) return 'unknown';
    if (!isPlaceableRoot(root, platform)) return kindOfRoot(root, platform);
    const key = driveRootKey(root);
    if (!seen.has(key)) {
      seen.set(key, root);
      learn(key, root);
    }
    return known.get(key) ?? 'unknown';
  }

  return {
    driveKindOf,

    startDriveKinds() {
      if (started || !command) return;
      started = true;
      startPass();
    },

    isRootAbsent: (root) => absent.has(driveRootKey(root)),

    driveKindWait(root) {
      if (!started || !isPlaceableRoot(root, platform) || driveKindOf(root) !== 'unknown') return undefined;
      maybeStartPass();
      return current && endOf(current);
    },

    noteRootSettled(root, isAbsent) {
      if (!started) return;
      const key = driveRootKey(root);
      const placeable = isPlaceableRoot(root, platform);
      if (isAbsent) {
        absent.add(key);
        known.delete(key);
        placeAfter.set(key, generation);
        if (placeable) seen.set(key, root);
      } else if (absent.delete(key) && placeable) {
        interval = DRIVE_KIND_REPASS_MIN_MS;
        failures = 0;
        if (current) passAfterCurrent = true;
        else startPass();
      }
    },

    invalidateDriveKinds() {
      if (!started) return;
      rootsChanged = true;
      interval = DRIVE_KIND_REPASS_MIN_MS;
      failures = 0;
    },
  };
}

function endOf(pass: Pass): Promise<void> {
  return new Promise((resolve) => {
    const wake = () => {
      clearTimeout(timer);
      pass.waiters.delete(wake);
      resolve();
    };
    const timer = setTimeout(wake, DRIVE_KIND_WAIT_MS).unref();
    pass.waiters.add(wake);
  });
}

export const driveKinds = createDriveKinds(process.platform, execFileConsole);
export const { startDriveKinds, invalidateDriveKinds } = driveKinds;
