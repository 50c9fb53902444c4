import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { isTerminal, type Job, type StepStatus } from '../../../common/jobs/jobs';
import {
  addScheduleRow,
  beginProcess,
  endRun,
  namesOf,
  runs,
  scheduleRows,
  stepsOf,
  taskStates,
  withScriptedRuns,
} from '../../../tests/scripted-runs';
import { deleteFileRecordsFromDb, updateFilePathInDb } from '../library/records/rekey-file';
import { keepTasks, stopKeepingTasks } from '../status-controller/queue/kept-tasks';
import {
  addTask,
  claimTask,
  listTasks,
  markFileCompleted,
  updateTaskStatus,
} from '../status-controller/queue/processing-queue';
import { getDb } from '../storage/database';
import { listUnfinished } from '../storage/unfinished-work';
import {
  createJob,
  discardInterruptedJobs,
  getActiveJobs,
  getInterruptedJobs,
  getJob,
  getStep,
  getStepsForJob,
  onStepProgress,
  onStepStopping,
  recoverOnStartup,
  reportPortalRefusal,
  resumeInterruptedJobs,
  startWatchdog,
  stopJob,
  stopWatchdog,
  suspendCoordinator,
  tick,
} from '.';

withScriptedRuns();

const tavik = (files: string[], readyFiles: string[] = []) =>
  createJob({ intent: 'tavik-submit', agency: 'adobe', folder: '/p', files, readyFiles });
const submit = (file: string) =>
  createJob({
    intent: 'submit-only',
    agency: 'adobe',
    folder: '/p',
    files: [file],
    scheduleKeys: [{ filePath: `/p/${file}`, agency: 'adobe' }],
  });

function restart(): void {
  beginProcess();
  recoverOnStartup();
}

function markReady(names: string[]): void {
  const row = getDb().prepare(
    "INSERT INTO image_metadata (file_path, file_mtime, title, description, keywords) VALUES (?, 0, 't', 'd', ?)",
  );
  for (const name of names) row.run(join('/p', name), JSON.stringify(namesOf(30)));
}

function endAllRuns(): void {
  while (runs.active.size > 0) for (const type of [...runs.active.keys()]) endRun(type);
}

test('a resumed AI step leaves out the files that it had finished, but for those that are to get new texts', () => {
  const job = createJob({ intent: 'ai-only', folder: '/p', files: namesOf(4) });
  const stepId = getStepsForJob(job.id)[0]!.id;
  for (const file of ['/p/0.jpg', '/p/2.jpg', '/p/3.jpg'])
    onStepProgress(stepId, { completed: 1, total: 4 }, file);
  restart();
  updateFilePathInDb('/p/2.jpg', '/p/renamed.jpg');
  addTask({ type: 'ai', folder: '/p', files: ['3.jpg'] });
  resumeInterruptedJobs();
  expect(listTasks(({ stepId }) => Boolean(stepId)).map(({ files }) => files)).toEqual([
    [join('/p/1.jpg'), join('/p/3.jpg')],
  ]);
  endAllRuns();
  expect(listUnfinished('described')).toEqual([]);
});

test('a file that has its texts by the turn of its AI step gets others only where somebody asks for new ones', () => {
  const intents = ['ai-only', 'tavik-submit', 'auto-watch', 'ai-only', 'tavik-submit'] as const;
  const names = intents.map((intent, at) => `${intent}-${at}.jpg`);
  for (const [at, intent] of intents.entries())
    createJob({ intent, agency: 'adobe', folder: '/p', files: [names[at]!] });
  addTask({ type: 'ai', folder: '/p', files: names.slice(4) });
  markReady(names);
  endAllRuns();
  const described = runs.started.flatMap(({ type, files }) => (type === 'ai' ? files : []));
  expect(described).toEqual([names[0], names[3], names[4]].map((name) => join('/p', name!)));
  expect(getActiveJobs()).toEqual([]);
});

describe('work that pages had queued', () => {
  const names = namesOf(4);
  const request = { type: 'ai', folder: '/p', batchGroup: 'bg-1', batchGroupTotal: 4 } as const;
  const options = { keywordsOverride: 'harbour' };

  beforeEach(() => {
    const first = addTask({ ...request, files: names.slice(0, 2), options });
    addTask({ ...request, files: names.slice(2), options });
    claimTask(first.id);
    markFileCompleted('ai', '/p/0.jpg');
    stopKeepingTasks();
    // The end of the program stops its runs.
    updateTaskStatus(first.id, 'stopped');
    keepTasks();
    // As earlier versions did, which kept AI work only.
    getDb().exec(`UPDATE settings SET value = replace(value, '"type":"ai",', '')`);
    restart();
    updateFilePathInDb('/p/1.jpg', '/p/renamed.jpg');
  });

  test('is asked about as one request, and goes on with the files that are left', () => {
    expect(listTasks()).toEqual([]);
    expect(getInterruptedJobs()).toEqual([
      { id: 'bg-1', intent: 'ai-only', agency: null, folder: '/p', totalFiles: 3 },
    ]);
    getDb().exec("INSERT INTO image_metadata (file_path, file_mtime) VALUES ('/p/3.jpg', 1)");
    deleteFileRecordsFromDb('/p/3.jpg');
    resumeInterruptedJobs();
    const again = { status: 'queued', options, batchGroup: 'bg-1', batchGroupTotal: 2 };
    expect(listTasks()).toMatchObject([
      { ...again, files: [join('/p/renamed.jpg')] },
      { ...again, files: [join('/p/2.jpg')] },
    ]);
    expect(getInterruptedJobs()).toEqual([]);
    // Cut off once more.
    stopKeepingTasks();
    restart();
    expect(getInterruptedJobs()).toMatchObject([{ totalFiles: 2 }]);
  });

  test.each([
    ['resumed', resumeInterruptedJobs, ['ai running', 'adobe pending', 'ai queued']],
    // By then nobody wants other texts for the complete one.
    ['discarded', discardInterruptedJobs, ['ai done', 'adobe queued', 'ai running']],
  ])(
    'tells which texts are wanted, so no job describes or sends its files until it is %s',
    (_, answer, then) => {
      markReady(['ready.jpg', '3.jpg']);
      const job = tavik(['2.jpg'], ['ready.jpg', '3.jpg']);
      const waiting = ['ai queued', 'adobe pending', 'ai queued', 'adobe pending'];
      expect([runs.active.get('adobe')?.files, stepsOf(job)]).toEqual([
        ['ready.jpg'],
        ['adobe running', ...waiting],
      ]);
      answer();
      expect(stepsOf(job)).toEqual(['adobe running', ...then, 'adobe pending']);
    },
  );

  test('goes on with what a submission had not sent yet', () => {
    discardInterruptedJobs();
    const leftBehind = { files: ['refused.jpg'], reason: 'No' };
    const submit = (type: TrackedAgency) =>
      addTask({ type, folder: '/p', files: names, options: { dryRun: false }, leftBehind });
    const [{ id }, next] = [submit('adobe'), submit('getty')];
    claimTask(id);
    for (const file of names.slice(1)) markFileCompleted('adobe', `/p/${file}`);
    stopKeepingTasks();
    restart();
    expect(getInterruptedJobs()).toEqual([
      { id, intent: 'submit-only', agency: 'adobe', folder: '/p', totalFiles: 1 },
      { id: next.id, intent: 'submit-only', agency: 'getty', folder: '/p', totalFiles: 4 },
    ]);
    resumeInterruptedJobs();
    expect(taskStates()).toEqual(['adobe queued', 'getty queued']);
    const rest = { files: [join('/p/0.jpg')], options: { dryRun: false }, leftBehind };
    expect(listTasks()[0]).toMatchObject(rest);
  });

  test('is forgotten when the user discards it, or had stopped it', () => {
    expect(discardInterruptedJobs()).toBe(1);
    updateTaskStatus(addTask({ type: 'ai', folder: '/p', files: names }).id, 'stopping');
    stopKeepingTasks();
    restart();
    expect([getInterruptedJobs(), listUnfinished('ai-task')]).toEqual([[], []]);
  });
});

describe('killed at any moment', () => {
  const TABLES = ['jobs', 'job_steps', 'scheduled_submissions'] as const;
  type Row = { id: string; job_id: string; status: StepStatus; depends_on: string | null };
  type Moment = Record<(typeof TABLES)[number], Row[]>;

  /** What the disk holds after each commit of the work. */
  function momentsOf(work: () => void): Moment[] {
    const db = getDb();
    const moments: Moment[] = [];
    const statements = Object.getPrototypeOf(db.prepare('SELECT 1'));
    const { run } = statements;
    const spy = vi.spyOn(statements, 'run').mockImplementation(function (this: unknown, ...values) {
      const result = run.apply(this, values);
      const dump = () => TABLES.map((table) => [table, db.prepare(`SELECT * FROM ${table}`).all()]);
      if (!db.inTransaction) moments.push(Object.fromEntries(dump()));
      return result;
    });
    try {
      work();
    } finally {
      spy.mockRestore();
    }
    return moments;
  }

  function returnTo(moment: Moment): void {
    for (const table of TABLES) getDb().exec(`DELETE FROM ${table}`);
    for (const table of TABLES) {
      for (const row of moment[table]) {
        const values = Object.values(row);
        getDb()
          .prepare(`INSERT INTO ${table} VALUES (${values.map(() => '?')})`)
          .run(values);
      }
    }
  }

  /** The steps that are still owed: not over, not stopped by the user, and not behind one that is. */
  function owedSteps({ jobs, job_steps: steps }: Moment): string[] {
    const isOwed = (step: Row): boolean => {
      if (isTerminal(step.status) || jobs.find(({ id }) => id === step.job_id)?.status !== 'running')
        return false;
      const before = steps.find(({ id }) => id === step.depends_on);
      return step.status !== 'pending' || before?.status === 'done' || (!!before && isOwed(before));
    };
    return steps.filter(isOwed).map(({ id }) => id);
  }

  test.each<[string, () => void]>([
    ['all goes well', () => {}],
    ['a run fails', () => endRun('ai', 'no model')],
    ['the first job is stopped', () => stopJob(getActiveJobs()[0]!.id)],
  ])('when %s: each owed step runs once, alone, and nothing waits for ever', (_, incident) => {
    addScheduleRow('/p/fired.jpg');
    const moments = momentsOf(() => {
      tavik(namesOf(30), ['ready.jpg']);
      createJob({ intent: 'tavik-submit', agency: 'getty', folder: '/p', files: ['0.jpg'] });
      submit('fired.jpg');
      incident();
      endAllRuns();
    });
    expect(moments.length).toBeGreaterThan(10);
    for (const moment of moments) {
      returnTo(moment);
      restart();
      expect(runs.started).toEqual([]);
      resumeInterruptedJobs();
      endAllRuns();
      expect(runs.started.map(({ stepId }) => stepId).sort()).toEqual(owedSteps(moment).sort());
      expect(runs.overlaps).toBe(0);
      expect(getActiveJobs()).toEqual([]);
      expect(listTasks(({ status }) => !isTerminal(status))).toEqual([]);
      expect(getDb().prepare('SELECT * FROM scheduled_submissions WHERE job_id IS NOT NULL').all()).toEqual(
        [],
      );
    }
  });
});

test('a run that the shutdown stops is resumed, without the files that are ready by now', () => {
  const job = tavik(namesOf(27));
  suspendCoordinator();
  runs.active.get('ai')!.askedToStop = true;
  endRun('ai');
  expect(runs.started).toHaveLength(1);
  markReady(namesOf(26));
  restart();
  expect(getInterruptedJobs()).toMatchObject([{ id: job.id }]);
  resumeInterruptedJobs();
  expect(stepsOf(job)).toEqual(['ai done', 'adobe running', 'ai running', 'adobe pending']);
  expect(runs.active.get('ai')?.files).toEqual([join('/p/26.jpg')]);
  expect(getInterruptedJobs()).toEqual([]);
});

test.each<[string, number, (job: Job) => void]>([
  ['at a restart', 1, restart],
  [
    'at one of an earlier version',
    1,
    ({ id }) => {
      getDb().prepare('DELETE FROM jobs WHERE id = ?').run(id);
      restart();
    },
  ],
  [
    'after its stop',
    26,
    ({ id }) => {
      stopJob(id);
      endRun('ai');
    },
  ],
])('a submission whose first AI step has gone %s is sent when the rest is described', (_, count, part) => {
  const job = createJob({ intent: 'ai-only', folder: '/p', files: namesOf(count) });
  const readyFiles = ['ready.jpg'];
  createJob({ intent: 'tavik-submit', agency: 'getty', folder: '/p', files: ['last.jpg'], readyFiles });
  const waiting = tavik(['0.jpg', 'last.jpg']);
  endRun('ai');
  expect(stepsOf(waiting)).toEqual(['adobe pending']);
  part(job);
  expect(getJob(job.id)).toBeUndefined();
  resumeInterruptedJobs();
  endRun('ai');
  expect(stepsOf(waiting)).toEqual(['adobe running']);
});

test('a run that was being stopped when the program ended is not resumed, but what was asked for since', () => {
  const stopped = submit('a.jpg');
  onStepStopping(runs.active.get('adobe')!.stepId);
  const again = submit('a.jpg');
  restart();
  expect(getInterruptedJobs()).toMatchObject([{ id: again.id }]);
  resumeInterruptedJobs();
  expect([getJob(stopped.id), stepsOf(again)]).toEqual([undefined, ['adobe running']]);
});

test('new work starts nothing that was cut off before the answer, and waits only for texts from it', () => {
  addScheduleRow('/p/fired.jpg');
  const jobs = [submit('fired.jpg'), tavik(namesOf(51))];
  endRun('ai');
  restart();
  submit('due.jpg');
  createJob({ intent: 'auto-watch', folder: '/p', files: ['/p/new.jpg'] });
  const relying = createJob({ intent: 'tavik-submit', agency: 'getty', folder: '/p', files: ['50.jpg'] });
  endAllRuns();
  expect(stepsOf(relying)).toEqual(['getty pending']);
  expect(discardInterruptedJobs()).toBe(2);
  expect(runs.started.map(({ files }) => files)).toEqual([['due.jpg'], [join('/p/new.jpg')]]);
  expect(scheduleRows()).toEqual([['error', 'Submission failed', null]]);
  expect(getStepsForJob(relying.id)).toMatchObject([{ error: 'dependency failed' }]);
  expect(jobs.map(({ id }) => getJob(id))).toEqual([undefined, undefined]);
});

test.each([
  ['the agency refuses the account', () => reportPortalRefusal('adobe', { kind: 'refusal', message: 'No' })],
  [
    'a full disk keeps it from being discarded',
    () => {
      getDb().pragma('query_only = ON');
      expect(discardInterruptedJobs).toThrow();
      getDb().pragma('query_only = OFF');
    },
  ],
])('a submission that was cut off still waits for its answer when %s', (_, incident) => {
  const job = submit('a.jpg');
  restart();
  incident();
  tick();
  expect([getInterruptedJobs().length, runs.started]).toEqual([1, []]);
  resumeInterruptedJobs();
  expect(stepsOf(job)).toEqual(['adobe running']);
});

test('discarding deletes a job that was partly done, and starts nothing of it', () => {
  const job = tavik(namesOf(26));
  endRun('ai');
  restart();
  discardInterruptedJobs();
  expect([getJob(job.id), runs.started]).toEqual([undefined, []]);
});

describe('the watchdog', () => {
  const pass = (minutes: number) => vi.advanceTimersByTime(minutes * 60_000);
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
    startWatchdog((type) => runs.active.has(type));
  });
  afterEach(() => {
    stopWatchdog();
    vi.useRealTimers();
  });

  test('leaves a slow run alone, starts a vanished one twice more and then fails it', () => {
    submit('a.jpg');
    pass(60);
    expect(runs.started).toHaveLength(1);
    for (const [minutes, starts] of [
      [1, 2],
      [4, 2],
      [1, 3],
    ] as const) {
      runs.active.clear();
      pass(minutes);
      expect([runs.started.length, taskStates()]).toEqual([starts, ['adobe running']]);
    }
    runs.active.clear();
    pass(5);
    const failed = { status: 'error', error: 'stuck: exceeded retry limit' };
    expect([getStep(runs.started[0]!.stepId), ...listTasks()]).toMatchObject([failed, failed]);
  });

  test('gives back the claim of a page that went away, which no run of a job calls done', () => {
    claimTask(addTask({ type: 'adobe', folder: '/p' }).id);
    submit('a.jpg');
    endRun('adobe');
    pass(1);
    expect(taskStates()).toEqual(['adobe running']);
    pass(1);
    expect(taskStates()).toEqual(['adobe queued']);
  });

  test.each([
    ['a step', () => submit('a.jpg')],
    [
      'a page',
      () => {
        claimTask(addTask({ type: 'adobe', folder: '/p' }).id);
        runs.active.set('adobe', { stepId: '', type: 'adobe', files: [], askedToStop: false });
      },
    ],
  ])('frees the slot when the run of %s ignores Stop on its card', (_, start) => {
    start();
    pass(60);
    expect(taskStates()).toEqual(['adobe running']);
    updateTaskStatus(listTasks()[0]!.id, 'stopping');
    pass(2);
    expect(runs.released).toEqual([]);
    pass(1);
    const unfinished = listTasks(({ status }) => !isTerminal(status));
    expect([runs.released, getActiveJobs(), unfinished]).toEqual([['adobe'], [], []]);
  });

  test('frees the slot of a run that does not stop', () => {
    const [hanging, next] = [submit('a.jpg'), submit('b.jpg')];
    stopJob(hanging.id);
    pass(1);
    expect(runs.released).toEqual([]);
    pass(1);
    expect([runs.released, getJob(hanging.id), stepsOf(next)]).toEqual([
      ['adobe'],
      undefined,
      ['adobe running'],
    ]);
    expect(listTasks(({ status }) => !isTerminal(status))).toMatchObject([
      { batchGroup: next.id, status: 'running' },
    ]);
  });
});
