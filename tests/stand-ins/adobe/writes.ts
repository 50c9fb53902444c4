/* The requests that change something: upload, CSV, save, submit and delete. */
import { json } from '../portal-replies';
import { CATEGORIES, COMPLETE, complete, FILE_TYPES, isPending, listed, receive, rowOf } from './entries';
import { jsonOnly, type Routes, withToken, write } from './session';
import { type AdobeEntry, type AdobeState, type ContentFlags, isAmong } from './state';

/**
 * The two ways in treat this limit differently: a CSV row is cut to it, while a save that exceeds
 * it is refused for that file.
 */
const MAX_TITLE = 200;
const MAX_KEYWORDS = 50;

interface Identity {
  id: number;
  uuid: string;
}

interface CsvRow {
  originalName: string;
  title?: string;
  keywords?: string;
  category?: number;
  /** Titles; only the page's own CSV dialog sends them. */
  releases?: string;
}

/**
 * An entry as the page sends it back, with the uuid under another name. The save route maps
 * contentUuid to uuid so that forEachFile can find the entry.
 */
type Saved = Omit<AdobeEntry, 'uuid'> & {
  contentUuid: string;
  hasReleases: boolean;
  customMetadataFields: [];
};

/**
 * A save record must hold these members, but their values are neither checked nor stored.
 */
const ECHOED = ['isIcon', 'iconType', 'premiumLevelId', 'language', 'status', 'isIncludedInSubmission'];

const malformed = (what: string) => json({ code: 400, message: `Malformed request: ${what}` }, 400);
const isCategory = (id: unknown) => CATEGORIES.some(({ treeId }) => treeId === id);
/**
 * An empty list fails like a missing one. Null items are turned away before `fits` sees them,
 * because the checks destructure their argument and would throw. One bad item fails the whole
 * list, so the request is refused before anything changes.
 */
const isListOf = <T>(list: T[] | null | undefined, fits: (item: T) => boolean): list is T[] =>
  Array.isArray(list) && list.length > 0 && list.every((item) => item && fits(item));
const isIdentity = ({ id, uuid }: Identity) => typeof id === 'number' && typeof uuid === 'string';

/** Does the work for each pending file named, and sorts the ids by how it went. */
function forEachFile<Item extends Identity>(
  state: AdobeState,
  station: keyof AdobeState['plays']['failing'],
  items: Item[],
  work: (entry: AdobeEntry, item: Item) => boolean,
) {
  // Counts by file name how many more attempts fail at this station. Each failure uses one up:
  // with 2 for a file, its first two attempts fail and the third goes through.
  const failing = state.plays.failing[station];
  const fails = ({ originalName }: AdobeEntry) => {
    const times = failing[originalName] ?? 0;
    if (times > 0) failing[originalName] = times - 1;
    return times > 0;
  };
  const answer = { successIds: [] as number[], errorIds: [] as number[] };
  for (const item of items) {
    // Both id and uuid must match. An item that matches no entry ends among the errorIds.
    const entry = state.entries.find(({ id, uuid }) => id === item.id && uuid === item.uuid);
    // The order matters: a planned failure is used up only by a pending file, and `work` runs
    // last, so a file that fails earlier is left unchanged.
    const isDone = entry && isPending(state, entry) && !fails(entry) && work(entry, item);
    (isDone ? answer.successIds : answer.errorIds).push(item.id);
  }
  return answer;
}

function applyCsvRow(state: AdobeState, entry: AdobeEntry, row: CsvRow): void {
  // An endless listing delay ends once a CSV names the file; a finite one runs on. This stands
  // before the pending check, so it also reaches entries that the check then turns away.
  entry.waits.listing = state.delays.listing === Infinity ? 0 : entry.waits.listing;
  if (!isPending(state, entry)) return;
  // Here and below, an empty cell leaves what the entry already has.
  if (row.title) entry.title = row.title.slice(0, MAX_TITLE);
  if (row.keywords) entry.keywords = row.keywords.split(/\s*,\s*/).slice(0, MAX_KEYWORDS);
  if (row.category) entry.category = row.category;
  if (row.releases) {
    // A title may itself contain a comma, so the whole cell is tried as one title before it is
    // split. The parts are not trimmed and must match exactly; unknown titles are dropped, and the
    // ids come out in the order of state.releases.
    const isOneTitle = state.releases.some(({ title }) => title === row.releases);
    const titles = isOneTitle ? [row.releases] : row.releases.split(',');
    entry.releases = state.releases.filter(({ title }) => titles.includes(title)).map(({ id }) => id);
  }
  complete(state, entry);
}

/**
 * The title is not checked here. An absent category passes, but any other value, null included,
 * must be a known treeId.
 */
function isCsvRow({ originalName, keywords = '', category }: CsvRow): boolean {
  const hasTexts = typeof originalName === 'string' && typeof keywords === 'string';
  return hasTexts && (category === undefined || isCategory(category));
}

function isSaveRecord(saved: Saved): boolean {
  const { isGenTech, isGenTechPropertyRelease, isIllustrative, hasReleases } = saved;
  // Checks the form only; a record that fails it costs the whole request a 400, whereas the rules
  // in `save` cost one file. hasReleases must agree with the list, and countryId is either left
  // out or positive.
  return (
    isIdentity({ id: saved.id, uuid: saved.contentUuid }) &&
    typeof saved.title === 'string' &&
    [saved.keywords, saved.releases, saved.customMetadataFields].every(Array.isArray) &&
    [isGenTech, isGenTechPropertyRelease, isIllustrative].every((flag) => typeof flag === 'boolean') &&
    hasReleases === saved.releases.length > 0 &&
    ECHOED.every((member) => member in saved) &&
    (!('countryId' in saved) || Number(saved.countryId) > 0)
  );
}

function flagsOf({ contentType, isGenTech, isGenTechPropertyRelease, isIllustrative }: ContentFlags) {
  return { contentType, isGenTech, isGenTechPropertyRelease, isIllustrative };
}

/**
 * All checks come before the first assignment, so a refused file keeps its old values.
 */
function save(state: AdobeState, entry: AdobeEntry, saved: Saved): boolean {
  const { title, keywords, category, releases, contentType, countryId = null } = saved;
  // A video stays a video and cannot be illustrative. Any other file may change between photo and
  // illustration.
  const fitsKind =
    entry.contentType === FILE_TYPES.video
      ? contentType === FILE_TYPES.video && !saved.isIllustrative
      : contentType === FILE_TYPES.photo || contentType === FILE_TYPES.illustration;
  const areKnown = releases.every((id) => state.releases.some((release) => release.id === id));
  const fitsLimits = title.length <= MAX_TITLE && keywords.length <= MAX_KEYWORDS;
  if (!fitsKind || !areKnown || !fitsLimits || (category !== null && !isCategory(category))) return false;
  // Must be taken before the new flags are assigned below, or the former ones would be lost.
  entry.formerFlags = flagsOf(entry);
  entry.waits.flags = state.delays.flags;
  Object.assign(entry, { title, keywords, category, releases, countryId });
  // For the files named in this play the save still counts as a success, though the four flags
  // keep their old values.
  if (!isAmong(state.plays.flagsDoNotStick, entry)) Object.assign(entry, flagsOf(saved));
  return true;
}

function submit(state: AdobeState, entry: AdobeEntry): boolean {
  if (!entry.title || entry.keywords.length === 0) return false;
  // The portal calls these a success, and leaves them where they are.
  if (!entry.category || entry.status !== COMPLETE || isAmong(state.plays.declined, entry)) return true;
  // A lost file is reported as a success too, so the answer does not tell it from one that went to
  // review.
  entry.place = isAmong(state.plays.lost, entry) ? 'deleted' : 'review';
  entry.status = 'state_waiting_validation';
  Object.assign(entry.waits, { copy: state.delays.copy, review: state.delays.review });
  return true;
}

export const writeRoutes: Routes = {
  'POST /en/upload': withToken(({ files }, state) => {
    // The new entries are picked out by id: if nextId was 40, those from 40 up belong to this
    // upload.
    const before = state.nextId;
    for (const { name } of files) receive(state, name);
    const arrived = listed(state, 'pending').filter(({ id }) => id >= before);
    return json({ content: arrived.map(rowOf) });
  }),

  'POST /en/csv/process': write<{ data?: CsvRow[] }>((body, state) => {
    const rows = body?.data;
    if (!isListOf(rows, isCsvRow)) return malformed('data');
    // The number of status requests that will still hear "running". The rows themselves are
    // applied at once, or not at all if the job is never to end.
    state.csvJob = state.plays.csvNeverDone ? Infinity : state.delays.csvJob;
    for (const row of state.plays.csvNeverDone ? [] : rows) {
      // An accented letter written as two characters becomes one, so that it equals the composed
      // form in originalName. Every entry of that name gets the row.
      const name = row.originalName.normalize('NFC');
      for (const entry of state.entries) if (entry.originalName === name) applyCsvRow(state, entry, row);
    }
    return json({ status: 'running' });
  }),

  'GET /en/csv/status': jsonOnly((_, state) => {
    if (state.csvJob === undefined) return json({ status: 'none' });
    // With csvJob at 2 the answers are running, running, done. Infinity stays Infinity when
    // lowered, so such a job runs forever.
    return json({ status: state.csvJob-- > 0 ? 'running' : 'done' });
  }),

  'POST /en/indexation/save': write<Saved[]>((records, state, { query }) => {
    if (query.m !== '1') return malformed('m');
    if (!isListOf(records, isSaveRecord)) return malformed('records');
    const items = records.map((saved) => ({ id: saved.id, uuid: saved.contentUuid, saved }));
    return json(forEachFile(state, 'save', items, (entry, { saved }) => save(state, entry, saved)));
  }),

  'POST /en/content/submit': write<{ contentIdentifiers?: Identity[]; isResubmitting?: boolean }>(
    (body, state, { query }) => {
      const { plays } = state;
      const files = body?.contentIdentifiers;
      if (query.m !== '1' || body?.isResubmitting !== false) return malformed('m or isResubmitting');
      if (!isListOf(files, isIdentity)) return malformed('contentIdentifiers');
      if (state.challenges.length > 0) return json({ code: 403, message: 'Verification required' }, 403);
      // So many submissions pass before the refusal starts: with `after` at 2 the third is
      // refused, and so are those that follow, since 0 counts as no more left. Malformed and
      // challenged requests return earlier and use none up.
      if (plays.refusal?.after) plays.refusal.after--;
      else if (plays.refusal) {
        const { code } = plays.refusal;
        const message = code === 116 ? 'Submission limit reached' : 'No payment provider';
        return json({ code, message, canSubmitAssetsToModeration: true }, 403);
      }
      // The files are submitted before the planned answer is looked at, so a caller that gets an
      // error status or no answer may still have submitted them.
      const answer = forEachFile(state, 'submit', files, (entry) => submit(state, entry));
      const { submitAnswer } = plays;
      // Cleared at once, so that only one request gets the planned answer.
      plays.submitAnswer = undefined;
      if (submitAnswer === 'never') return new Promise(() => {});
      if (submitAnswer) return { status: submitAnswer, body: 'Bad Gateway' };
      return json({ ...answer, canSubmitAssetsToModeration: true });
    },
  ),

  'DELETE /en/content/': write<{ contentIds?: Identity[]; filters?: Record<string, unknown> }>(
    (body, state) => {
      const files = body?.contentIds;
      const { limit, page, sortBy, status } = body?.filters ?? {};
      if (!isListOf(files, isIdentity)) return malformed('contentIds');
      if (!limit || !page || !sortBy || status !== 'new') return malformed('filters');
      if (state.plays.deleteRefused) return json({ message: 'These files cannot be deleted now' }, 400);
      const answer = forEachFile(state, 'delete', files, (entry) => {
        entry.place = 'deleted';
        return true;
      });
      // Listed after the deletion, so the files just deleted no longer take up places within the
      // limit.
      return json({ ...answer, content: listed(state, 'pending').slice(0, Number(limit)).map(rowOf) });
    },
  ),
};
