/* The listing with its two tables, the uploader's endpoint, and sending clips to the curator. */
import type { PortalVisit } from '../portal';
import { json, type PortalReply, page, script } from '../portal-replies';
import { escapeHtml, isSignedIn, obstacleAt, type Routes } from './session';
import { addClip, type Clip, listedClips, type Pond5State } from './state';

const USUAL_PAGE = 40;
const LARGEST_PAGE = 800;
const NEWEST_FIRST = '102';
export const NEEDS_EDITS = '21';

const cells = (...texts: unknown[]) =>
  texts.map((text) => `<td>\n  ${escapeHtml(`${text}`)}\n</td>`).join('');

function technicalRow({ id, name, size }: Clip): string {
  return `<tr><td><input type="hidden" name="BSITEM${id}" value="${id}"></td>${cells(id, name, '29.97', size)}</tr>`;
}

function detailsRow({ id, name, title, description, keywords }: Clip): string {
  const box = `<input type="checkbox" name="ASITEM${id}" value="${id}" ${name.startsWith('locked-') ? 'disabled' : ''}>`;
  return `<tr><td>${box}</td>${cells(id, title, description, `[${keywords.length}] ${keywords.join(', ')}`)}</tr>`;
}

const UPLOAD_BUTTONS = {
  // A link of the same class stands first, and opens nothing.
  usual:
    '<a class="js-uploadModal">Help</a> <button id="p5_km_uploadbtn" class="js-uploadModal">Upload New File</button>',
  'class-only': '<button class="js-uploadModal">Upload New File</button>',
  missing: '',
};

const ACTIONS = `<select name="idactionsel"><option value="">ACTIONS<option value="sendtocurator">Submit</select>
  <input type="submit" name="submit" value="Execute">`;

export function myUploads({ query }: PortalVisit, state: Pond5State): PortalReply {
  const { plays, delays } = state;
  const size = Math.min(Number(query.max_per_page ?? USUAL_PAGE), LARGEST_PAGE);
  const end = Number(query.pagenum ?? 1) * size;
  const all =
    query.status === NEEDS_EDITS
      ? listedClips(state)
      : state.clips.filter((clip) => !clip.hiddenReads).reverse();
  if (query.ordby !== NEWEST_FIRST) all.reverse();
  const clips = all.slice(end - size, end);
  if (clips.length < size) for (const clip of state.clips) if (clip.hiddenReads) clip.hiddenReads--;
  return page(`<title>My Uploads</title><form id="searchform"><input name="search"></form>
    ${UPLOAD_BUTTONS[plays.uploadButton ?? 'usual']}
    <form method="post" action="/actions" onsubmit="return confirm('Send the selected clips to the curator?')">
      ${plays.noActions ? '' : ACTIONS}
      <table hidden>${clips.map(technicalRow).toReversed().join('')}</table>
      <table>${clips.map(detailsRow).join('')}</table>
    </form>
    ${plays.lightbox ? '<div style="position: fixed; inset: 0; background: #0008"></div>' : ''}
    <script>window.delays = ${JSON.stringify(delays)}; window.texts = { guest: 'You must be logged in' }</script>
    <script src="/static/uploader.js"></script>`);
}

export const myUploadsRoutes: Routes = {
  'GET /static/uploader.js': () => script('pond5/in-page/uploader.js'),
  'POST /upload': (visit, state) => {
    const { name = '' } = visit.query;
    const size = visit.body.length;
    visit.body = Buffer.alloc(0);
    if (!isSignedIn(visit, state)) return json({ error: 'Signed out' }, 401);
    if (name.startsWith('refuse-') || !size) return json({ error: 'This file is not accepted' }, 422);
    addClip(state, name, {
      size,
      hiddenReads: name.startsWith('lost-') ? Infinity : state.delays.hiddenReads,
    });
    return json({});
  },
  'POST /actions': (visit, state) => {
    const obstacle = obstacleAt('listing', visit, state);
    if (obstacle) return obstacle;
    const ticked = listedClips(state).filter(({ id }) => visit.fields[`ASITEM${id}`]);
    if (visit.fields.idactionsel === 'sendtocurator' && ticked.length) {
      for (const clip of ticked) clip.place = 'review';
      state.submissions.push(ticked.map(({ name }) => name));
    }
    return page('<title>Pond5</title><p>Thank you.</p>');
  },
};
