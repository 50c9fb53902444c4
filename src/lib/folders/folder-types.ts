import type { ContentTypeGroup, FolderFlags } from '../../../common/library/records';

/** A colour for each content type. */
export interface ContentTypeColors {
  default: string;
  commercial: string;
  editorial: string;
  aiGenerated: string;
  illustration: string;
}

export type FolderTypeSlug = 'editorial' | 'ai-generated' | 'commercial' | 'illustration' | 'default';

export interface ContentTypeGroupInfo {
  id: ContentTypeGroup;
  /** Heads the group in the folder tree. */
  label: string;
  badgeText: string;
  colorKey: keyof ContentTypeColors;
  /** Of the heading, which keeps its colour whatever colours the user gave the types. */
  textClass: string;
  /** What the server calls the type; the default group has none. */
  flagName?: Exclude<FolderTypeSlug, 'default'>;
}

/** The groups of the folder tree, in the order in which it shows them unless the user moved them. */
export const CONTENT_TYPE_GROUPS: readonly ContentTypeGroupInfo[] = [
  { id: 'default', label: 'DEFAULT', badgeText: '', colorKey: 'default', textClass: 'text-warning' },
  {
    id: 'commercial',
    label: 'COMMERCIAL',
    badgeText: 'C',
    colorKey: 'commercial',
    textClass: 'text-link',
    flagName: 'commercial',
  },
  {
    id: 'editorial',
    label: 'EDITORIAL',
    badgeText: 'E',
    colorKey: 'editorial',
    textClass: 'text-destructive',
    flagName: 'editorial',
  },
  {
    id: 'ai',
    label: 'AI GENERATED',
    badgeText: 'ai',
    colorKey: 'aiGenerated',
    textClass: 'text-purple-700 dark:text-purple-400',
    flagName: 'ai-generated',
  },
  {
    id: 'illustration',
    label: 'ILLUSTRATION',
    badgeText: 'Il',
    colorKey: 'illustration',
    textClass: 'text-success',
    flagName: 'illustration',
  },
];

export function contentTypeGroup(id: ContentTypeGroup): ContentTypeGroupInfo {
  return CONTENT_TYPE_GROUPS.find((group) => group.id === id)!;
}

export const FOLDER_TYPE_GROUPS: readonly ContentTypeGroup[] = CONTENT_TYPE_GROUPS.map(({ id }) => id);

export function isFolderTypeGroup(value: unknown): value is ContentTypeGroup {
  return FOLDER_TYPE_GROUPS.some((group) => group === value);
}

/** The setting `contentTypeOrder` lists ids; groups that it leaves out follow in their usual order. */
export function orderedContentTypeGroups(order = ''): ContentTypeGroupInfo[] {
  const ids = order.split(',').map((id) => id.trim());
  const placeOf = ({ id }: ContentTypeGroupInfo) => (ids.includes(id) ? ids.indexOf(id) : ids.length);
  return CONTENT_TYPE_GROUPS.toSorted((a, b) => placeOf(a) - placeOf(b));
}

/** Flags can contradict each other; this order decides. */
export function getWorkspaceGroup(flags?: Partial<FolderFlags>): ContentTypeGroup {
  if (flags?.editorial) return 'editorial';
  if (flags?.aiGenerated) return 'ai';
  if (flags?.commercial) return 'commercial';
  if (flags?.illustration) return 'illustration';
  return 'default';
}

export function folderFlagNameForGroup(group: ContentTypeGroup): ContentTypeGroupInfo['flagName'] {
  return contentTypeGroup(group).flagName;
}

/** The agencies' words, the same in every language. */
export const CONTENT_TYPE_NAMES: Readonly<Record<ContentTypeGroup, string>> = {
  editorial: 'Editorial',
  ai: 'AI Generated',
  commercial: 'Commercial',
  illustration: 'Illustration',
  default: 'Default',
};

export function contentTypeLabel(flags?: Partial<FolderFlags>): string {
  return CONTENT_TYPE_NAMES[getWorkspaceGroup(flags)];
}
