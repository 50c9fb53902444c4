import type { ContentTypeGroup } from '../../../../common/library/records';
import {
  GRID_VIEW_DEFAULTS,
  type GridViewState,
  loadGridViewState,
  saveGridViewState,
} from '../../../lib/view/grid-view-state';
import type { GridFilter } from '../lists/filter';
import { LEFT_TABS, type LeftTabId, RIGHT_PANEL_TABS, type RightPanelTabId, tabOrFirst } from './panel-tabs';

/** How the user arranged the screen. The next start begins with it. */
export interface ViewState
  extends Omit<
    GridViewState,
    | 'activeFilePath'
    | 'scrollTop'
    | 'leftTab'
    | 'rightTab'
    | 'filter'
    | 'expandedPaths'
    | 'expandedGroups'
    | 'hiddenGroups'
  > {
  leftTab: LeftTabId;
  rightTab: RightPanelTabId;
  filter: GridFilter;
  expandedPaths: ReadonlySet<string>;
  expandedGroups: ReadonlySet<ContentTypeGroup>;
  hiddenGroups: ReadonlySet<ContentTypeGroup>;
}

export const NO_FILTER: GridFilter = {
  mediaTypes: new Set(),
  metadataStatus: new Set(),
  microstockStatus: new Set(),
  videoFps: new Set(),
  videoBitrate: new Set(),
  scheduledStatus: new Set(),
};

interface SavedView {
  view: ViewState;
  /** Becomes the active file once its folder has been read. */
  activeFilePath: string | null;
}

export function readView(): SavedView {
  const { activeFilePath, scrollTop: _, ...saved } = loadGridViewState();
  const { mediaTypes, metadataStatus, microstockStatus, scheduledStatus } = saved.filter;
  const view = {
    ...saved,
    leftTab: tabOrFirst(LEFT_TABS, saved.leftTab),
    rightTab: tabOrFirst(RIGHT_PANEL_TABS, saved.rightTab),
    filter: {
      ...NO_FILTER,
      mediaTypes: new Set(mediaTypes),
      metadataStatus: new Set(metadataStatus),
      microstockStatus: new Set(microstockStatus),
      scheduledStatus: new Set(scheduledStatus),
    },
    expandedPaths: new Set(saved.expandedPaths),
    expandedGroups: new Set(saved.expandedGroups),
    hiddenGroups: new Set(saved.hiddenGroups),
  };
  return { view, activeFilePath };
}

const VIEW_FIELDS = (Object.keys(GRID_VIEW_DEFAULTS) as (keyof GridViewState)[]).filter(
  (name): name is keyof ViewState => name !== 'activeFilePath' && name !== 'scrollTop',
);

export function writeView(view: ViewState, activeFilePath: string | null): void {
  const fields = Object.fromEntries(VIEW_FIELDS.map((name) => [name, view[name]])) as unknown as ViewState;
  saveGridViewState({
    ...fields,
    activeFilePath,
    filter: {
      mediaTypes: [...view.filter.mediaTypes],
      metadataStatus: [...view.filter.metadataStatus],
      microstockStatus: [...view.filter.microstockStatus],
      videoFps: [...view.filter.videoFps],
      videoBitrate: [...view.filter.videoBitrate],
      scheduledStatus: [...view.filter.scheduledStatus],
    },
    expandedPaths: [...view.expandedPaths],
    expandedGroups: [...view.expandedGroups],
    hiddenGroups: [...view.hiddenGroups],
    // The folder tree keeps its own offset in the same record.
    scrollTop: loadGridViewState().scrollTop,
  });
}

export function sameView(a: ViewState, b: ViewState): boolean {
  return VIEW_FIELDS.every((name) => Object.is(a[name], b[name]));
}
