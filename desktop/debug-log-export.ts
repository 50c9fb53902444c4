import { join } from 'node:path';
import type { DesktopApi } from '../common/desktop-bridge';
import { errorText } from '../server/lib/error-text';
import {
  type buildDebugLogZip,
  type debugLogFileName,
  type previewDebugLog,
  rangeDates,
} from '../server/lib/logger/debug-log-export';

const ALLOWED_DAYS = [1, 3, 7, 14];

/** Where the last failed start was written down: in the logs folder, or before that is known among temporary files. */
export const STARTUP_LOG_FILENAME = 'startup-error.log';
export const TMPDIR_FALLBACK_FILENAME = 'corvalo-startup-error.log';

export interface SaveDialogOptions {
  defaultPath: string;
  filters: { name: string; extensions: string[] }[];
}

export type FolderName = 'logs' | 'temp' | 'desktop' | 'documents' | 'home';

export interface DebugLogIpcDeps<Window extends { isDestroyed(): boolean }> {
  server: {
    previewDebugLog: typeof previewDebugLog;
    buildDebugLogZip: typeof buildDebugLogZip;
    debugLogFileName: typeof debugLogFileName;
  };
  /** Without a window the dialog stands on its own. */
  showSaveDialog(
    options: SaveDialogOptions,
    window?: Window,
  ): Promise<{ canceled: boolean; filePath?: string }>;
  getMainWindow(): Window | null | undefined;
  /** Throws, or gives an empty text, for a folder that the platform cannot name. */
  getFolder(name: FolderName): string;
  files: {
    write(path: string, bytes: Uint8Array): Promise<void>;
    readText(path: string): Promise<string>;
    exists(path: string): boolean;
  };
  app: { version: string; platform: string; arch: string; osRelease: string; language: string };
  now?: () => Date;
}

interface DebugLogIpc {
  preview: DesktopApi['debugLogPreview'];
  save: DesktopApi['debugLogSave'];
}

/** What the page can ask for: a look at the recent log, and a zip of it for support. Neither ever rejects. */
export function createDebugLogIpc<Window extends { isDestroyed(): boolean }>(
  deps: DebugLogIpcDeps<Window>,
): DebugLogIpc {
  const { server, files, now = () => new Date() } = deps;

  const preview = (days: number) => server.previewDebugLog({ days, now: now() });

  const save = async (days: number): Promise<{ path: string } | { canceled: true }> => {
    const time = now();
    const window = deps.getMainWindow();
    const { canceled, filePath } = await deps.showSaveDialog(
      {
        defaultPath: defaultPath(server.debugLogFileName(time, days)),
        filters: [{ name: 'Zip', extensions: ['zip'] }],
      },
      window && !window.isDestroyed() ? window : undefined,
    );
    if (canceled || !filePath) return { canceled: true };
    const startupErrorText = await readStartupFailure();
    const readme = readmeText(days, time, deps.app);
    await files.write(filePath, await server.buildDebugLogZip({ days, now: time, readme, startupErrorText }));
    return { path: filePath };
  };

  const folder = (name: FolderName) => {
    try {
      return deps.getFolder(name);
    } catch {
      return '';
    }
  };

  const defaultPath = (fileName: string) => {
    const parent = folder('desktop') || folder('documents') || folder('home');
    return parent ? join(parent, fileName) : fileName;
  };

  const readStartupFailure = async () => {
    const places = [
      [folder('logs'), STARTUP_LOG_FILENAME],
      [folder('temp'), TMPDIR_FALLBACK_FILENAME],
    ] as const;
    for (const [parent, name] of places) {
      try {
        const file = join(parent, name);
        if (parent && files.exists(file)) return await files.readText(file);
      } catch {
        // An unreadable report is passed over for the next.
      }
    }
    return undefined;
  };

  return { preview: answering(preview), save: answering(save) };
}

function answering<Answer>(handle: (days: number) => Promise<Answer>) {
  return async (days: number): Promise<Answer | { error: string }> => {
    if (!ALLOWED_DAYS.includes(days)) return { error: 'days must be 1, 3, 7 or 14' };
    try {
      return await handle(days);
    } catch (error) {
      return { error: errorText(error) };
    }
  };
}

function readmeText(days: number, now: Date, app: DebugLogIpcDeps<never>['app']): string {
  const dates = rangeDates(days, now);
  const range = `${dates[0]} – ${dates.at(-1)} (${days} ${days === 1 ? 'day' : 'days'})`;
  return [
    'Corvalo (CVO) debug log',
    '',
    "This file holds the application's log files for the days listed below, to help support find the cause of a problem.",
    'Personal information is masked, except in the names of files and folders.',
    '',
    `Date range: ${range}`,
    `App version: ${app.version}`,
    `Operating system: ${app.platform} ${app.arch} ${app.osRelease}`,
    `Language: ${app.language}`,
    '',
  ].join('\n');
}
