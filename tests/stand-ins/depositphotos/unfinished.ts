/* The Unfinished list, and the two ways into it. */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { json, page } from '../portal-replies';
import type { FtpStandIn } from '../transfer/ftp';
import {
  fromScript,
  notFound,
  type Route,
  type Routes,
  renewSession,
  signedIn,
  uploadedFile,
  WEBSITE,
} from './session';
import { addItem, type DepositphotosState, type Item, isCutNow, mediaTypeOf } from './state';

export const UPLOAD_HOST = 'depositphotos-uploads.stand-in.test';
const LARGEST_PAGE = 160;

const yesOrNo = (flag: boolean) => (flag ? 'yes' : 'no');

function rawItem({ id, name, description, keywords, editorial, nudity }: Item) {
  return {
    deposit_item_id: id,
    filename_orig: name,
    description: description || null,
    keywords: keywords.map((keyword_name) => ({ keyword_name })),
    is_editorial: yesOrNo(editorial),
    is_nudity: yesOrNo(nudity),
    status: 'unfinished',
  };
}

function asListed(item: Item): Item {
  const { before } = item;
  return before && before.reads-- > 0 ? before.item : item;
}

const listPage = fromScript(({ query }, state) => {
  const { items, plays } = state;
  const [limit, offset] = [Math.min(Number(query.limit), LARGEST_PAGE), Number(query.offset)];
  if (!/^(image|video)$/.test(query.type ?? '') || query.ajax !== 'true' || !(limit >= 1 && offset >= 0))
    return notFound();
  const tab = items.filter(({ type }) => type === query.type);
  const shown = tab.filter(({ hiddenReads }) => !hiddenReads);
  if (query.order === 'desc') shown.reverse();
  if (offset && offset >= shown.length) return notFound();
  if (offset + limit >= shown.length) for (const item of tab) if (item.hiddenReads) item.hiddenReads--;
  // The check of the session asks for one item, and is not to use the play up.
  const surplus = plays.changingTotals && limit > 1 ? 1 + (plays.changingTotals-- % 2) : 0;
  const results = shown
    .slice(offset, offset + limit)
    .map(asListed)
    .map(rawItem);
  const { headers, body } = json({ data: { total: shown.length + surplus, results } });
  return { headers: { ...headers, 'set-cookie': renewSession(state) }, body };
});

/** Whatever it refuses, it answers with 200 and no body. */
const upload: Route = (visit, state) => {
  const { host, headers, query } = visit;
  if (host !== UPLOAD_HOST) return notFound();
  const progressId = query['X-Progress-ID'] ?? '';
  const file = uploadedFile(visit, state, { progressId, mode: 'files' });
  const isFromWebsite =
    headers.origin === WEBSITE &&
    headers.referer === `${WEBSITE}/` &&
    headers['user-agent']?.startsWith('Mozilla/');
  if (!file || !isFromWebsite || headers.cookie || !/^[0-9a-f]{32}$/.test(progressId)) return {};

  const { name, bytes } = file;
  visit.body = file.bytes = Buffer.alloc(0);
  const type = /\.mkv$/i.test(name) ? undefined : mediaTypeOf(name);
  if (!type || query.upload_type !== (type === 'image' ? 'photo' : 'video')) return {};
  if (isCutNow(state, name)) return { isCut: true };
  if (name.startsWith('hang-')) return new Promise(() => {});
  if (name.startsWith('empty-')) return {};
  const { id } = addItem(state, name, { via: 'website', size: bytes.length });
  return name.startsWith('mute-') ? {} : json({ item_id: id }, state.plays.uploadStatus);
};

export const unfinishedRoutes: Routes = {
  'GET /files/unfinished.html': signedIn(({ headers }, { token, plays, items }) => {
    const rows = items.map(
      ({ name, description }) => `<li>${`${name}: ${description}`.replaceAll('<', '&lt;')}`,
    );
    const hasToken = !plays.noToken && !headers['x-requested-with'];
    return page(`<title>Unfinished files</title><h1>Unfinished</h1><ul>${rows.join('')}</ul>
      ${hasToken ? `<script>var swfu_user_ih = '${token}';</script>` : ''}`);
  }),
  'GET /files/unfinished/page1.html': listPage,
  'POST /mod_upload_item.php': upload,
};

/** Makes the FTP server the agency's: a file that was stored whole leaves the root after its last listing. */
export function takeFromFtp({ faults, journal, root }: FtpStandIn, stateNow: () => DepositphotosState): void {
  const seen = new WeakSet<object>();
  faults.store = new Proxy(faults.store, {
    get: (given, name: string) => given[name] ?? (isCutNow(stateNow(), String(name)) ? ['drop'] : undefined),
  });
  faults.listing = (folder, entries) => {
    const state = stateNow();
    for (const step of journal.filter((one) => one.verb === 'stored' && !seen.has(one))) {
      seen.add(step);
      state.inFtp.set(step.arg.slice(1), state.delays.listings);
    }
    if (folder !== '/') return entries;
    return entries.filter(({ name, size }) => {
      const listings = state.inFtp.get(name);
      if (listings === undefined) return true;
      state.inFtp.set(name, listings - 1);
      if (listings > 1) return true;
      state.inFtp.delete(name);
      rmSync(join(root, name), { force: true });
      if (mediaTypeOf(name) && !name.startsWith('drop-')) addItem(state, name, { via: 'ftp', size });
      return listings > 0;
    });
  };
}
