import { join } from 'node:path';
import { setImmediate as immediate } from 'node:timers/promises';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { Job } from '../../../common/jobs/jobs';
import {
  addScheduleRow,
  endRun,
  namesOf,
  runs,
  scheduleRows,
  stepsOf,
  taskStates,
  withScriptedRuns,
} from '../../../tests/scripted-runs';
import { updateFilePathInDb } from '../library/records/rekey-file';
import { updateFolderPathInDb } from '../library/records/rekey-folder';
import {
  addTask,
  getTask,
  listTasks,
  markFileCompleted,
  updateTaskStatus,
} from '../status-controller/queue/processing-queue';
import { getProcessingStateForFiles } from '../status-controller/queue/processing-state';
import { setLostTextsHook } from '../status-controller/queue/waiting-submissions';
import { getDb } from '../storage/database';
import {
  cancelAgencyQueuedSteps,
  cancelStepOfTask,
  createJob,
  createJobWithCoverage,
  getJob,
  getStepsForJob,
  keepToDryRun,
  onStepCompleted,
  onStepError,
  onStepProgress,
  onStepStopping,
  readJobsPayload,
  removeJobStep,
  reportPortalRefusal,
  setActivePipelineCheck,
  setSubmitSlotWaitProvider,
  stopAutoJobs,
  stopJob,
  subscribeToStepEvents,
  tick,
} from '.';
import { settleLostTexts } from './ai-dependents';
import { ROWS_PER_TURN } from './endings';
import { isPortionOwed } from './portions';
import { TASKS_PER_TURN } from './queue-bridge/step-tasks';

withScriptedRuns();

const ai = (files: string[], folder = '/p') => createJob({ intent: 'ai-only', folder, files });
const submit = (files: string[], agency: TrackedAgency = 'adobe') =>
  createJob({ intent: 'submit-only', agency, folder: '/p', files });
const tavik = (files: string[], readyFiles: string[] = []) =>
  createJobWithCoverage({ intent: 'tavik-submit', agency: 'adobe', folder: '/p', files, readyFiles });
const fire = (files: string[], rows = files) =>
  createJob({
    intent: 'submit-only',
    agency: 'adobe',
    folder: '/p',
    files,
    scheduleKeys: rows.map((file) => ({ filePath: `/p/${file}`, agency: 'adobe' })),
  });
const cardOf = (type: string, status: string) =>
  listTasks((task) => task.type === type && task.status === status)[0]!;
/** Of the pass, which lets waiting requests go first. */
const nextTurn = () => immediate().then(() => immediate());
const STOPPED = 'Stopped before completion — Submit now to retry';

describe('creation', () => {
  test('ready files go first, and each slice of the others is submitted when its AI step is done', () => {
    const { job } = tavik(namesOf(30), namesOf(5, 'ready'));
    expect(getStepsForJob(job.id).map(({ files }) => files.length)).toEqual([5, 25, 25, 5, 5]);
    expect(stepsOf(job)).toEqual([
      'adobe running',
      'ai running',
      'adobe pending',
      'ai queued',
      'adobe pending',
    ]);
    expect(listTasks().map((task) => task.batchGroupTotal)).toEqual([35, 30, 30]);
    // Pages get it after each file, without the names of the others.
    expect(readJobsPayload()).toEqual({
      jobs: [{ id: job.id, agency: 'adobe', status: 'running' }],
      steps: getStepsForJob(job.id).map(({ type, status }) => ({ type, status })),
      pendingAgencies: ['adobe'],
      slotWaits: [],
    });
    endRun('ai');
    expect(stepsOf(job)).toEqual(['adobe running', 'ai done', 'adobe queued', 'ai running', 'adobe pending']);
    for (const type of ['ai', 'adobe', 'adobe', 'adobe'] as const) endRun(type);
    expect(getJob(job.id)?.status).toBe('done');
    expect(taskStates().every((state) => state.endsWith('done'))).toBe(true);
  });

  test('a large job gets its cards over several turns: one for each step that still waits, as it is by then', async () => {
    const files = namesOf(25 * (TASKS_PER_TURN + 3));
    const steps = getStepsForJob(ai(files).id);
    expect(listTasks()).toHaveLength(TASKS_PER_TURN);
    for (let step = 0; step < TASKS_PER_TURN; step++) endRun('ai');
    removeJobStep(steps.at(-2)!.id);
    updateFilePathInDb(`/p/${files.at(-1)}`, '/p/renamed.jpg');
    while (isPortionOwed()) await nextTurn();
    const live = listTasks(({ status }) => status !== 'done');
    expect(live.map(({ stepId }) => stepId)).toEqual([steps.at(-3)?.id, steps.at(-1)?.id]);
    expect(live[1]?.files.at(-1)).toMatch(/renamed\.jpg$/);
  });

  test('a job that is stored when the disk gets full starts once there is room', () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    getDb().exec(`CREATE TEMP TRIGGER disk BEFORE UPDATE ON job_steps
      BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
    const job = ai(['a.jpg']);
    vi.advanceTimersByTime(60_000);
    expect([stepsOf(job), runs.started]).toEqual([['ai queued'], []]);
    getDb().exec('DROP TRIGGER disk');
    vi.advanceTimersByTime(5000);
    expect([stepsOf(job), runs.started.length]).toEqual([['ai running'], 1]);
  });

  test('a file gets one AI step, however it is spelled, and a name counts only in its folder', () => {
    const first = ai(['1.jpg'], '/A');
    expect(runs.active.get('ai')?.files).toEqual([join('/A/1.jpg')]);
    expect(ai(['\\a\\1.JPG']).status).toBe('done');
    expect(stepsOf(ai(['1.jpg'], '/B'))).toEqual(['ai queued']);
    expect(taskStates()).toEqual(['ai running', 'ai queued']);

    const reused = getStepsForJob(tavik(['/A/1.jpg']).job.id);
    expect(reused).toMatchObject([{ type: 'adobe', dependsOn: getStepsForJob(first.id)[0]?.id }]);
    const partly = getStepsForJob(tavik(['/B/1.jpg', 'new.jpg']).job.id);
    expect(partly.map(({ files }) => files)).toEqual([['new.jpg'], ['/B/1.jpg', 'new.jpg']]);
    expect(getStepsForJob(ai([...namesOf(25), '0.jpg']).id)).toHaveLength(1);
  });

  test.each([
    ['alone', (files: string[]) => submit(files)],
    ['with others that are not', (files: string[]) => tavik(['new.jpg'], files).job],
  ])('complete photos, submitted %s, go at once unless a page waits for new texts', (_, send) => {
    ai(['a.jpg']);
    addTask({ type: 'ai', folder: '/p', files: ['/P/a.jpg'] });
    addTask({ type: 'ai', folder: '/p', files: ['b.jpg'], options: { onlyMissing: true } });
    const steps = getStepsForJob(send(['a.jpg', 'b.jpg']).id).slice(0, 3);
    expect(steps.map(({ type, status, files }) => [type, status, ...files])).toEqual([
      ['adobe', 'running', 'b.jpg'],
      // Of its own: the first one may be past it.
      ['ai', 'queued', 'a.jpg'],
      ['adobe', 'pending', 'a.jpg'],
    ]);
    expect(steps[2]?.dependsOn).toBe(steps[1]?.id);
    // Beside the run, the page's own request stands for it.
    const listed = listTasks(({ type, files }) => type === 'ai' && /a\.jpg/.test(files.join()));
    expect(listed.map(({ status, stepId }) => [status, stepId !== undefined])).toEqual([
      ['running', true],
      ['queued', false],
    ]);
  });

  test('what live steps or schedules will submit is left out; a stopping step covers nothing', () => {
    const first = submit(['a.jpg']);
    addScheduleRow('/p/b.jpg', 'snoozed');
    addScheduleRow('/p/c.jpg', 'error');
    addScheduleRow('/p/d.jpg', 'pending');
    const { coverage } = tavik(['d.jpg', 'e.jpg'], ['/P/A.jpg', 'b.jpg', 'c.jpg']);
    expect(coverage).toEqual({ requested: 5, queued: 2, alreadyInFlight: 1, scheduledSkipped: 2 });
    expect(submit(['a.jpg', 'e.jpg']).status).toBe('done');
    stopJob(first.id);
    expect(stepsOf(submit(['a.jpg']))).toEqual(['adobe queued']);
  });

  test('each fired row belongs to the job that carries its file, and learns how that ended', () => {
    for (const file of ['a', 'b', 'c']) addScheduleRow(`/p/${file}.jpg`);
    const earlier = submit(['a.jpg']);
    const job = fire(['a.jpg', 'b.jpg'], ['a.jpg', 'b.jpg', 'c.jpg']);
    expect(scheduleRows()).toEqual([
      ['firing', null, earlier.id],
      ['firing', null, job.id],
      ['firing', null, null],
    ]);
    endRun('adobe', 'Sign-in expired');
    stopJob(job.id);
    endRun('adobe');
    expect(scheduleRows().slice(0, 2)).toEqual([
      ['error', 'Sign-in expired', null],
      ['error', STOPPED, null],
    ]);
  });

  test('a fired row tells that Auto Submit was off when the run began', () => {
    addScheduleRow('/p/a.jpg');
    fire(['a.jpg']);
    keepToDryRun(runs.started[0]!.stepId);
    endRun('adobe');
    expect(scheduleRows()).toEqual([['error', 'Uploaded but not submitted', null]]);
  });
});

test.each([
  ['fails', 'Sign-in expired', 'error', 'Sign-in expired'],
  ['ends', undefined, 'done', 'Submission failed'],
  ['is stopped', undefined, undefined, STOPPED],
])(
  'a large fired job that %s writes its rows over several turns, and is live until the last',
  async (_, error, status, text) => {
    const files = namesOf(ROWS_PER_TURN * 2 + 1);
    for (const file of files) addScheduleRow(`/p/${file}`);
    const job = fire(files);
    if (!status) stopJob(job.id);
    endRun('adobe', error);
    const firing = getDb()
      .prepare("SELECT count(*) FROM scheduled_submissions WHERE status = 'firing'")
      .pluck();
    for (const left of [ROWS_PER_TURN + 1, 1]) {
      expect([firing.get(), readJobsPayload().jobs.length]).toEqual([left, 1]);
      await nextTurn();
    }
    expect(scheduleRows()).toEqual(files.map(() => ['error', text, null]));
    expect(getJob(job.id)?.status).toBe(status);
  },
);

describe('the pass', () => {
  test('AI goes by the place in the job, an agency by the age of the job', () => {
    setActivePipelineCheck(() => true);
    tavik(namesOf(26));
    ai(['single.jpg']);
    setActivePipelineCheck((type) => type === 'adobe');
    submit(['later.jpg']);
    for (let step = 0; step < 3; step++) endRun('ai');
    setActivePipelineCheck(null);
    tick();
    for (let step = 0; step < 3; step++) endRun('adobe');
    const firstFiles = runs.started.map(({ files }) => files[0]);
    const described = ['/p/0.jpg', '/p/single.jpg', '/p/25.jpg'].map((path) => join(path));
    expect(firstFiles).toEqual([...described, '0.jpg', '25.jpg', 'later.jpg']);
  });

  test('the next part of a long request follows as many new photos of Auto as a part has', () => {
    const arrive = (files: string[]) => {
      for (const file of files) createJob({ intent: 'auto-watch', folder: '/p', files: [`/p/${file}`] });
    };
    ai(namesOf(85, 'long'));
    arrive(namesOf(40, 'new'));
    while (runs.started.length < 20) endRun('ai');
    ai(namesOf(3, 'few'));
    while (runs.started.length < 44) endRun('ai');
    arrive(['single.jpg']);
    while (runs.active.has('ai')) endRun('ai');
    const order = runs.started.flatMap(({ files }) =>
      files.map((path) => path.match(/long|new|few|single/)![0]),
    );
    const turn = (name: string, count: number) => Array<string>(count).fill(name);
    expect(order).toEqual([
      ...[
        ...turn('long', 25),
        ...turn('new', 25),
        ...turn('few', 3),
        ...turn('long', 25),
        ...turn('new', 15),
      ],
      ...[...turn('long', 25), 'single', ...turn('long', 10)],
    ]);
  });

  test.each([
    ['some files', ['/p/0.jpg'], undefined, ['1.jpg', '2.jpg']],
    ['some files, and was then given up', ['/p/0.jpg', '/p/1.jpg'], 'API error 401', ['2.jpg']],
    ['all files', namesOf(3).map((name) => `/p/${name}`), 'API error 400', undefined],
  ])('behind AI work that failed for %s only the described ones are sent', (_, undescribed, error, sent) => {
    const { job } = tavik(namesOf(3));
    const { stepId } = runs.active.get('ai')!;
    runs.active.delete('ai');
    if (error) onStepError(stepId, error, undescribed);
    else onStepCompleted(stepId, undescribed);
    expect(runs.active.get('adobe')?.files).toEqual(sent);
    const lost = { files: undescribed.map((path) => path.slice(3)) };
    const card = listTasks(({ type }) => type === 'adobe');
    expect(card).toMatchObject([{ status: sent ? 'running' : 'error', leftBehind: lost }]);
    expect(getJob(job.id)?.status).toBe(sent ? 'running' : 'error');
  });

  test('a fired row whose file still goes out is not called failed with the AI work of others', () => {
    const files = namesOf(26);
    tavik(files);
    for (const file of ['0.jpg', '25.jpg']) addScheduleRow(`/p/${file}`);
    fire(['0.jpg', '25.jpg']);
    endRun('ai', 'no model');
    expect(scheduleRows().map((row) => (row as string[])[0])).toEqual(['firing', 'firing']);
    endRun('ai', 'no model');
    expect(scheduleRows().map((row) => (row as string[])[1])).toEqual(['no model', 'no model']);
  });

  test.each([
    ['one of its runs fails', 'Login failed', false, ['Login failed', null]],
    ['the AI is stopped', undefined, true, [null, STOPPED]],
    ['a run fails and the AI is stopped', 'Login failed', true, ['Login failed', 'Login failed']],
  ])('fired rows learn how their job went when all of it is over: %s', (_, error, isStopped, texts) => {
    const files = ['a.jpg', 'b.jpg'];
    for (const file of files) addScheduleRow(`/p/${file}`);
    addTask({ type: 'ai', folder: '/p', files: ['b.jpg'] });
    expect(stepsOf(fire(files))).toEqual(['adobe running', 'ai running', 'adobe pending']);
    endRun('adobe', error);
    expect(scheduleRows().map((row) => (row as string[])[0])).toEqual(['firing', 'firing']);
    const sent = files.filter((_, at) => !texts[at]);
    for (const file of sent)
      getDb().exec(`INSERT INTO adobe_submissions (file_path, status) VALUES ('/p/${file}', 'submitted')`);
    if (isStopped) onStepStopping(runs.active.get('ai')!.stepId);
    runs.active.get('ai')!.askedToStop = isStopped;
    endRun('ai');
    if (!isStopped) endRun('adobe');
    expect(scheduleRows()).toEqual(texts.map((text) => [text ? 'error' : 'done', text, null]));
  });

  test('a fired row whose new texts a page gives up says that it was stopped, not that the agency failed', () => {
    setLostTextsHook(settleLostTexts);
    onTestFinished(() => setLostTextsHook(null));
    const words = JSON.stringify(namesOf(50));
    getDb().exec(`INSERT INTO image_metadata (file_path, file_mtime, title, description, keywords)
      VALUES ('/p/a.jpg', 1, 't', 'd', '${words}')`);
    addScheduleRow('/p/a.jpg');
    const { id } = addTask({ type: 'ai', folder: '/p', files: ['a.jpg'] });
    setActivePipelineCheck((type) => type === 'ai');
    expect(stepsOf(fire(['a.jpg']))).toEqual(['ai queued', 'adobe pending']);
    updateTaskStatus(id, 'stopped');
    setActivePipelineCheck(null);
    tick();
    expect(scheduleRows()).toEqual([['error', STOPPED, null]]);
  });

  test('a submission waits for all AI work on its files, also for that of another job', () => {
    setActivePipelineCheck(() => true);
    const other = ai(['/p/a.jpg', '/p/b.jpg']);
    const { job } = tavik(['a.jpg', 'new.jpg']);
    setActivePipelineCheck(null);
    getDb().prepare('UPDATE job_steps SET seq = 9 WHERE job_id = ?').run(other.id);
    tick();
    endRun('ai');
    expect(stepsOf(job)).toEqual(['ai done', 'adobe pending']);
    endRun('ai', 'no model');
    expect(runs.active.get('adobe')?.files).toEqual(['new.jpg']);
  });

  test('an agency is listed as waiting only while it has a queued step behind a closing run', () => {
    setActivePipelineCheck(() => true);
    setSubmitSlotWaitProvider(() => 'previous-run-closing');
    submit(['a.jpg'], 'getty');
    expect(readJobsPayload().slotWaits).toEqual([{ agency: 'getty', reason: 'previous-run-closing' }]);
  });

  test.each([
    ['is refused', () => 'adobe is disabled in Settings'],
    [
      'throws',
      () => {
        throw new Error('adobe is disabled in Settings');
      },
    ],
  ])('a start that %s fails its step and its task', (_, refuse) => {
    runs.refuse = refuse;
    expect(getJob(submit(['a.jpg']).id)?.status).toBe('error');
    expect(listTasks()).toMatchObject([{ status: 'error', error: 'adobe is disabled in Settings' }]);
  });

  test('refused starts neither nest nor keep other requests waiting', async () => {
    const depths = new Set<number>();
    const { stackTraceLimit } = Error;
    Error.stackTraceLimit = Number.POSITIVE_INFINITY;
    runs.refuse = () => {
      depths.add(new Error().stack!.split('\n').length);
      return 'no';
    };
    const { job } = tavik(namesOf(500));
    Error.stackTraceLimit = stackTraceLimit;
    expect(depths.size).toBe(1);
    expect(stepsOf(job)).toContain('ai queued');
    while (stepsOf(job).includes('ai queued')) await nextTurn();
    await nextTurn();
    expect(new Set(getStepsForJob(job.id).map(({ error }) => error))).toEqual(
      new Set(['no', 'dependency failed']),
    );
    expect(getJob(job.id)?.status).toBe('error');
  });

  test('a refusal of the portal ends the queued steps of its media type, once the run is over', () => {
    for (const file of ['b.jpg', 'c.MOV']) addScheduleRow(`/p/${file}`);
    getDb().exec("INSERT INTO adobe_submissions (file_path, status) VALUES ('/p/b.jpg', 'submitted')");
    submit(['running.mp4']);
    const [photos, mixed] = [submit(['a.jpg']), fire(['b.jpg', 'c.MOV'])];
    reportPortalRefusal('adobe', { kind: 'limit', message: 'Limit', mediaType: 'video' });
    const later = submit(['later.mp4']);
    getDb().prepare('UPDATE job_steps SET created_at = created_at + 1 WHERE job_id = ?').run(later.id);
    expect(stepsOf(mixed)).toEqual(['adobe queued']);
    endRun('adobe');
    expect([photos, mixed, later].flatMap(stepsOf)).toEqual(['adobe running', 'adobe error', 'adobe queued']);
    expect(cardOf('adobe', 'error')).toMatchObject({ batchGroup: mixed.id, error: 'Limit' });
    expect(scheduleRows()).toEqual([
      ['done', null, null],
      ['error', 'Limit', null],
    ]);
  });

  test('a listener that throws disturbs nobody', () => {
    const heard: unknown[] = [];
    const leave = [
      subscribeToStepEvents(() => {
        throw new Error('broken');
      }),
      subscribeToStepEvents((event) => heard.push(event)),
    ];
    const job = ai(['a.jpg']);
    endRun('ai', 'no model');
    for (const unsubscribe of leave) unsubscribe();
    expect(heard).toMatchObject([
      { kind: 'step-terminal', jobId: job.id, intent: 'ai-only', error: 'no model' },
    ]);
    expect(getJob(job.id)?.status).toBe('error');
  });
});

describe('stopping', () => {
  test('a stopping step holds its type; its end deletes the job and fails who waited for it', () => {
    const job = ai(namesOf(26));
    const waiting = tavik(['0.jpg']).job;
    tavik(['1.jpg']);
    const next = ai(['next.jpg']);
    stopJob(job.id);
    onStepCompleted(runs.active.get('ai')!.stepId);
    expect([job, next].flatMap(stepsOf)).toEqual(['ai stopping', 'ai stopped', 'ai queued']);
    endRun('ai');
    expect(getJob(job.id)).toBeUndefined();
    expect(getStepsForJob(waiting.id)).toMatchObject([{ status: 'error', error: 'dependency failed' }]);
    expect(taskStates()).toEqual(['ai running', 'adobe stopped', 'adobe stopped']);
    expect(cardOf('adobe', 'stopped').leftBehind).toEqual({ files: ['0.jpg'], stopped: true });
  });

  test('an error counts for a stopping step, and no report for one that is over', () => {
    const job = submit(['a.jpg']);
    const { stepId } = runs.active.get('adobe')!;
    stopJob(job.id);
    endRun('adobe', 'first');
    onStepError(stepId, 'second');
    onStepProgress(stepId, { completed: 1, total: 1 });
    expect(getStepsForJob(job.id)).toMatchObject([{ status: 'error', error: 'first', progress: null }]);
    expect(stopJob(job.id)).toBe(false);
  });

  test('a card cancels exactly its step, a type all that waits; tasks of the page stay', () => {
    const { job } = tavik(namesOf(75));
    const [running, queued] = listTasks();
    addTask({ type: 'ai', folder: '/page', files: ['a.jpg'], batchGroup: 'bg-1' });
    addTask({ type: 'getty', folder: '/p', batchGroup: 'job-gone' });
    expect([running, queued].map((task) => cancelStepOfTask(task!))).toEqual([false, true]);
    expect(stepsOf(job).slice(2)).toEqual(['ai stopped', 'adobe error', 'ai queued', 'adobe pending']);
    expect(cardOf('adobe', 'error').leftBehind).toEqual({ files: queued?.files, stopped: false });
    expect([cancelAgencyQueuedSteps('adobe'), cancelAgencyQueuedSteps('ai')]).toEqual([2, 1]);
    expect(listTasks().map(({ batchGroup }) => batchGroup)).toEqual([job.id, 'bg-1', job.id]);
  });

  test('a photo that is taken out of the queue of Auto stays behind alone', () => {
    ai(['busy.jpg']);
    const files = namesOf(3);
    for (const file of files) createJob({ intent: 'auto-watch', folder: '/p', files: [`/p/${file}`] });
    const { job } = tavik(files);
    const [, second] = listTasks(({ status }) => status === 'queued');
    cancelStepOfTask(second!);
    while (runs.active.has('ai')) endRun('ai');
    expect([stepsOf(job), runs.active.get('adobe')?.files]).toEqual([['adobe running'], ['0.jpg', '2.jpg']]);
    expect(cardOf('adobe', 'running').leftBehind?.files).toEqual(['1.jpg']);
  });

  test.each<[string, (other: Job) => void]>([
    ['its own job', ({ id }) => stopJob(id)],
    ['its card, while it waits', () => cancelStepOfTask(cardOf('ai', 'queued'), 'stopped')],
    ['its type, while it waits', () => cancelAgencyQueuedSteps('ai')],
  ])('a submission of which the AI still has one file ends when that work is stopped by %s', (_, stop) => {
    setActivePipelineCheck(() => true);
    const other = ai(['/p/a.jpg']);
    const { job } = tavik(['a.jpg', 'described.jpg']);
    getDb().prepare('UPDATE job_steps SET seq = 9 WHERE job_id = ?').run(other.id);
    setActivePipelineCheck((type) => type === 'ai' && runs.started.length > 0);
    tick();
    endRun('ai');
    expect([job, other].flatMap(stepsOf)).toEqual(['ai done', 'adobe pending', 'ai queued']);
    stop(other);
    tick();
    expect(getStepsForJob(job.id)[1]).toMatchObject({ status: 'error', error: 'dependency failed' });
    expect(cardOf('adobe', 'stopped').leftBehind).toMatchObject({ files: ['a.jpg', 'described.jpg'] });
  });

  test('a stop ends what has waited for the AI work, and nothing that is asked for before its run has ended', () => {
    const before = [
      tavik(['a.jpg']).job,
      createJob({ intent: 'tavik-submit', agency: 'getty', folder: '/p', files: ['a.jpg'] }),
    ];
    const ofPage = (type: TrackedAgency) => addTask({ type, folder: '/p', files: ['a.jpg'] }).id;
    const earlier = ofPage('shutterstock');
    updateTaskStatus(cardOf('ai', 'running').id, 'stopping');
    onStepStopping(runs.active.get('ai')!.stepId);
    const again = tavik(['a.jpg']).job;
    const later = ofPage('getty');
    runs.active.get('ai')!.askedToStop = true;
    endRun('ai');
    expect(before.map(({ id }) => getJob(id)?.status)).toEqual(['error', 'error']);
    expect([earlier, later].map((id) => getTask(id)?.status)).toEqual(['stopped', 'queued']);
    endRun('ai');
    expect(stepsOf(again)).toEqual(['ai done', 'adobe running']);
  });

  test('when Auto ends, what submissions wait for is described all the same, and only the rest is dropped', () => {
    const watched = namesOf(4).map((file) =>
      createJob({ intent: 'auto-watch', folder: '/p', files: [`/p/${file}`] }),
    );
    const { job } = tavik(['1.jpg', 'new.jpg']);
    const ofPage = addTask({ type: 'getty', folder: '/p', files: ['2.jpg', 'ready.jpg'] });
    stopAutoJobs(() => true);
    expect(watched.map(({ id }) => getJob(id)?.status)).toEqual([
      'stopping',
      'running',
      'running',
      undefined,
    ]);
    while (runs.active.has('ai')) endRun('ai');
    const described = runs.started.filter(({ type }) => type === 'ai').flatMap(({ files }) => files);
    expect(described).toEqual(['0.jpg', '1.jpg', '2.jpg', 'new.jpg'].map((name) => join('/p', name)));
    expect([stepsOf(job), runs.active.get('adobe')?.files]).toEqual([
      ['ai done', 'adobe running'],
      ['1.jpg', 'new.jpg'],
    ]);
    expect(getTask(ofPage.id)).toMatchObject({ status: 'queued', files: ['2.jpg', 'ready.jpg'] });
  });

  test('what waits for a removed AI step is never sent without its texts', () => {
    const other = ai(['other.jpg']);
    const { job } = tavik(['a.jpg']);
    removeJobStep(getStepsForJob(job.id)[0]!.id);
    stopJob(other.id);
    endRun('ai');
    expect(runs.active.get('adobe')).toBeUndefined();
    expect(getJob(job.id)?.status).toBe('error');
  });

  test('a job goes with its last step', () => {
    addScheduleRow('/p/b.jpg');
    const jobs = [submit(['a.jpg']), fire(['b.jpg'])];
    expect(jobs.map(({ id }) => removeJobStep(getStepsForJob(id)[0]!.id))).toEqual([false, true]);
    expect(readJobsPayload().jobs).toHaveLength(1);
    expect(scheduleRows()).toEqual([['error', STOPPED, null]]);
  });
});

test('steps and tasks follow a file and a folder that move', () => {
  submit(['done.jpg', 'My Photo.jpg']);
  submit(['/p/next.jpg']);
  markFileCompleted('adobe', '/p/done.jpg');
  updateFilePathInDb('/p/My Photo.jpg', '/p/My_Photo.jpg');
  updateFolderPathInDb('/p', '/q');
  const states = getProcessingStateForFiles(['/q/done.jpg', '/q/My_Photo.jpg', '/q/next.jpg', '/p/next.jpg']);
  expect(Object.fromEntries(states)).toEqual({
    '/q/My_Photo.jpg': 'submitting',
    '/q/next.jpg': 'submission-queued',
  });
  endRun('adobe');
  expect(runs.active.get('adobe')?.files).toEqual([join('/q/next.jpg')]);
});
