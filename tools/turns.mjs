import { mkdirSync, readFileSync, rmSync, utimes, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { FULL_DISK, giveUp, modified, root } from './prepare.mjs';

/** Holds the number of the process whose turn it is, which touches it every second. */
const note = join(root, 'dist/installing');
const LONGEST_SILENCE_MS = 60_000;

/**
 * Two starts that install or build at the same time would take each other's files away.
 * @param {() => Promise<void>} work
 */
export async function inTurn(work) {
  let isWaiting = false;
  do {
    if (!takeTurn() && !isWaiting) {
      isWaiting = true;
      console.log('Another start is installing. Waiting for it…');
    }
    // Two may have removed the same left-over note, and the slower one that of the faster: it is its turn then.
    await sleep(200);
  } while (holder() !== process.pid);
  const touching = setInterval(() => utimes(note, new Date(), new Date(), () => {}), 1000);
  const endTurn = () => {
    clearInterval(touching);
    process.off('exit', endTurn);
    rmSync(note, { force: true });
  };
  // A failed install ends the process on the spot.
  process.on('exit', endTurn);
  await work().finally(endTurn);
}

function takeTurn() {
  try {
    mkdirSync(dirname(note), { recursive: true });
    if (isLeftOver()) rmSync(note, { force: true });
    writeFileSync(note, String(process.pid), { flag: 'wx' });
    return true;
  } catch (error) {
    const { code = '' } = /** @type {NodeJS.ErrnoException} */ (error);
    if (code === 'EEXIST') return false;
    if (['EACCES', 'EPERM', 'EROFS'].includes(code)) {
      giveUp(
        `Corvalo has to install or build something, but you cannot write to its folder. Someone who can must start it once: ${root}`,
      );
    }
    // Nobody would know whose it is.
    rmSync(note, { force: true });
    if (code === 'ENOSPC') giveUp(FULL_DISK);
    throw error;
  }
}

/** Whether the process is gone. Its number may be another's since. */
function isLeftOver() {
  // Clocks are also set back.
  if (Math.abs(Date.now() - modified(note)) > LONGEST_SILENCE_MS) return true;
  const pid = holder();
  try {
    return pid === process.pid || !process.kill(pid, 0);
  } catch (error) {
    return /** @type {NodeJS.ErrnoException} */ (error).code === 'ESRCH';
  }
}

function holder() {
  try {
    return Number(readFileSync(note, 'utf8'));
  } catch {
    return 0;
  }
}
