import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { refuse, serve } from '../../../tests/page/serve';
import { inPage } from '../../../tests/page/test-page';
import { callServer } from '../../lib/client/api';
import { signIn } from '../../lib/client/sign-in';
import { atFirstUse } from '../common/at-first-use';
import { SignInDialog } from './SignInDialog';

let isSignedIn: boolean;
let saved: unknown[];

beforeEach(() => {
  isSignedIn = false;
  saved = [];
  signIn.set({ isAsked: false });
  const unlessEnded =
    (answer: () => object, status = 401) =>
    () =>
      isSignedIn ? answer() : new Response('{}', { status, headers: { 'WWW-Authenticate': 'Bearer' } });
  serve({
    'PUT /api/metadata': (body) => unlessEnded(() => ({ count: saved.push(body) }))(),
    'GET /api/workspaces': unlessEnded(() => ['/p'], 429),
    'HEAD /': unlessEnded(() => ({})),
    'GET /api/approvals': () => refuse(401, 'Sign in to the agency'),
    'POST /': ({ token }) => {
      if (token !== 'sofa') return refuse(token === 'guess' ? 429 : 401, 'Unauthorized');
      isSignedIn = true;
      return Object.defineProperty(new Response(), 'type', { value: 'opaqueredirect' });
    },
  });
  render(<SignInDialog />, { wrapper: inPage().wrapper });
});

afterEach(() => vi.unstubAllGlobals());

const edit = (title: string, more = {}) =>
  callServer('/api/metadata', { method: 'PUT', body: { title }, ...more });

it('asks once for the password, and then sends in their order what was refused and what came since', async () => {
  const user = userEvent.setup();
  const answers = [edit('first'), callServer('/api/workspaces')];
  const field = await screen.findByLabelText('The password you set on your computer');
  answers.push(edit('second'));
  const leaving = new AbortController();
  const takenBack = expect(edit('third', { signal: leaving.signal })).rejects.toThrow('aborted');
  leaving.abort();
  await takenBack;

  await user.type(field, 'guess{Enter}');
  await screen.findByText(/^Too many wrong passwords/);
  await user.clear(field);
  await user.type(field, 'chair{Enter}');
  await screen.findByText('Incorrect password');
  await user.type(field, 'sofa{Enter}');
  expect((await Promise.all(answers)).map(({ status }) => status)).toEqual([200, 200, 200]);
  expect(saved).toEqual([{ title: 'first' }, { title: 'second' }]);
  expect(screen.queryByRole('dialog')).toBeNull();
});

it('fetches the code of a screen again that was refused', async () => {
  const Report = atFirstUse(async () => {
    if (!isSignedIn) throw new TypeError('Failed to fetch');
    return () => <p>report</p>;
  });
  render(<Report />);
  await userEvent.type(await screen.findByLabelText(/^The password/), 'sofa{Enter}');
  await screen.findByText('report');
});

it('leaves alone what an agency refuses, and the last words of a page', async () => {
  const answers = await act(() =>
    Promise.all([callServer('/api/approvals'), edit('last', { keepalive: true })]),
  );
  expect(answers.map(({ status }) => status)).toEqual([401, 401]);
  expect(screen.queryByRole('dialog')).toBeNull();
});
