/*
 * Draws the sparkle button that puts a folder, or all workspaces of a group, on the watch list or
 * takes them off. Whether it is on is worked out from the watch marks at each render, so a click
 * only calls the watch object and new marks change the look.
 */
import { Sparkles } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { ruleFor } from '../../../../../common/library/folder-rules';
import type { FolderWatch } from '../../../../processing/ai/watch-marks';
import { cn } from '../../../ui/cn';

interface FolderWatchToggleProps {
  path: string;
  watch: FolderWatch;
  tabIndex: number;
}

export function FolderWatchToggle({ path, watch, tabIndex }: FolderWatchToggleProps): ReactElement {
  const { t } = useTranslation('workspace');
  const on = ruleFor(path, watch.marks) === 'included';
  const label = t(on ? 'folderTree.removeFromWatchList' : 'folderTree.addToWatchList');
  return (
    <Toggle
      on={on}
      label={label}
      pulses={watch.isWatching}
      tabIndex={tabIndex}
      onClick={() => watch.toggleWatchFolder(path)}
    />
  );
}

export function GroupWatchToggle({ roots, watch }: { roots: string[]; watch: FolderWatch }): ReactElement {
  const { t } = useTranslation('workspace');
  // The length check matters because every() is true for an empty list.
  const on = roots.length > 0 && roots.every((root) => ruleFor(root, watch.marks) === 'included');
  // A partly watched group counts as off, so with two of three roots included a click includes all
  // three; the next one takes all off.
  const toggle = () => roots.length > 0 && watch.setWatchForFolders(roots, !on);
  const label = t(on ? 'folderTree.unwatchAll' : 'folderTree.watchAll');
  return <Toggle on={on} label={label} pulses={watch.isWatching} onClick={toggle} />;
}

interface ToggleProps {
  on: boolean;
  label: string;
  pulses: boolean;
  tabIndex?: number;
  onClick: () => void;
}

/**
 * When off, the button is transparent until its row is hovered or it gets keyboard focus; coarse
 * pointers, which may have no hover, see it faintly.
 */
function Toggle({ on, label, pulses, tabIndex = -1, onClick }: ToggleProps): ReactElement {
  return (
    <button
      type="button"
      tabIndex={tabIndex}
      aria-label={label}
      title={label}
      className={cn(
        'grid size-5 flex-none place-content-center rounded-sm hover:bg-hover',
        on
          ? 'text-blue-500'
          : 'text-muted-foreground opacity-0 focus-visible:opacity-70 in-[.tree-row:hover]:opacity-70 pointer-coarse:opacity-40',
        on && pulses && 'motion-safe:animate-pulse',
      )}
      onClick={onClick}
    >
      <Sparkles size={12} aria-hidden />
    </button>
  );
}
