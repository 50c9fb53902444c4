import { type PortalVisit, startPortal } from './portal';
import { json, page, redirect } from './portal-replies';

export const SAMPLE_PORTAL = 'https://portal.stand-in.test';

const SIGN_IN = 'https://id.stand-in.test/login';
const PAGE_SIZE = 2;

const state = () => ({
  password: 'secret',
  session: 'first',
  /** Whom it takes for a robot, whatever cookies they bring. */
  turnsAway: 'nobody' as 'nobody' | 'headless' | 'everybody',
  files: ['a.jpg', 'b.jpg', 'c.jpg', 'd.jpg', 'e.jpg'],
});

function isSignedIn(
  { cookies, headers }: PortalVisit,
  { session, turnsAway }: ReturnType<typeof state>,
): boolean {
  const isHeadless = headers['user-agent']?.includes('Headless');
  return (
    cookies.session === session && turnsAway !== 'everybody' && !(turnsAway === 'headless' && isHeadless)
  );
}

/** Chrome's own question about a password. It takes each for a leaked one when it gets its hash back. */
function tellLeak({ body }: PortalVisit) {
  const hash = body.indexOf('1a21', 'hex') + 1;
  return { body: Buffer.concat([Buffer.from('0a0012', 'hex'), body.subarray(hash, hash + 34)]) };
}

/** No agency's portal: the least that the shared browser steps can be tried on. Its sign-in has a host of its own. */
export function startSamplePortal() {
  return startPortal({
    hosts: ['portal.stand-in.test', 'id.stand-in.test', 'passwordsleakcheck-pa.googleapis.com'],
    state,
    routes: {
      'GET /': (visit, now) =>
        isSignedIn(visit, now) ? page('<h1 id="home">Your files</h1>') : redirect(SIGN_IN),
      'GET /login': () =>
        page(`<form method="post">
          <input name="email" value="old"><input name="password" type="password"><button id="send">Log in</button>
        </form>`),
      'POST /login': ({ fields }, { password, session }) =>
        fields.password === password
          ? redirect(SAMPLE_PORTAL, `session=${session}; Domain=stand-in.test; Secure; HttpOnly`)
          : redirect(SIGN_IN),
      'GET /files': (visit, now) => {
        if (!isSignedIn(visit, now)) return redirect(SIGN_IN);
        const end = Number(visit.query.page) * PAGE_SIZE;
        return json({ names: now.files.slice(end - PAGE_SIZE, end), more: end < now.files.length });
      },
      'POST /v1/leaks:lookupSingle': tellLeak,
      'POST /files': (visit, now) => json({}, isSignedIn(visit, now) ? 201 : 401),
      'GET /popups': () =>
        page(`<button id="onesignal-slidedown-cancel-button" onclick="this.remove()">Later</button>
          <div class="MuiDialog-paper">
            <button>Agree and Continue later</button><button onclick="this.remove()"> Agree and Continue </button>
          </div>`),
    },
  });
}
