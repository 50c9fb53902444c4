/* The tabs beside the file grid. Labels are keys of the workspace texts. */

export const LEFT_TABS = [
  { id: 'workspaces', label: 'tabs.workspace' },
  { id: 'memo', label: 'tabs.history' },
  { id: 'search', label: 'tabs.advancedSearch' },
  { id: 'schedule', label: 'tabs.schedule' },
  { id: 'releases', label: 'tabs.releaseManager' },
] as const;

export type LeftTabId = (typeof LEFT_TABS)[number]['id'];

/** Beside the list of models stands the selected model, in place of the files. */
export const tabShowsGrid = (tab: LeftTabId) => tab !== 'releases';

export type RightPanelTabId = 'operate' | 'metadata' | 'ai' | 'ms-report';

interface RightPanelTab {
  id: RightPanelTabId;
  label: string;
  /** The colour that the tab takes while it is active. */
  accent: string;
}

export const RIGHT_PANEL_TABS: readonly [RightPanelTab, ...RightPanelTab[]] = [
  { id: 'operate', label: 'panel.operate', accent: 'var(--chart-5)' },
  { id: 'metadata', label: 'panel.metadata', accent: 'var(--chart-1)' },
  { id: 'ai', label: 'panel.chatbot', accent: 'var(--chart-4)' },
  { id: 'ms-report', label: 'panel.msReport', accent: 'var(--chart-2)' },
];

/** The stored tab, or the first one when the stored one does not exist (any more). */
export function tabOrFirst<Id extends string>(
  tabs: readonly [{ id: Id }, ...{ id: Id }[]],
  stored: string | null | undefined,
): Id {
  return (tabs.find(({ id }) => id === stored) ?? tabs[0]).id;
}
