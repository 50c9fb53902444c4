/* A photographer who sends whatever the program shows as not sent, to everybody, until nothing is left. */

import { dirname } from 'node:path';
import { TRACKED_AGENCIES, type TrackedAgency, UNTRACKED_AGENCIES } from '../../common/agencies/agencies';
import { isTerminal } from '../../common/jobs/jobs';
import type { ProcessingQueueTask } from '../../common/jobs/queue';
import type { ScheduledSubmission } from '../../common/jobs/schedule';
import type { EnrichedFile } from '../../common/library/records';
import { idOf, type Library } from './library';
import type { Program } from './program';
import { createReasons } from './reasons';
import type { Receivers } from './receivers';
import type { World } from './world';

export type Sender = ReturnType<typeof createSender>;

const OPTIONS = { dryRun: false, headless: true };
/** Before the same files are tried again with nothing new among them. */
const PATIENCE_MS = 15_000;

export function createSender(world: World, program: Program, library: Library, receivers: Receivers) {
  const { ask } = program;
  const triedAt = new Map<string, number>();
  const reasons = createReasons(world, program);
  const runsOf = new Map<string, number>();
  const isDue = (to: string) => (file: EnrichedFile) =>
    Date.now() - (triedAt.get(to + file.path) ?? 0) > PATIENCE_MS;

  /** Counts them as tried. */
  function take(to: string, files: EnrichedFile[]): EnrichedFile[] {
    if (!files.some(isDue(to))) return [];
    for (const { path } of files) triedAt.set(to + path, Date.now());
    runsOf.set(to, (runsOf.get(to) ?? 0) + 1);
    return files;
  }

  /** Of the folder with the newest file that is due. */
  function takeFolder(to: keyof Receivers, files: EnrichedFile[]) {
    const unsent = files.filter((file) => file.metadataComplete && !receivers[to].claim(file).isSent);
    const folder = dirname(unsent.findLast(isDue(to))?.path ?? '');
    const taken = take(
      to,
      unsent.filter(({ path }) => dirname(path) === folder),
    );
    return taken.length > 0 ? { folder, files: taken.map(({ name }) => name) } : undefined;
  }

  async function toTracked(agency: TrackedAgency, unsent: EnrichedFile[]): Promise<void> {
    const files = take(agency, unsent);
    if (files.length === 0) return;
    await followAdvice(agency);
    const paths = (isReady: boolean) =>
      files.filter((file) => Boolean(file.metadataComplete) === isReady).map(({ path }) => path);
    const job = { agency, folder: world.library, options: OPTIONS };
    reasons.sendAnew(agency, files);
    await ask('POST', '/api/jobs', {
      ...job,
      intent: 'tavik-submit',
      files: paths(false),
      readyFiles: paths(true),
    });
  }

  /** Deletes at the portal the unsubmitted namesakes that the history tells of, as it advises. */
  async function followAdvice(agency: TrackedAgency): Promise<void> {
    await reasons.readHistory();
    const isNamesake = reasons.takeNamesakes(agency);
    const waiting = {
      adobe: () => world.adobe.entries('pending').filter((it) => isNamesake(it.originalName)),
      shutterstock: () =>
        world.shutterstock.assets('not-submitted').filter((it) => isNamesake(it.originalFilename)),
      getty: () => [],
    };
    for (const copy of waiting[agency]()) copy.place = 'deleted';
  }

  async function toUntracked(agency: (typeof UNTRACKED_AGENCIES)[number], files: EnrichedFile[]) {
    if ((await ask<{ running: boolean }>('GET', `/api/${agency}/status`)).running) return;
    if (agency === 'dreamstime' && (await markWhatDreamstimeHas(files))) return;
    const request = takeFolder(agency, files);
    if (!request) return;
    // What an interrupted run has left at Depositphotos is found only by "Apply CSV".
    const looksOnly = agency === 'depositphotos' && (runsOf.get(agency) ?? 0) % 3 === 0;
    const mode = agency === 'pond5' ? 'submit' : looksOnly ? 'apply-only' : 'upload-apply';
    await ask('POST', `/api/${agency}/upload-apply`, { ...request, mode });
    reasons.follow(agency);
  }

  /** Looks into Uploads there, but only for the files of which a run has said so. Tells whether it found any. */
  async function markWhatDreamstimeHas(files: EnrichedFile[]): Promise<boolean> {
    const { claim, copies } = receivers.dreamstime;
    const there = files
      .filter(
        (file) => !claim(file).isSent && reasons.of('dreamstime', file.name).includes('look in Uploads'),
      )
      .filter(({ name }) => copies().some((copy) => copy.counts && idOf(copy.name) === idOf(name)));
    if (there.length === 0) return false;
    const marks = { agency: 'dreamstime', action: 'mark', files: there.map(({ path }) => path) };
    await ask('POST', '/api/untracked-uploads/files', marks);
    world.say(`marked by hand, as advised: ${there.map(({ name }) => name)} at dreamstime`);
    return true;
  }

  async function toOwnServer(files: EnrichedFile[]): Promise<void> {
    const request = takeFolder('own server', files);
    const path = `/api/ftp-destinations/${world.destinationId}/upload`;
    if (request) await ask('POST', path, { ...request, remoteDir: '/' });
  }

  const schedules = async () =>
    (await ask<{ schedules: ScheduledSubmission[] }>('GET', '/api/schedule')).schedules;

  return {
    schedules,
    reasons,
    /** For this very minute. The program's window fires it. */
    async schedule(path: string) {
      const scheduledAt = new Date().toLocaleString('sv').slice(0, 16);
      for (const agency of TRACKED_AGENCIES) {
        triedAt.set(agency + path, Date.now());
        await ask('POST', '/api/schedule', { filePaths: [path], agency, scheduledAt });
      }
    },
    /** Without a look at what is sent or under way, as from a page that is not up to date. */
    async sendBlindly(files: readonly string[]) {
      for (const agency of TRACKED_AGENCIES)
        await ask('POST', '/api/jobs', { intent: 'submit-only', agency, files, options: OPTIONS });
    },
    async turn() {
      if (!program.isResumed) return;
      const { tasks } = await ask<{ tasks: ProcessingQueueTask[] }>('GET', '/api/processing/queue');
      const waiting = (await schedules()).filter(({ status }) => ['pending', 'firing'].includes(status));
      const files = await library.list();
      const isBusy = (type: string) => tasks.some((task) => task.type === type && !isTerminal(task.status));
      const unsent = (agency: TrackedAgency) =>
        files.filter(
          (file) =>
            !receivers[agency].claim(file).isSent &&
            !waiting.some((row) => row.agency === agency && row.file_path === file.path),
        );
      const sending = [
        ...TRACKED_AGENCIES.map((agency) => isBusy(agency) || toTracked(agency, unsent(agency))),
        ...UNTRACKED_AGENCIES.map((agency) => toUntracked(agency, files)),
        toOwnServer(files),
      ];
      await Promise.allSettled(sending);
      await Promise.all(sending);
    },
  };
}
