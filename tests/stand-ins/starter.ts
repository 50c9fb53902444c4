import { mkdir } from 'node:fs/promises';
import { setSetting } from '../../server/services/storage/settings';
import { type SavedCookie, writeSavedCookies } from '../../server/submission/browser/cookies';
import { PROFILE_DIRS, resolveProfileDir } from '../../server/submission/browser/profiles';
import { createDestination, deleteDestination } from '../../server/submission/destinations/store';
import { prepareChrome, trustStandInsHere } from './chrome';
import { STAND_INS } from './list';
import { standInEnvironment } from './resolver';

export type StandInName = keyof typeof STAND_INS;

export type StandIns<Name extends StandInName> = {
  [Key in Name]: Awaited<ReturnType<(typeof STAND_INS)[Key]>>['standIn'];
};

export interface Beside<Name extends StandInName> {
  standIns: StandIns<Name>;
  /** The ids of those that are stored as destinations. */
  destinationIds: Partial<Record<Name, string>>;
  /** When one of them is a portal. */
  chrome?: Awaited<ReturnType<typeof prepareChrome>>;
  /** Leaves the profile of each portal as an earlier sign-in would have. */
  signIn(): Promise<void>;
  close(): Promise<void>;
}

/**
 * Starts stand-ins beside the Corvalo that runs in this process: its hosts lead to them and nowhere else, and it
 * has their logins. With `hasScreen` the windows of portals open on the developer's own. Who tries the
 * program as users have it turns `isLean` off.
 */
export async function startStandIns<Name extends StandInName>(
  names: readonly Name[],
  { hasScreen = false, isLean = true } = {},
): Promise<Beside<Name>> {
  const started = await Promise.all(names.map(async (name) => ({ name, ...(await STAND_INS[name]()) })));
  const hosts = Object.assign({}, ...started.map(({ introduction }) => introduction.hosts));
  const hasPortal = started.some(({ introduction }) => introduction.isPortal);
  const chrome = hasPortal ? await prepareChrome(hosts, { hasScreen, isLean }) : undefined;
  if (hasPortal) await trustStandInsHere();
  Object.assign(process.env, chrome?.environment ?? (await standInEnvironment(hosts)));

  const destinationIds: Partial<Record<Name, string>> = {};
  for (const { name, introduction } of started) {
    const { environment, settings = {}, destination } = introduction;
    Object.assign(process.env, environment);
    for (const [key, value] of Object.entries(settings)) setSetting(key, value);
    if (!destination) continue;
    const saved = createDestination({ ...destination });
    if (!saved.ok)
      throw new Error(`The destination "${destination.name}" was refused for its ${saved.field}`);
    destinationIds[name] = saved.value.id;
  }

  return {
    standIns: Object.fromEntries(started.map(({ name, standIn }) => [name, standIn])) as StandIns<Name>,
    destinationIds,
    chrome,
    async signIn() {
      for (const { name, standIn } of started) {
        if (!('sessionCookie' in standIn)) continue;
        const profile = PROFILE_DIRS[name as keyof typeof PROFILE_DIRS];
        await mkdir(resolveProfileDir(profile), { recursive: true });
        await writeSavedCookies(profile, [standIn.sessionCookie() as SavedCookie]);
      }
    },
    // The resolver rules stay, so that work that outlives a stand-in still reaches no real host.
    async close() {
      for (const id of Object.values<string | undefined>(destinationIds)) if (id) deleteDestination(id);
      chrome?.close();
      await Promise.all(started.map(({ standIn }) => standIn.close()));
    },
  };
}
