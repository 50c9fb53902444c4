import { Check, Folder, Square, TriangleAlert, X } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProcessingTaskStatus, RunCounts } from '../../../processing/tasks/task';
import { runOutcomeKind } from '../../../processing/tasks/task-status';
import type { QueuedEntry } from '../../../processing/tasks/task-views';
import { Foldable } from '../../common/Foldable';
import { InView } from '../../common/InView';
import { IconButton } from '../../ui/button';
import { cn } from '../../ui/cn';
import { oneClick } from '../../ui/dialog';
import { Badge, type Tone } from '../../ui/display';
import { Spinner } from '../../ui/spinner';

/* What the views of an AI task and of an agency's task have in common. */

type OfStatus = { status: ProcessingTaskStatus; runCounts?: RunCounts };
type Look = { text: string; tone: Tone; mark?: ReactNode; edge?: string };
type OnFolder = (folder: string) => void;

const LOOKS: Record<ProcessingTaskStatus, Look> = {
  running: { text: 'running', tone: 'accent', mark: <Spinner size={10} />, edge: 'border-primary/60' },
  stopping: { text: 'stopping', tone: 'warning', mark: <Spinner size={10} />, edge: 'border-warning/60' },
  done: { text: 'done', tone: 'success', mark: <Check size={10} aria-hidden />, edge: 'border-success/50' },
  error: { text: 'error', tone: 'danger', mark: <X size={10} aria-hidden />, edge: 'border-destructive/60' },
  stopped: {
    text: 'stopped',
    tone: 'neutral',
    mark: <Square size={8} aria-hidden className="fill-current" />,
  },
  queued: { text: 'queued', tone: 'warning' },
  'waiting-ai': { text: 'waiting', tone: 'warning' },
};

/** A run that came to its end with failed files is no plain "Done". */
function lookOf({ status, runCounts }: OfStatus): Look & { key?: string } {
  const kind = status === 'done' && runCounts && runOutcomeKind(runCounts);
  if (kind === 'failure') return { ...LOOKS.error, key: 'operate:stat.failed' };
  if (kind !== 'partial') return LOOKS[status];
  const mark = <TriangleAlert size={10} aria-hidden />;
  return { ...LOOKS.stopping, mark, key: 'operate:status.outcomePartial' };
}

export function TaskStatusBadge(props: OfStatus): ReactElement {
  const { t } = useTranslation('common');
  const { text, tone, mark, key } = lookOf(props);
  return (
    <Badge tone={mark ? tone : 'neutral'} className="h-5 px-2 text-xs">
      {mark}
      {t(key ?? `status.${mark ? text : 'idle'}`)}
    </Badge>
  );
}

export function TaskStatusPill({ status, runCounts }: OfStatus): ReactElement {
  const { t } = useTranslation('common');
  const { text, tone, key } = lookOf({ status, runCounts });
  return (
    <Badge tone={tone} className="h-5 rounded-full px-2 text-xs">
      <span
        className={cn(
          'size-1.5 rounded-full bg-current',
          status === 'running' && 'motion-safe:animate-pulse',
        )}
      />
      {t(key ?? `status.${text}`)}
    </Badge>
  );
}

/** Its edge tells the status. */
export function TaskBox({ children, ...task }: OfStatus & { children: ReactNode }): ReactElement {
  return (
    <div
      className={cn('flex flex-col gap-2 rounded-md border p-2.5 text-sm empty:hidden', lookOf(task).edge)}
    >
      {children}
    </div>
  );
}

interface TaskFolderLinkProps {
  folder: string;
  extraFolders?: number;
  onNavigate?: OnFolder;
}

export function TaskFolderLink({ folder, extraFolders = 0, onNavigate }: TaskFolderLinkProps): ReactElement {
  const { t } = useTranslation('operate');
  const className = 'flex min-h-6 min-w-0 flex-1 items-center gap-1.5 text-xs text-muted-foreground';
  const content = (
    <>
      <Folder size={13} aria-hidden className="flex-none" />
      {/* Cut at the front: the end of a path is what tells folders apart. */}
      <span dir="rtl" className="truncate font-mono">
        <bdi>{folder}</bdi>
      </span>
      {extraFolders > 0 && (
        <span className="flex-none">{t('task.moreFolders', { count: extraFolders })}</span>
      )}
    </>
  );
  if (!onNavigate) return <div className={className}>{content}</div>;
  return (
    <button
      type="button"
      title={t('agency.goToFolder')}
      className={cn(className, 'hover:text-link')}
      onClick={() => onNavigate(folder)}
    >
      {content}
    </button>
  );
}

interface TaskQueueProps {
  queued: readonly QueuedEntry[];
  /** Why they wait. It shows also while the list is folded. */
  notice?: string;
  onRemove?: (id: string) => void;
  onNavigate?: OnFolder;
}

const QUEUE_ROW_HEIGHT = 24;
const ROWS_PER_PART = 25;

/** Auto alone can bring a thousand entries, and all change with every file that is described. */
export function TaskQueue({ queued, notice, ...actions }: TaskQueueProps): ReactElement | null {
  const { t } = useTranslation('operate');
  if (queued.length === 0) return null;
  const starts = Array.from(
    { length: Math.ceil(queued.length / ROWS_PER_PART) },
    (_, at) => at * ROWS_PER_PART,
  );
  return (
    <Foldable title={t('agency.queue')} count={queued.length} notice={notice} startsOpen>
      <div className="text-xs text-muted-foreground">
        {starts.map((start) => {
          const part = queued.slice(start, start + ROWS_PER_PART);
          return (
            <InView key={start} estimatedHeight={part.length * QUEUE_ROW_HEIGHT}>
              {() => <QueuePart queued={part} start={start} {...actions} />}
            </InView>
          );
        })}
      </div>
    </Foldable>
  );
}

function QueuePart({
  queued,
  start,
  onRemove,
  onNavigate,
}: Omit<TaskQueueProps, 'notice'> & { start: number }): ReactElement {
  const { t } = useTranslation('operate');
  return (
    <ol start={start + 1}>
      {queued.map(({ id, folder, imageCount }, at) => (
        <li key={id} className="flex items-center gap-2 ps-1" style={{ height: QUEUE_ROW_HEIGHT }}>
          <span className="tabular-nums">{start + at + 1}.</span>
          <TaskFolderLink folder={folder} onNavigate={onNavigate} />
          {imageCount && <span className="flex-none">{`${imageCount} ${t('agency.img')}`}</span>}
          {onRemove && (
            <IconButton size="sm" label={t('agency.removeFromQueue')} onClick={oneClick(() => onRemove(id))}>
              <X />
            </IconButton>
          )}
        </li>
      ))}
    </ol>
  );
}
