/* Apply CSV, and the login that every run may ask for. */
import { describe, expect, it, vi } from 'vitest';
import { pauses } from '../helpers/depositphotos-pauses';
import {
  APPLY,
  agency,
  ask,
  chrome,
  described,
  ended,
  PATIENT,
  run,
  runAgainstDepositphotos,
  start,
  textOf,
} from '../helpers/depositphotos-runs';
import { keepOneChrome } from '../helpers/kept-chrome';

vi.mock('../../../server/lib/waits', async (original) =>
  (await import('../helpers/depositphotos-pauses')).shortPauses(await original()),
);
vi.mock(
  '../../../server/submission/browser/navigation',
  async () => (await import('../helpers/hurried-page')).hurriedNavigation,
);
vi.mock('../../../server/submission/browser/chrome/launcher', { spy: true });
vi.mock('../../../server/submission/browser/chrome/process', { spy: true });

runAgainstDepositphotos();

/** At the first pause in which the wizard stands at this step. */
const atStep = (step: number, act: () => unknown) => () => {
  pauses.during = () => {
    if (agency.state.wizard.step !== step) return;
    pauses.during = () => {};
    return act();
  };
};

async function expectEnd(status: string, step: number, isApplied: boolean, play: () => unknown) {
  agency.add('a.jpg');
  play();
  const { summary } = await run(described('a.jpg'), APPLY);
  expect(summary).toMatchObject({ csv: { status }, applied: isApplied ? ['a.jpg'] : [] });
  expect(Boolean(agency.item('a.jpg')?.description)).toBe(isApplied);
  expect(agency.state.wizard.step).toBe(step);
}

describe('in one hidden Chrome', () => {
  keepOneChrome();

  it('sets Editorial only where the text is ours, and overwrites nothing', async () => {
    const files = described('new.jpg', 'ours.jpg', 'stuck.jpg', 'other.jpg', 'twice.jpg', 'absent.jpg');
    agency.add('new.jpg', { keywords: ['own'] });
    for (const name of ['ours.jpg', 'stuck.jpg']) agency.add(name, { ...textOf(name), editorial: true });
    agency.add('other.jpg', { description: 'A rally in Berlin', editorial: true });
    for (const _ of [1, 2]) agency.add('twice.jpg');
    agency.state.plays.keepsEditorial = ['stuck.jpg'];
    agency.state.wizard.step = 7;
    const { last, summary, codes } = await run(files, APPLY);
    expect(last.message).toContain('If it is the same photo, check Editorial there, too.');
    expect(summary).toMatchObject({
      ...{
        applied: ['new.jpg'],
        alreadyMatching: ['ours.jpg'],
        flagsNotSet: ['stuck.jpg'],
        staleBatch: 'closed',
      },
      ...{ alreadyDifferent: ['other.jpg'], sameNameTwice: ['twice.jpg'], notFound: ['absent.jpg'] },
    });
    expect(agency.item('other.jpg')).toMatchObject({ description: 'A rally in Berlin', editorial: true });
    expect(agency.state.imports[1]?.text).toBe('Filename,Editorial\nours.jpg,no\nstuck.jpg,no\n');
    expect(codes).not.toContain('checkingPortal');
  });

  const neverFinish = () => Object.assign(agency.state.plays, { applyNeverFinishes: true });

  it.each([
    ['a busy wizard', 'busy', 2, false, () => Object.assign(agency.state.wizard, { step: 2 })],
    ['a stop before the apply', 'aborted', 1, false, atStep(2, () => ask('stop'))],
    ['a stop after the apply', 'applied', 1, true, atStep(6, () => ask('stop'))],
    ['an apply that never ends', 'unconfirmed', 6, true, neverFinish],
  ])('meets %s', (_, status, step, isApplied, play) => expectEnd(status, step, isApplied, play));
});

it('meets a logout before the apply', async () => {
  const logOut = () => {
    agency.state.plays.userLogsIn = true;
    agency.endSession();
  };
  await expectEnd('applied', 1, true, atStep(2, logOut));
});

describe('the login', () => {
  it('is asked for in a window once, and holds runs off meanwhile', async () => {
    agency.endSession();
    const login = ask('login');
    const seenLogins = () => agency.requests().filter(({ path }) => path === '/login.html').length;
    await expect.poll(seenLogins, PATIENT).toBeGreaterThan(0);
    expect(await start(['a.jpg'])).toMatchObject([409, { code: 'loginInProgress' }]);
    agency.state.plays.userLogsIn = true;
    expect(await login).toEqual([200, { ok: true, via: 'manual' }]);
    await expect.poll(() => ask('login'), PATIENT).toEqual([200, { ok: true, via: 'saved-session' }]);
    expect(chrome?.modes()).toEqual(['headless', 'visible', 'headless', 'headless']);
  });

  it.each([
    ['Stop', () => ask('stop'), { message: expect.stringContaining('Stopped before any file was sent.') }],
    ['the closed window', () => chrome?.closeWindow(), { code: 'loginWindowClosed', params: {} }],
  ])('is given up at %s', async (_, act, ending) => {
    agency.endSession();
    await start(described('a.jpg'));
    const inWindow = () =>
      agency
        .requests()
        .some(({ path, headers }) => path.includes('page1') && !headers['user-agent']?.includes('Headless'));
    await expect.poll(inWindow, PATIENT).toBe(true);
    await act();
    expect((await ended()).last).toMatchObject(ending);
  });

  it('is given up after five minutes', async () => {
    agency.endSession();
    pauses.isUserAway = true;
    expect((await run(described('a.jpg'))).last).toMatchObject({ code: 'loginNotCompleted', stage: 'error' });
    expect(agency.ftp.journal).toEqual([]);
  });
});
