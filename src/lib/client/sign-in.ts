import { createStore } from '../view/store';

/**
 * A page on another device signs in once. That ends with a new password and with a restart of Corvalo, while the page
 * stays open: what is refused then waits here for the password, and is sent again.
 */
export const signIn = createStore({ isAsked: false });

/** Grows with each sign-in: a late refusal may be that of a request which left before it. */
let session = 0;

/** As `fetch`, but no request fails only because the sign-in has ended. */
export function fetchSignedIn(path: string, init: RequestInit = {}): Promise<Response> {
  // Nobody waits for the last words of a page. Where it lives on, they would arrive after newer ones.
  if (init.keepalive) return fetch(path, init);
  return sendSignedIn(
    () => fetch(path, init),
    ({ headers }) => headers.has(CHALLENGE),
    init.signal,
  );
}

/**
 * Routes answer 401, too, when an agency wants its user to sign in; only the sign-in here comes with this header.
 * Its refusals are not all 401: others say that it takes no password at the moment.
 */
export const CHALLENGE = 'WWW-Authenticate';

export async function sendSignedIn<Answer>(
  send: () => Promise<Answer>,
  isRefused: (answer: Answer) => boolean,
  signal?: AbortSignal | null,
): Promise<Answer> {
  for (;;) {
    if (signIn.get().isAsked) await signedIn(signal);
    signal?.throwIfAborted();
    const sentIn = session;
    const answer = await send();
    if (!isRefused(answer)) return answer;
    if (sentIn === session) signIn.set({ isAsked: true });
  }
}

/** For what the browser fetches by itself, like code: it only learns that it was refused, not why. */
export async function ensureSignedIn(): Promise<void> {
  await fetchSignedIn('/', { method: 'HEAD' }).catch(() => {});
}

/** Ends early for a request that is taken back. */
function signedIn(signal?: AbortSignal | null): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      unsubscribe();
      signal?.removeEventListener('abort', end);
      resolve();
    };
    const unsubscribe = signIn.subscribe(end);
    signal?.addEventListener('abort', end);
    if (signal?.aborted) end();
  });
}

/** The server answers again, here or in another tab of this browser. */
export function endSignIn(): void {
  session += 1;
  signIn.set({ isAsked: false });
}

export type SignInOutcome = 'signedIn' | 'wrongPassword' | 'tooManyTries' | 'locked' | 'noAnswer';

const REFUSALS: Record<number, SignInOutcome> = { 401: 'wrongPassword', 429: 'tooManyTries', 503: 'locked' };

export async function sendPassword(password: string): Promise<SignInOutcome> {
  try {
    const { type, status } = await fetch('/', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ token: password }),
      // Who is let in is sent on to the page, which is here already.
      redirect: 'manual',
    });
    if (type !== 'opaqueredirect') return REFUSALS[status] ?? 'noAnswer';
  } catch {
    return 'noAnswer';
  }
  endSignIn();
  return 'signedIn';
}
