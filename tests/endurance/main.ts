/* The run behind `tools/endurance.mjs`: a photographer works, and one hurt follows the other. */
import { rmSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { TRACKED_AGENCIES } from '../../common/agencies/agencies';
import { pollUntil } from '../../server/lib/waits';
import { createHurts, type Hurt, type Scene } from './hurts';
import { createLibrary, idOf } from './library';
import { watchMoments } from './moments';
import { createProgram } from './program';
import { receiversOf } from './receivers';
import { report } from './report';
import { reviewAndCheck } from './reviews';
import { createSender } from './sender';
import { createSignIns } from './sign-in';
import { createWorld } from './world';
import { createWriter, type Writer } from './writer';

const OTHER_WAYS_TO_UPLOAD = ['adobeBrowserUpload', 'gettyApiUpload', 'depositphotosPortalUpload'];
const PEACE_MS = 25_000;
const PEACE_LIMIT_MS = 120_000;
const LATER_LIMIT_MS = 1_200_000;
const HOUR_MS = 3_600_000;

/** Tells whether the program has stood it. If not, its data folder stays to be looked at. */
export async function endure({ root, kills, seed }: { root: string; kills: number; seed: number }) {
  const world = await createWorld(seed);
  world.say(`The program's folder is ${world.folder}`);
  const program = createProgram(root, world);
  const library = await createLibrary(world, program);
  const receivers = receiversOf(world);
  const writer = createWriter(world, program, library);
  const sender = createSender(world, program, library, receivers);
  const [moments, signIns] = [watchMoments(world, writer), createSignIns(world)];
  const scene: Scene = { world, program, library, receivers, moments, sender, signIns };

  // Only `report` can make it true. If anything throws earlier, the program and the world are
  // still ended, but the lines after that are not reached and the folder stays.
  let isSound = false;
  try {
    await program.start();
    // The three loops start at once. The writer's ends before `settle`, while the other two go on,
    // since `settle` waits until nothing is unsent.
    const [writing, ...others] = [
      repeat(writer.turn, 1200),
      repeat(sender.turn, 1500),
      repeat(signIns.turn, 2000),
    ];
    const played = await play(scene, writer, kills);
    await writing();
    await settle(scene);
    for (const stop of others) await stop();
    // The list comes from the running program, so it has to be read before SIGTERM.
    const ending = { played, files: await library.list(), schedules: await sender.schedules() };
    for (const file of ending.files) writer.check(file.name, file, 'the library');
    await program.end('SIGTERM');
    isSound = await report(scene, writer, ending);
  } finally {
    await program.end('SIGTERM');
    await world.close();
  }
  if (isSound && !process.env.ENDURANCE_KEEP) rmSync(world.folder, { recursive: true, force: true });
  console.log(isSound ? '\nAll is well.' : `\nFAULTS. The data and logs are in ${world.folder}`);
  return isSound;
}

/** Kill follows kill, and beside them the other hurts take turns. */
async function play(scene: Scene, writer: Writer, kills: number): Promise<string[]> {
  const hurts = createHurts(scene);
  const played: string[] = [];
  const doubles = new Set<string>();
  const count = async (hurt: Hurt) => {
    const name = await hurt();
    scene.world.say(name ?? 'no chance for a hurt');
    if (name) played.push(name);
    tellDoubles(scene, doubles);
  };

  const others = [hurts.renameWaiting, hurts.cutLine, hurts.pullDrive, hurts.renameWaiting, hurts.secondPage];
  const [atSubmit, earlier] = [hurts.aimedKill('submit'), hurts.aimedKill('earlier')];
  // Round 0 kills at a submit, 1 at an earlier moment, 2 at random, 3 at an earlier moment, and
  // round 4 starts over.
  const killings = [atSubmit, earlier, hurts.randomKill, earlier];
  let turn = 0;
  // The turn brings its own pause, hence the 0. A hurt that throws is caught in `repeat`, and as
  // the count has already moved on, the next one follows.
  const stopOthers = repeat(async () => {
    await sleep(PEACE_MS);
    await count(others[turn++ % others.length] as Hurt);
  }, 0);
  for (let round = 0; round < kills; round++) {
    await bringWork(scene, writer, round);
    if (round % 10 === 3) await count(hurts.closeSignIn);
    await count(killings[round % killings.length] as Hurt);
  }
  // Waits for the hurt under way, which may still have the line cut or the drive away.
  await stopOthers();
  return played;
}

/** As soon as they are there, so that they can be put down to a hurt. */
function tellDoubles({ world, receivers }: Scene, told: Set<string>): void {
  for (const [name, receiver] of Object.entries(receivers)) {
    const ids = receiver.copies().flatMap((copy) => (copy.counts ? `${idOf(copy.name)} at ${name}` : []));
    // A repeated id has an earlier first place: with f007, f008, f007 the last is at place 2 but
    // first found at 0. `told` outlives the call, so later looks do not repeat it.
    for (const double of ids.filter((id, place) => ids.indexOf(id) < place && !told.has(id))) {
      told.add(double);
      world.say(`FAULT: twice, ${double}`);
    }
  }
}

async function bringWork({ world, program, library, sender }: Scene, writer: Writer, round: number) {
  const set = (key: string, value: unknown) => program.ask('PUT', `/api/settings/${key}`, { value });
  await set('aiProvider', round % 4 === 3 ? 'ollama' : 'api');
  for (const key of OTHER_WAYS_TO_UPLOAD) await set(key, round % 16 >= 11);
  // Rounds go in threes: first one file whose text is written while `list` still hides it, then
  // two files given to an AI job, then two left as they are. In every ninth round the single file
  // is scheduled as well, still hidden.
  if (round % 3 === 0) {
    await library.addFile(async (path) => {
      await writer.write(path);
      if (round % 9 === 0) await sender.schedule(path);
    });
  } else {
    const files = [await library.addFile(), await library.addFile()];
    // The others are described on their way to the agencies.
    if (round % 3 === 1) await program.ask('POST', '/api/jobs', { intent: 'ai-only', files });
  }
  const agency = world.pick(TRACKED_AGENCIES);
  // Not awaited, so that this round's hurt can fall into it; the catch keeps a failure from
  // becoming an unhandled rejection.
  if (agency && round % 4 === 2) reviewAndCheck(world, program, agency).catch(tellFailure);
}

/**
 * Leaves the program in peace until all is sent. What may still be on its way is held back for up to twenty minutes,
 * so the photographer comes back for that an hour later.
 */
async function settle({ world, program, library, receivers, sender }: Scene): Promise<void> {
  // `claim` is taken off its receiver and called bare, so it must not rely on `this`.
  const unsent = async () =>
    (await library.list()).flatMap((file) =>
      Object.entries(receivers).flatMap(([to, { claim }]) =>
        claim(file).isSent ? [] : `${file.name} at ${to}: ${sender.reasons.of(to, file.name)}`,
      ),
    );
  const isAllSent = async () => (await unsent()).length === 0;
  const inPeace = (timeoutMs: number) =>
    pollUntil(() => isAllSent().catch(() => false), { everyMs: 2000, timeoutMs });

  world.say('No more hurts');
  if ((await inPeace(PEACE_LIMIT_MS)).outcome !== 'done') {
    // The reasons printed below come from what has been read so far, so the history has to be
    // fetched first, while the program still runs.
    await sender.reasons.readHistory();
    for (const line of await unsent()) world.say(`unsent: ${line}`);
    world.say('An hour later');
    await program.end('SIGTERM');
    await program.start(HOUR_MS);
    await inPeace(LATER_LIMIT_MS);
  }
  // One failed review does not end the others, and the race gives them a minute in all; those
  // still running then are not stopped.
  const checks = Promise.allSettled(TRACKED_AGENCIES.map((agency) => reviewAndCheck(world, program, agency)));
  await Promise.race([checks, sleep(60_000)]);
  await sender.reasons.readHistory();
}

const failuresTold = new Set<string>();

/** A turn fails whenever the program is down or its drive away, so each kind is told only once. */
function tellFailure(error: unknown): void {
  // Digits are dropped, so the same message with another file number, port or status is one kind.
  const kind = String(error).replace(/\d+/g, '').slice(0, 70);
  if (!failuresTold.has(kind)) console.log(`  (${String(error).slice(0, 200)})`);
  failuresTold.add(kind);
}

/** Gives the way to end the turns. */
function repeat(turn: () => Promise<void>, everyMs: number): () => Promise<void> {
  let goesOn = true;
  const turns = (async () => {
    // The pause runs beside the turn: with 1500 ms, a turn of 400 ms is followed by the next after
    // 1500, one of 5000 ms at once.
    while (goesOn) await Promise.all([turn().catch(tellFailure), sleep(everyMs)]);
  })();
  return () => {
    goesOn = false;
    return turns;
  };
}
