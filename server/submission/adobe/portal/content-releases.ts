import { isRecord } from '../../../../common/json';

export interface AdobeContentRelease {
  id: number;
  title: string;
  creationDate: number;
  /** Hidden by the contributor. */
  isArchived: boolean;
  visibilityKnown: boolean;
  /** -1 when unreadable. */
  releaseState: number;
}

const RELEASE_STATE_REJECTED = 3;

/** A rejected release stays visible, so that its contributor can replace it. */
export function isOfferable({ isArchived, releaseState }: AdobeContentRelease): boolean {
  return !isArchived && releaseState !== RELEASE_STATE_REJECTED;
}

/** Every release in a page's context, hidden and rejected ones too: a file may still name one. */
export function mapContentReleases(context: unknown): AdobeContentRelease[] {
  const rows = isRecord(context) && isRecord(context.reduxState) && context.reduxState.contentReleases;
  if (!Array.isArray(rows)) return [];
  return rows.filter(isRecord).flatMap(({ id, title, creationDate, isArchived, releaseState }) => {
    if (typeof id !== 'number' || typeof title !== 'string') return [];
    return {
      id,
      title,
      creationDate: typeof creationDate === 'number' ? creationDate : 0,
      isArchived: isArchived === true,
      visibilityKnown: typeof isArchived === 'boolean',
      releaseState: typeof releaseState === 'number' ? releaseState : -1,
    };
  });
}
