import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { homedir, release, tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { CloseDecision } from '../../common/desktop-bridge';
import {
  buildDebugLogZip,
  debugLogFileName,
  previewDebugLog,
} from '../../server/lib/logger/debug-log-export';
import { resolveLogDir } from '../../server/lib/logger/log-files';
import { getLogger } from '../../server/lib/logger/registry';
import { showInFileManager } from '../../server/services/machine/file-manager';
import { ddnsServiceUrl, noteAccountUsage } from '../../server/services/remote/ddns-service';
import { type DdnsDeps, handleDdnsClaim, handleDdnsRelease } from '../ddns-claim';
import { createDebugLogIpc, type FolderName } from '../debug-log-export';
import { canPickFolder, chooseSavePath, pickFolder } from '../machine/native-dialogs';
import { openPath } from '../machine/open-path';
import { type OwnServer, openAdobeSftpPanel } from '../machine/own-server';
import { DDNS_ACCOUNT_TOKEN, getSecret } from '../machine/secrets';
import { fetchUpdateJson, updateFeedUrl } from '../machine/update-feed';
import type { WindowHost } from '../window/window-host';
import { type BridgeHandlers, isCloseDecision } from './bridge';

interface BridgeDeps {
  server: OwnServer;
  appVersion: string;
  language: string;
  getWindow(): WindowHost | undefined;
  decideClose(decision: CloseDecision): void;
  /** Missing where nobody would start the program again. */
  restart?(): void;
}

/**
 * Everything that the page can ask of the shell. The window has the browser's own title bar, so there are no
 * window controls among it.
 */
export function createBridgeHandlers(deps: BridgeDeps): BridgeHandlers {
  const debugLog = createDebugLog(deps);
  const feed = updateFeedUrl();
  return {
    desktopAPI: {
      pickFolder: canPickFolder() ? pickFolder : undefined,
      showItemInFolder: (path) => void showInFileManager(path, true),
      openPath: (path) => openPath(path),
      debugLogPreview: debugLog.preview,
      debugLogSave: debugLog.save,
      renderRelease: async (request) => (await import('../releases/render-release')).renderRelease(request),
      openAdobeSftpPanel: () => openAdobeSftpPanel(deps.server),
      fetchUpdateJson: feed ? () => fetchUpdateJson(feed) : undefined,
      quit: () => deps.getWindow()?.requestClose(),
      sendCloseDecision: (decision) => deps.decideClose(isCloseDecision(decision) ? decision : 'cancel'),
      restart: deps.restart,
    },
    cvoSecure: {
      ddnsClaim: async (subdomain, adopt) => handleDdnsClaim(subdomain, adopt, await ddnsDeps()),
      ddnsRelease: async (subdomain) => handleDdnsRelease(subdomain, await ddnsDeps()),
    },
  };
}

function createDebugLog({ appVersion, language, getWindow }: BridgeDeps) {
  return createDebugLogIpc({
    server: { previewDebugLog, buildDebugLogZip, debugLogFileName },
    showSaveDialog: async ({ defaultPath }) => {
      const filePath = await chooseSavePath(dirname(defaultPath), basename(defaultPath));
      return filePath ? { canceled: false, filePath } : { canceled: true };
    },
    getMainWindow: getWindow,
    getFolder: folderOf,
    files: { write: writeFile, readText: (path) => readFile(path, 'utf8'), exists: existsSync },
    app: {
      version: appVersion,
      platform: process.platform,
      arch: process.arch,
      osRelease: release(),
      language,
    },
  });
}

function folderOf(name: FolderName): string {
  if (name === 'logs') return resolveLogDir();
  if (name === 'temp') return tmpdir();
  if (name === 'home') return homedir();
  const folder = join(homedir(), name === 'desktop' ? 'Desktop' : 'Documents');
  return existsSync(folder) ? folder : '';
}

async function ddnsDeps(): Promise<DdnsDeps> {
  return {
    workerBase: ddnsServiceUrl(),
    jwt: (await getSecret(DDNS_ACCOUNT_TOKEN)).value,
    noteUsage: noteAccountUsage,
    log: (tag, message) => getLogger('ddns', 'shell').info(message, { op: tag }),
  };
}
