import { setDefaultResultOrder } from 'node:dns';
import { setDefaultAutoSelectFamilyAttemptTimeout } from 'node:net';
import { LOG_DOMAINS } from '../common/log-domains';
import { SETTINGS_DEFAULTS, type SettingKey } from '../common/settings-defaults';
import { stopAllWatchers } from './ai/batch/watch';
import { stopOurSpawnedLlamacpp } from './ai/llamacpp/router';
import { unloadAtOnce } from './ai/ollama/loaded-models';
import { stopOurSpawnedOllama } from './ai/ollama/ollama-server';
import { isRunActive, wireJobCoordinator } from './coordinator-wiring';
import { removeOpenDrafts } from './lib/drafts';
import { errorTrace } from './lib/error-text';
import { setDebugLogs, setDebugTags, setDebugVerbose } from './lib/logger/debug-log';
import { getLogger } from './lib/logger/registry';
import { stopAllRuns } from './lib/turns/run-slot';
import { within } from './lib/waits';
import {
  recoverOnStartup,
  startWatchdog,
  stopWatchdog,
  suspendCoordinator,
} from './services/job-coordinator';
import { broadcastFolderChange, broadcastNewFolders } from './services/library/folders/folder-events';
import { completeInterruptedMoves } from './services/library/folders/interrupted-moves';
import { pruneDeadWatchFolders } from './services/library/folders/watch-folder-prune';
import { startWatching, stopWatching } from './services/library/watch/folder-watcher';
import { shutdownExifTool } from './services/media/exiftool-client';
import { checkFfmpegAvailable } from './services/media/ffmpeg';
import { markOutdatedThumbnails } from './services/media/outdated-thumbnails';
import { resumeFileUpdates, stopFileUpdates } from './services/metadata/embedded/file-updates';
import { rememberLastNumber } from './services/metadata/metadata-upsert';
import { repairNeighbourCountries, stopCountryRepair } from './services/metadata/places/neighbour-countries';
import { repairNullIslandCountries } from './services/metadata/places/null-island';
import { startDdnsHeartbeat, stopDdnsHeartbeat } from './services/remote/ddns';
import { startDriveKinds } from './services/sources/drive-kinds';
import { warmSourceRoots } from './services/sources/source-read-gate';
import { listWorkspaces } from './services/sources/workspaces';
import { stopKeepingTasks } from './services/status-controller/queue/kept-tasks';
import { closeDatabase, initDatabase, migrateFromLegacyThumbsDb } from './services/storage/database';
import { runMigrations } from './services/storage/migrate';
import { allMigrations } from './services/storage/migrations';
import { openSealedSettings } from './services/storage/sealed-settings';
import { getSetting, setSetting } from './services/storage/settings';
import { probeChromeLaunchAtStartup } from './submission/browser/chrome/launch-probe';
import { closeAllBrowsers } from './submission/browser/chrome/process';
import { applyAgencyRecordingGateFromSettings } from './submission/recorder/gate';

/** Brings up everything that stands behind the routes, in the order in which one part needs another. */
export async function startServices(): Promise<void> {
  // A host's address otherwise has 250 ms to connect, which is too little by satellite. IPv4 goes first, or "localhost"
  // takes all that time where "::1" does not answer.
  setDefaultAutoSelectFamilyAttemptTimeout(2500);
  setDefaultResultOrder('ipv4first');

  const log = getLogger('startup');
  const db = initDatabase();
  // Before the first wait, so that the probes of the prune find this pass running and use its result.
  startDriveKinds();

  // Twice, so that the entries of the migrations obey the user's switches too. A new library has none yet.
  applyDebugGateFromSettings();
  const { applied, currentVersion } = runMigrations(db, allMigrations);
  applyDebugGateFromSettings();
  applyAgencyRecordingGateFromSettings();
  if (applied.length > 0) {
    log.info(`Applied migrations: ${applied.join(', ')} (now at v${currentVersion})`);
  }
  rememberLastNumber();
  migrateFromLegacyThumbsDb();
  try {
    markOutdatedThumbnails();
  } catch (error) {
    // A full disk must not keep the program from starting.
    logFailure('marking outdated thumbnails failed')(error);
  }
  // Before anything reads a credential. The heartbeat is the one reader that would not ask again.
  await openSealedSettings(startDdnsHeartbeat);

  // Before anybody looks at the files whose rows may name their old places.
  await completeInterruptedMoves();
  // Waited for, so that the first page already reads the cleaned list.
  await pruneDeadWatchFolders().catch(logFailure('prune failed'));
  warmSourceRoots();
  resumeFileUpdates().catch(logFailure('writing metadata into files failed'));
  repairNullIslandCountries().catch(logFailure('null-island country repair failed'));
  repairNeighbourCountries().catch(logFailure('neighbour country repair failed'));

  wireJobCoordinator();
  recoverOnStartup();
  startWatchdog(isRunActive);

  reportFfmpeg();
  reportChrome().catch(logFailure('Chrome permission check failed'));
  startDdnsHeartbeat();
  startWatching(
    listWorkspaces().map(({ path }) => path),
    broadcastFolderChange,
    broadcastNewFolders,
  );
}

/** What must stop before the database closes. */
const STOPS: readonly (() => unknown)[] = [
  stopWatchdog,
  // Before any run is stopped: its step is to be resumed, not ended.
  suspendCoordinator,
  stopKeepingTasks,
  stopAllRuns,
  stopAllWatchers,
  // Writes down which folders are known; the next start compares against it.
  stopWatching,
  stopDdnsHeartbeat,
  closeAllBrowsers,
  stopOurSpawnedLlamacpp,
  stopOurSpawnedOllama,
  unloadAtOnce,
  stopFileUpdates,
  stopCountryRepair,
  () => shutdownExifTool({ forGood: true }),
];

/** The desktop shell gives the whole shutdown five seconds. */
const STOP_BUDGET_MS = 3000;

/** Stops everything at once, waits a few seconds for what takes time, then closes the database. */
export async function stopServices(): Promise<void> {
  const stopping = STOPS.map(async (stop) => stop());
  const done = Promise.all(stopping.map((stopped) => stopped.catch(logFailure('shutdown step failed'))));
  await within(STOP_BUDGET_MS, done);
  removeOpenDrafts();
  closeDatabase();
}

/** Makes the logger obey the stored debug switches. Never throws: before the first migration there are none. */
function applyDebugGateFromSettings(): void {
  const read = (key: SettingKey) => getSetting(key) ?? SETTINGS_DEFAULTS[key];
  try {
    setDebugLogs(read('debugLogs') === '1');
    const tags = read('debugLogTags')
      .split(',')
      .filter((tag) => tag !== '');
    // An older version stored other names. An empty filter lets everything pass.
    const domains: readonly string[] = LOG_DOMAINS;
    if (tags.some((tag) => !domains.includes(tag))) setSetting('debugLogTags', '');
    setDebugTags(tags);
    setDebugVerbose(read('debugLogVerbose') === '1');
  } catch {
    // What was applied stays; the switches keep their values of the process's start otherwise.
  }
}

async function reportFfmpeg(): Promise<void> {
  const log = getLogger('startup');
  if (await checkFfmpegAvailable()) log.info('ffmpeg/ffprobe available ✓');
  else log.warn('ffmpeg/ffprobe NOT available — video thumbnails will use placeholder');
}

async function reportChrome(): Promise<void> {
  const log = getLogger('startup');
  const { result, code } = await probeChromeLaunchAtStartup();
  if (result === 'ok') log.info('macOS Chrome permission check passed ✓');
  else if (result !== 'not-applicable' && result !== 'unchecked') {
    log.warn(`macOS Chrome permission check failed — ${code ?? 'unknown'}`);
  }
}

function logFailure(message: string): (error: unknown) => void {
  return (error) => {
    getLogger('startup').error(message, { error: errorTrace(error) });
  };
}
