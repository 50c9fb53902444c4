import type { ContentTypeGroup, FolderFlags } from '../../common/library';

/** The groups of the folder tree, in the order in which it shows them. */
export const FOLDER_TYPE_GROUPS = [
  'default',
  'commercial',
  'editorial',
  'ai',
  'illustration',
] as const satisfies readonly ContentTypeGroup[];

export function isFolderTypeGroup(value: unknown): value is ContentTypeGroup {
  return FOLDER_TYPE_GROUPS.some((group) => group === value);
}

export type FolderTypeSlug = 'editorial' | 'ai-generated' | 'commercial' | 'illustration' | 'default';

const LABELS: Record<FolderTypeSlug, string> = {
  editorial: 'Editorial',
  'ai-generated': 'AI Generated',
  commercial: 'Commercial',
  illustration: 'Illustration',
  default: 'Default',
};

export function contentTypeSlug(flags?: Partial<FolderFlags>): FolderTypeSlug {
  if (flags?.editorial) return 'editorial';
  if (flags?.aiGenerated) return 'ai-generated';
  if (flags?.commercial) return 'commercial';
  if (flags?.illustration) return 'illustration';
  return 'default';
}

export function contentTypeLabel(flags?: Partial<FolderFlags>): string {
  return LABELS[contentTypeSlug(flags)];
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
