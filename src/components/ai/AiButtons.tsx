import { Eye, Sparkles } from 'lucide-react';
import { type ReactElement, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { countFilesToDescribe } from '../../lib/agencies/work-scope';
import { useWorkspaces } from '../../lib/folders/workspaces';
import { useWatchEvents, watchLogOf } from '../../processing/ai/watch';
import { useActiveWatchFolderCount, useFolderWatch } from '../../processing/ai/watch-marks';
import { AI_START_BUTTON, GuardedButton, START_BUTTON } from '../common/GuardedButton';
import { RunLogView } from '../common/RunLogView';
import { cn } from '../ui/cn';
import { useFilesInView, useSelectedFiles } from '../workspace/state/selection';
import { generateInView } from './entry-points';

/** Counts what a press would describe: the selection, or else what is incomplete in view. */
export function GenerateMetadataButton({ compact = false }: { compact?: boolean }): ReactElement {
  const { t } = useTranslation('operate');
  const selected = useSelectedFiles();
  const shown = useFilesInView();
  const count = useMemo(() => countFilesToDescribe(selected, shown), [selected, shown]);
  return (
    <GuardedButton
      variant="primary"
      className={cn(AI_START_BUTTON, 'flex-none')}
      disabled={count === 0}
      onClick={generateInView}
    >
      {!compact && <Sparkles aria-hidden />}
      {t('ai.generateMetadata', { count })}
    </GuardedButton>
  );
}

export function AutoWatchButton(): ReactElement {
  const { t } = useTranslation('operate');
  const { marks, isWatching, toggleWatchMode } = useFolderWatch();
  const hasFolders = useActiveWatchFolderCount(marks, useWorkspaces().workspaces) > 0;
  const idleLabel = hasFolders ? 'ai.auto' : 'ai.autoNoFolder';
  return (
    <GuardedButton
      variant={isWatching ? 'destructive' : 'secondary'}
      className={cn(START_BUTTON, 'flex-none')}
      disabled={!isWatching && !hasFolders}
      onClick={() => void toggleWatchMode()}
    >
      <Eye aria-hidden className={cn(isWatching && 'motion-safe:animate-pulse')} />
      {t(isWatching ? 'ai.stopAutoWatch' : idleLabel)}
    </GuardedButton>
  );
}

/** What Auto has done since it was last switched on. */
export function WatchLog(): ReactElement {
  const { t } = useTranslation('operate');
  return <RunLogView title={`${t('ai.auto')} · ${t('agency.log')}`} lines={watchLogOf(useWatchEvents())} />;
}
