/* The Pond5 website as a contributor meets it. */
import { AGENCIES } from '../../../common/agencies/agencies';
import { startPortal } from '../portal';
import { redirect } from '../portal-replies';
import { applyPage, takeForm } from './apply-csv';
import { myUploads, myUploadsRoutes } from './my-uploads';
import { COOKIE_DOMAIN, endSession, inEnglish, obstacleAt, SESSION_COOKIE, sessionRoutes } from './session';
import { addClip, type Clip, newPond5State } from './state';

export type Pond5StandIn = Awaited<ReturnType<typeof startPond5StandIn>>;

const contributorPage = inEnglish((visit, state) => {
  const { page, result } = visit.query;
  if (page === 'my_uploads') return obstacleAt('listing', visit, state) ?? myUploads(visit, state);
  if (page !== 'apply_csv') return redirect('/');
  return obstacleAt(result ? 'apply-result' : 'apply-form', visit, state) ?? applyPage(visit, state);
});

export async function startPond5StandIn() {
  const portal = await startPortal({
    hosts: [new URL(AGENCIES.pond5.website).hostname],
    state: newPond5State,
    routes: {
      ...sessionRoutes,
      ...myUploadsRoutes,
      'GET /index.php': contributorPage,
      'POST /index.php': takeForm,
    },
  });

  /** A clip that came there without Corvalo. */
  const add = (name: string, given?: Partial<Clip>) => addClip(portal.state, name, given);

  return Object.assign(portal, {
    /** As Chrome would have saved it after a sign-in. */
    sessionCookie: () => ({
      name: SESSION_COOKIE,
      value: portal.state.session,
      domain: COOKIE_DOMAIN,
      path: '/',
      secure: true,
      httpOnly: true,
      session: true,
    }),
    endSession: () => endSession(portal.state),
    /** Of all that arrived, listed or not. Oldest first. */
    names: (place: Clip['place'] = 'needs-edits') =>
      portal.state.clips.filter((clip) => clip.place === place).map(({ name }) => name),
    clip: (name: string) => portal.state.clips.findLast((clip) => clip.name === name),
    add,
    /** With a title, a description and so many keywords. */
    addDescribed: (name: string, keywordCount = 21) =>
      add(name, {
        title: 'Harbour at dusk',
        description: 'Boats moored in a harbour',
        keywords: Array.from({ length: keywordCount }, (_, at) => `word${at}`),
      }),
    addMany: (count: number) => Array.from({ length: count }, () => add(`other-${portal.state.nextId}.mp4`)),
  });
}
