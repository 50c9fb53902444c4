import type { Translate } from '../text/i18n';
import type { PortalReleaseList, ReleaseListErrorKind } from './release-lists';

const RELEASE_LIST_KEY_PREFIX = 'metadata.releaseList.';

export interface ReleaseListTexts {
  emptyMessage?: string;
  errorMessage?: string;
  statusMessage?: { tone: 'progress' | 'error'; text: string };
  listFooter?: string;
  refreshTitle: string;
  optionsKnown: boolean;
}

const formatSavedAt = (time: number) =>
  new Date(time).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });

/** What is said about an agency's list: that it is on its way, empty, unreadable, or how old it is. */
export function releaseListTexts(
  t: Translate,
  agency: string,
  { releases, hasList, fetchedAt, isLoading, errorKind }: PortalReleaseList<unknown>,
  { typeable = false, signInInSettings = false } = {},
): ReleaseListTexts {
  const date = fetchedAt === undefined ? '' : formatSavedAt(fetchedAt);
  const say = (key: string) => t(`workspace:${RELEASE_LIST_KEY_PREFIX}${key}`, { agency, date });
  const and = (key: string) => say('sentenceSeparator') + say(key);
  const typeTail = typeable ? and('orTypeTitle') : '';
  const errorKeys: Record<ReleaseListErrorKind, string> = {
    auth: signInInSettings ? 'errorAuthSettings' : 'errorAuth',
    read: 'errorRead',
  };
  const isDated = hasList && date !== '';
  const texts: ReleaseListTexts = {
    listFooter: isDated ? say('savedAt') : undefined,
    refreshTitle: say(date ? 'refreshTitleSaved' : 'refreshTitle'),
    optionsKnown: hasList,
  };

  if (isLoading) {
    const text = say('loading');
    return { ...texts, emptyMessage: text, statusMessage: { tone: 'progress', text } };
  }
  if (hasList && releases.length === 0) texts.emptyMessage = say('empty') + typeTail;
  if (!errorKind) return texts;
  const error = say(errorKeys[errorKind]) + typeTail;
  return {
    ...texts,
    errorMessage: hasList ? undefined : error,
    statusMessage: { tone: 'error', text: isDated ? error + and('keptList') : error },
    refreshTitle: error,
  };
}
