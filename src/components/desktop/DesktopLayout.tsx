import { type ReactElement, type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  Group,
  type Layout,
  type LayoutChangedMeta,
  Panel,
  Separator,
  usePanelRef,
} from 'react-resizable-panels';
import { SideTabStrip } from '../common/SideTabStrip';
import { Tabs } from '../ui/tabs';
import {
  LEFT_TABS,
  type LeftTabId,
  RIGHT_PANEL_TABS,
  type RightPanelTabId,
} from '../workspace/state/panel-tabs';

interface SidePanelWidths {
  left: number;
  right: number;
}

const DEFAULT_WIDTHS: SidePanelWidths = { left: 250, right: 400 };
/** With less, the files stand in a single column. */
const CENTRE_MIN_PX = 380;

/** In a window too small for them the side panels are narrower than wanted: the files are what one came for. */
function fittingPanelWidths({ left, right }: SidePanelWidths, windowWidth: number): SidePanelWidths {
  return left + right + CENTRE_MIN_PX <= windowWidth
    ? { left, right }
    : { left: Math.min(left, windowWidth * 0.235), right: Math.min(right, windowWidth * 0.3) };
}

const DEFAULT_PREVIEW_HEIGHT_PCT = 35;

interface DesktopLayoutProps {
  titleBar: ReactNode;
  leftTab: LeftTabId;
  onLeftTabChange: (tab: LeftTabId) => void;
  /** Buttons at the right of the left panel's heading. */
  leftActions?: ReactNode;
  /** What the active left tab shows. */
  left: ReactNode;
  centre: ReactNode;
  /** Above the right tabs; its lower edge can be dragged. */
  preview: ReactNode;
  /** Between the preview and the right tabs. */
  caption?: ReactNode;
  rightTab: RightPanelTabId;
  onRightTabChange: (tab: RightPanelTabId) => void;
  /** A `TabPanel` for each right tab. */
  right: ReactNode;
  /** In pixels, read at the start. */
  initialWidths?: SidePanelWidths;
  onWidthsChange?: (widths: SidePanelWidths) => void;
  initialPreviewHeightPct?: number;
  onPreviewHeightChange?: (percent: number) => void;
}

/** The frame of the desktop screen: title bar, side panels, and the files between them. */
export function DesktopLayout({
  titleBar,
  left,
  leftTab,
  onLeftTabChange,
  leftActions,
  centre,
  preview,
  caption,
  right,
  rightTab,
  onRightTabChange,
  initialWidths = DEFAULT_WIDTHS,
  onWidthsChange,
  initialPreviewHeightPct = DEFAULT_PREVIEW_HEIGHT_PCT,
  onPreviewHeightChange,
}: DesktopLayoutProps): ReactElement {
  const { t } = useTranslation('workspace');
  const leftPanel = usePanelRef();
  const rightPanel = usePanelRef();
  const group = useRef<HTMLDivElement>(null);
  const wanted = useRef(initialWidths);
  const [startWidths] = useState(() => fittingPanelWidths(initialWidths, window.innerWidth));
  const leftTabs = LEFT_TABS.map(({ id, label }) => ({ id, label: t(label) }));

  const reportWidths = (_layout: Layout, { isUserInteraction }: LayoutChangedMeta) => {
    if (!isUserInteraction || !leftPanel.current || !rightPanel.current) return;
    wanted.current = {
      left: Math.round(leftPanel.current.getSize().inPixels),
      right: Math.round(rightPanel.current.getSize().inPixels),
    };
    onWidthsChange?.(wanted.current);
  };

  useEffect(() => {
    if (!group.current) return;
    // After the panels' own observer, which keeps their widths whatever becomes of the window.
    const observer = new ResizeObserver(([entry]) => {
      if (!entry) return;
      const { left, right } = fittingPanelWidths(wanted.current, entry.contentRect.width);
      leftPanel.current?.resize(left);
      rightPanel.current?.resize(right);
    });
    observer.observe(group.current);
    return () => observer.disconnect();
  }, [leftPanel, rightPanel]);

  const reportPreviewHeight = (layout: Layout, { isUserInteraction }: LayoutChangedMeta) => {
    if (isUserInteraction && layout.preview !== undefined) onPreviewHeightChange?.(layout.preview);
  };

  return (
    <div className="flex h-full flex-col">
      {titleBar}
      <Group
        elementRef={group}
        role="main"
        className="min-h-0 flex-1"
        resizeTargetMinimumSize={GRIP_PX}
        onLayoutChanged={reportWidths}
      >
        <Panel
          id="left"
          panelRef={leftPanel}
          defaultSize={startWidths.left}
          minSize="5%"
          groupResizeBehavior="preserve-pixel-size"
          className="flex bg-card"
        >
          <SideTabStrip
            tabs={leftTabs}
            activeTab={leftTab}
            onTabChange={onLeftTabChange}
            headerOffset={HEADING_PX}
          />
          <div className="flex min-w-0 flex-1 flex-col">
            <h1 className="sr-only">Corvalo</h1>
            <PanelHeading actions={leftActions}>
              {leftTabs.find(({ id }) => id === leftTab)?.label}:
            </PanelHeading>
            <div className="min-h-0 flex-1">{left}</div>
          </div>
        </Panel>
        <Separator className="panel-edge" />
        <Panel id="centre" minSize="15%" className="relative flex flex-col">
          {centre}
        </Panel>
        <Separator className="panel-edge" />
        <Panel
          id="right"
          panelRef={rightPanel}
          defaultSize={startWidths.right}
          minSize="5%"
          groupResizeBehavior="preserve-pixel-size"
          className="bg-card"
        >
          <Group orientation="vertical" onLayoutChanged={reportPreviewHeight}>
            <Panel id="preview" defaultSize={`${initialPreviewHeightPct}%`} minSize="10%" maxSize="70%">
              {preview}
            </Panel>
            <Separator className="panel-edge" />
            <Panel id="details" className="flex flex-col">
              {caption}
              <Tabs
                className="flex-1"
                label={t('panel.metadata')}
                value={rightTab}
                onValueChange={onRightTabChange}
                tabs={RIGHT_PANEL_TABS.map(({ id, label, accent }) => ({
                  value: id,
                  label: <span className="inline-block first-letter:uppercase">{t(label)}</span>,
                  accent,
                }))}
              >
                {right}
              </Tabs>
            </Panel>
          </Group>
        </Panel>
      </Group>
    </div>
  );
}

/** As high as the toolbar beside it, with the line below. */
const HEADING_PX = 37;
/** The grid's scrollbar ends at the panel's edge: a wider grip would take half of it. */
const GRIP_PX = { fine: 5, coarse: 20 };

function PanelHeading({ actions, children }: { actions?: ReactNode; children: ReactNode }): ReactElement {
  return (
    <div className="flex flex-none items-center gap-1 border-b px-2" style={{ height: HEADING_PX }}>
      <h2 className="flex-1 truncate font-medium">{children}</h2>
      {actions}
    </div>
  );
}
