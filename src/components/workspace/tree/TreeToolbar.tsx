import { ChevronsDownUp, ChevronsUpDown, Ellipsis } from 'lucide-react';
import { type DragEvent, type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ContentTypeGroup } from '../../../../common/library/records';
import type { ContentTypeColors, ContentTypeGroupInfo } from '../../../lib/folders/folder-types';
import { SwitchIndicator } from '../../common/SwitchIndicator';
import { IconButton } from '../../ui/button';
import { cn } from '../../ui/cn';
import { DropdownMenu, MenuItem, MenuLabel, MenuSeparator } from '../../ui/menu';
import { GroupBadge } from './rows/content-type-badge';

interface TreeSettings {
  soloMode: boolean;
  showGroupHeaders: boolean;
  perGroupScroll: boolean;
}

interface TreeToolbarProps {
  settings: TreeSettings;
  onSettingChange: (key: keyof TreeSettings, value: boolean) => void;
  /** In the order in which the tree shows them, hidden ones too. */
  groups: readonly ContentTypeGroupInfo[];
  colors: ContentTypeColors;
  hiddenGroups: ReadonlySet<ContentTypeGroup>;
  onToggleHidden: (group: ContentTypeGroup) => void;
  onOrderChange: (order: ContentTypeGroup[]) => void;
}

export function TreeToolbar(props: TreeToolbarProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { settings, onSettingChange } = props;
  return (
    <div className="flex h-7 flex-none items-center gap-1 ps-2 pe-1">
      <button
        type="button"
        aria-pressed={settings.soloMode}
        title={t('folderTree.soloModeHint')}
        className={cn('btn btn-ghost btn-sm min-w-0', !settings.soloMode && 'text-muted-foreground')}
        onClick={() => onSettingChange('soloMode', !settings.soloMode)}
      >
        <span
          aria-hidden
          className={cn(
            'size-2 flex-none rounded-full border border-current',
            settings.soloMode && 'border-primary bg-primary',
          )}
        />
        <span className="truncate">{t('folderTree.soloMode')}</span>
      </button>
      <span className="flex-1" />
      <TreeSettingsMenu {...props} />
    </div>
  );
}

function TreeSettingsMenu({
  settings,
  onSettingChange,
  groups,
  colors,
  hiddenGroups,
  onToggleHidden,
  onOrderChange,
}: TreeToolbarProps): ReactElement {
  const { t } = useTranslation('workspace');
  const order = useGroupOrderDrag(
    groups.map(({ id }) => id),
    onOrderChange,
  );
  return (
    <DropdownMenu
      align="end"
      trigger={
        <IconButton label={t('folderTree.settings')} size="sm">
          <Ellipsis />
        </IconButton>
      }
    >
      <MenuLabel>{t('folderTree.showHideContentType')}</MenuLabel>
      {groups.map(({ id, label, colorKey }) => (
        <SwitchItem key={id} on={!hiddenGroups.has(id)} onToggle={() => onToggleHidden(id)}>
          <span
            {...order.itemProps(id)}
            className={cn(
              'flex flex-1 items-center gap-2 border-t-2 border-transparent',
              hiddenGroups.has(id) && 'opacity-50',
              order.isTarget(id) && 'border-ring',
            )}
          >
            <span aria-hidden className="size-2 rounded-full" style={{ background: colors[colorKey] }} />
            {label}
          </span>
        </SwitchItem>
      ))}
      <MenuSeparator />
      <MenuLabel>{t('folderTree.showHideGroupHeader')}</MenuLabel>
      <SwitchItem
        on={settings.showGroupHeaders}
        onToggle={() => onSettingChange('showGroupHeaders', !settings.showGroupHeaders)}
      >
        {t('folderTree.groupHeaders')}
      </SwitchItem>
      <SwitchItem
        on={settings.perGroupScroll}
        onToggle={() => onSettingChange('perGroupScroll', !settings.perGroupScroll)}
      >
        {t('folderTree.splitScroll')}
      </SwitchItem>
    </DropdownMenu>
  );
}

interface SwitchItemProps {
  on: boolean;
  onToggle: () => void;
  children: React.ReactNode;
}

/** Leaves the menu open, because several things are often switched together. */
function SwitchItem({ on, onToggle, children }: SwitchItemProps): ReactElement {
  return (
    <MenuItem
      icon={<SwitchIndicator on={on} />}
      onSelect={(event) => {
        event.preventDefault();
        onToggle();
      }}
    >
      {children}
    </MenuItem>
  );
}

/** Entries can be dragged onto each other. The dragged one takes the place of the other. */
function useGroupOrderDrag(
  order: readonly ContentTypeGroup[],
  onOrderChange: (order: ContentTypeGroup[]) => void,
) {
  const [dragged, setDragged] = useState<ContentTypeGroup | null>(null);
  const [target, setTarget] = useState<ContentTypeGroup | null>(null);
  const end = () => {
    setDragged(null);
    setTarget(null);
  };
  return {
    isTarget: (id: ContentTypeGroup) => target === id && dragged !== id,
    itemProps: (id: ContentTypeGroup) => ({
      draggable: true,
      onDragStart: ({ dataTransfer }: DragEvent) => {
        dataTransfer.effectAllowed = 'move';
        setDragged(id);
      },
      onDragOver: (event: DragEvent) => {
        if (!dragged) return;
        event.preventDefault();
        setTarget(id);
      },
      onDrop: () => {
        if (dragged && dragged !== id) {
          const others = order.filter((other) => other !== dragged);
          onOrderChange(others.toSpliced(order.indexOf(id), 0, dragged));
        }
        end();
      },
      onDragEnd: end,
    }),
  };
}

interface GroupTabsProps {
  groups: readonly ContentTypeGroupInfo[];
  colors: ContentTypeColors;
  activeTab: 'all' | ContentTypeGroup;
  onActiveTabChange: (tab: 'all' | ContentTypeGroup) => void;
  /** Whether any group stands open. */
  anyOpen: boolean;
  onToggleAll: () => void;
}

export function GroupTabs({
  groups,
  colors,
  activeTab,
  onActiveTabChange,
  anyOpen,
  onToggleAll,
}: GroupTabsProps): ReactElement {
  const { t } = useTranslation('workspace');
  const tabClass = (id: string) =>
    cn(
      'flex h-6 flex-none items-center rounded-sm px-px text-xs hover:bg-hover @min-[11rem]:px-1',
      id === activeTab && 'bg-accent',
    );
  return (
    // The first group brings a line of its own, which lies under this one.
    <div className="@container relative z-1 -mb-px flex-none border-b ps-2 pe-1 pb-1">
      <div className="flex items-center">
        <button
          type="button"
          aria-pressed={activeTab === 'all'}
          className={tabClass('all')}
          onClick={() => onActiveTabChange('all')}
        >
          {t('folderTree.allGroups')}
        </button>
        {groups.map(({ id, label }) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === activeTab}
            aria-label={label}
            title={label}
            className={tabClass(id)}
            onClick={() => onActiveTabChange(id)}
          >
            <GroupBadge group={id} colors={colors} size="small" />
          </button>
        ))}
        <span className="flex-1" />
        <button
          type="button"
          title={t(anyOpen ? 'folderTree.collapseAll' : 'folderTree.expandAll')}
          className="btn btn-ghost btn-sm min-w-0 flex-none px-1 text-xs text-muted-foreground"
          onClick={onToggleAll}
        >
          <span className="hidden @min-[15rem]:inline">
            {t(anyOpen ? 'folderTree.collapseAll' : 'folderTree.expandAll')}
          </span>
          {anyOpen ? (
            <ChevronsDownUp className="@min-[15rem]:hidden" />
          ) : (
            <ChevronsUpDown className="@min-[15rem]:hidden" />
          )}
        </button>
      </div>
    </div>
  );
}
