import type { ContentTypeGroup, FolderFlags } from '../../../common/library';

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
  { id: 'default', label: 'DEFAULT', badgeText: '', colorKey: 'default', textClass: 'text-chart-3' },
  {
    id: 'commercial',
    label: 'COMMERCIAL',
    badgeText: 'C',
    colorKey: 'commercial',
    textClass: 'text-chart-1',
    flagName: 'commercial',
  },
  {
    id: 'editorial',
    label: 'EDITORIAL',
    badgeText: 'E',
    colorKey: 'editorial',
    textClass: 'text-chart-5',
    flagName: 'editorial',
  },
  {
    id: 'ai',
    label: 'AI GENERATED',
    badgeText: 'ai',
    colorKey: 'aiGenerated',
    textClass: 'text-chart-4',
    flagName: 'ai-generated',
  },
  {
    id: 'illustration',
    label: 'ILLUSTRATION',
    badgeText: 'Il',
    colorKey: 'illustration',
    textClass: 'text-chart-2',
    flagName: 'illustration',
  },
];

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
  return CONTENT_TYPE_GROUPS.find(({ id }) => id === group)?.flagName;
}

export function contentTypeSlug(flags?: Partial<FolderFlags>): FolderTypeSlug {
  return folderFlagNameForGroup(getWorkspaceGroup(flags)) ?? 'default';
}

const NAMES: Record<ContentTypeGroup, string> = {
  editorial: 'Editorial',
  ai: 'AI Generated',
  commercial: 'Commercial',
  illustration: 'Illustration',
  default: 'Default',
};

export function contentTypeLabel(flags?: Partial<FolderFlags>): string {
  return NAMES[getWorkspaceGroup(flags)];
}

export interface FolderTypeHelp {
  title: string;
  description: string;
  bullets: readonly string[];
}

/** What the folder tree explains about each of its groups, in English for every language. */
export const FOLDER_TYPE_GROUP_HELP: Readonly<Record<ContentTypeGroup, FolderTypeHelp>> = {
  editorial: {
    title: 'Editorial',
    description:
      'Folders containing editorial photos. The app treats these differently during AI processing and submission.',
    bullets: [
      'All images in this folder are flagged as Editorial automatically',
      'AI metadata generation adds editorial-specific prefix to titles',
      'Submission pipelines set the Editorial flag on Adobe/Shutterstock',
      'Subfolders inherit the Editorial flag from the parent',
      'Use "Add folder" in this group to add a new workspace with Editorial flag pre-set',
    ],
  },
  commercial: {
    title: 'Commercial',
    description:
      'Folders containing commercial/creative photos. This is the default content type for stock photography.',
    bullets: [
      'All images in this folder are flagged as Commercial',
      'Submission pipelines set the Commercial/Creative category on agencies',
      'Subfolders inherit the Commercial flag from the parent',
      'Use "Add folder" in this group to add a new workspace with Commercial flag pre-set',
    ],
  },
  ai: {
    title: 'AI Generated',
    description:
      'Folders containing AI-generated images. The app marks these with the AI flag during submission.',
    bullets: [
      'All images in this folder are flagged as AI-Generated',
      'Submission pipelines automatically set the AI-Generated disclosure flag',
      'Subfolders inherit the AI-Generated flag from the parent',
      'Use "Add folder" in this group to add a new workspace with AI flag pre-set',
    ],
  },
  illustration: {
    title: 'Illustration',
    description: 'Folders containing illustrations, vectors, or digital artwork.',
    bullets: [
      'All images in this folder are flagged as Illustration',
      'Submission pipelines set the Illustration category on agencies',
      'Subfolders inherit the Illustration flag from the parent',
      'Use "Add folder" in this group to add a new workspace with Illustration flag pre-set',
    ],
  },
  default: {
    title: 'Default (No Type)',
    description: "Folders that don't have a content type assigned yet.",
    bullets: [
      'No content type flag is set — images are submitted without a specific type',
      'Right-click a folder → "Set Folder Type" to assign a type',
      `Or use "Add folder" from a specific group's ⋯ menu to add with a type pre-set`,
      'Once a type is set, the folder moves to the corresponding group automatically',
    ],
  },
};
