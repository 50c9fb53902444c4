/* What is done to the program. Each hurt gives the name under which it counts, or nothing when it found no chance. */
import { renameSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { TRACKED_AGENCIES } from '../../common/agencies/agencies';
import type { FileRenameResult } from '../../common/library/operation-results';
import { launchChrome } from '../../server/lib/chrome';
import { pollUntil } from '../../server/lib/waits';
import type { Library } from './library';
import type { Moments } from './moments';
import { signal } from './processes';
import type { Program } from './program';
import type { Receivers } from './receivers';
import type { Sender } from './sender';
import { PORTALS, type Portal, type SignIns } from './sign-in';
import type { World } from './world';

export interface Scene {
  world: World;
  program: Program;
  library: Library;
  receivers: Receivers;
  moments: Moments;
  sender: Sender;
  signIns: SignIns;
}

export type Hurt = () => Promise<string | undefined>;

/**
 * The aimers' turn counts and the count of windows live in this closure, so one call has to serve
 * a whole run; a second would start them at zero.
 */
export function createHurts({ world, program, library, receivers, moments, sender, signIns }: Scene) {
  /** Aims at those of the moments that have had the fewest turns, so many at once. */
  function aimer(among: string[], atOnce: number, limitMs: number) {
    const turns = new Map(among.map((moment) => [moment, 0]));
    return async (act: () => unknown) => {
      // The sort is stable, so moments with equal turns keep their order. With five moments and
      // four at once, the first call waits for the first four; if the third comes, the next call
      // waits for the first, second, fourth and fifth.
      const least = [...turns].toSorted(([, a], [, b]) => a - b).slice(0, atOnce);
      const wanted = least.map(([moment]) => moment);
      const { moment, result } = await moments.at(wanted, limitMs, act);
      // When time runs out, each moment waited for is charged a turn, so one that does not come
      // cannot hold its place at the front.
      for (const had of moment ? [moment] : wanted) turns.set(had, (turns.get(had) ?? 0) + 1);
      // `moments.at` hands over the result inside an object, so a promise in it may still be
      // pending here; the hurt goes on only after the act has ended.
      await result;
      return moment ? `at ${moment}` : 'at random';
    };
  }
  const submits = moments.all.filter((moment) => moment.endsWith('submit'));
  const earlier = moments.all.filter((moment) => !submits.includes(moment));
  const ofAgencies = moments.all.filter((moment) => /upload|submit/.test(moment));
  const aim = {
    // A whole run lies before each.
    submit: aimer(submits, 1, 150_000),
    earlier: aimer(earlier, 4, 45_000),
    line: aimer(ofAgencies, 5, 60_000),
    drive: aimer(moments.all, 5, 60_000),
    rename: aimer(
      ofAgencies.filter((moment) => !moment.startsWith('own')),
      5,
      60_000,
    ),
  };
  const portals = Object.keys(PORTALS) as Portal[];
  let windows = 0;

  const aimedKill =
    (at: 'submit' | 'earlier'): Hurt =>
    async () => {
      // `end` sends SIGSTOP before its first await, and the act runs inside the push to the
      // journal, so the signal leaves in the same tick that reported the moment.
      const when = await aim[at](() => program.end('SIGKILL'));
      await program.start();
      return `kill ${when}`;
    };

  const randomKill: Hurt = async () => {
    await sleep(world.random() * 15_000);
    await program.end('SIGKILL');
    await program.start();
    return 'kill at random';
  };

  const cutLine: Hurt = async () => {
    const when = await aim.line(world.line.cut);
    await sleep(2000 + world.random() * 12_000);
    world.line.mend();
    return `line cut ${when}`;
  };

  const pullDrive: Hurt = async () => {
    const away = `${world.library} (away)`;
    const when = await aim.drive(() => renameSync(world.library, away));
    await sleep(2000 + world.random() * 10_000);
    // The way back needs the old path to be free or an empty folder; a rename onto a folder with
    // content fails.
    renameSync(away, world.library);
    return `drive pulled ${when}`;
  };

  const closeSignIn: Hurt = async () => {
    const portal = portals[windows++ % portals.length] as Portal;
    signIns.shun(portal);
    world[portal].endSession();
    // Getty's opens only after a minute in which the stored login has its chance.
    const timeoutMs = portal === 'getty' ? 150_000 : 90_000;
    const window = await pollUntil(() => signIns.windowOf(portal), { everyMs: 500, timeoutMs });
    if (window.outcome === 'done') {
      await sleep(5000);
      signal(window.value.pid, 'SIGINT');
    }
    signIns.shun();
    return window.outcome === 'done' ? `sign-in window closed at ${portal}` : undefined;
  };

  /** It fires the schedule as well, sends what the first has sent already, and may live through a kill. */
  const secondPage: Hurt = async () => {
    const browser = await launchChrome();
    try {
      const page = await browser.newPage();
      const open = async () => {
        await page.goto(world.address);
        const described = (await library.list()).filter((file) => file.metadataComplete);
        // The list is sorted by name, so these are the ten latest of the described files.
        await sender.sendBlindly(described.slice(-10).map(({ path }) => path));
        return true;
      };
      // The program may be down just now, so a failed attempt counts as not yet, and the whole of
      // `open` is tried again.
      const opened = await pollUntil(() => open().catch(() => false), { everyMs: 1000, timeoutMs: 60_000 });
      await sleep(20_000);
      return opened.outcome === 'done' ? 'second page' : undefined;
    } finally {
      await browser.close();
    }
  };

  /** Those that one of the agencies still lacks, wherever they are on their way. */
  const renameWaiting: Hurt = async () => {
    // Set inside the act, as the aimer gives back only the text on the moment. It has awaited the
    // act by then, so the value is final when read below.
    let renamed = 0;
    const when = await aim.rename(async () => {
      const waiting = (await library.list().catch(() => [])).filter((file) =>
        TRACKED_AGENCIES.some((agency) => !receivers[agency].claim(file).isSent),
      );
      // Only the first dot is replaced: f012.jpg becomes f012_x.jpg and, the next time,
      // f012_x_x.jpg. The id f012 survives for `idOf`.
      const renames = waiting.map(({ path, name }) => ({ oldPath: path, newName: name.replace('.', '_x.') }));
      const result = await program
        .ask<FileRenameResult>('POST', '/api/files/rename', { renames })
        .catch(() => {});
      renamed = result?.renamed.length ?? 0;
      world.say(`renamed ${renamed} of ${renames.length}; ${result?.errors[0]?.error ?? 'none refused'}`);
    });
    return renamed > 0 ? `waiting files renamed ${when}` : undefined;
  };

  return { aimedKill, randomKill, cutLine, pullDrive, closeSignIn, secondPage, renameWaiting };
}
