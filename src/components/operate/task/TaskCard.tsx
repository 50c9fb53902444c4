import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES } from '../../../../common/agencies/agencies';
import type { TaskType } from '../../../../common/jobs/jobs';
import { AGENCY_COLORS } from '../../../lib/agencies/agency-colors';
import { isUnderWay } from '../../../processing/tasks/task';
import type { TaskView } from '../../../processing/tasks/task-views';
import { cn } from '../../ui/cn';
import { Progress } from '../../ui/display';
import { minutesLeft, percentOf, TONE_CLASSES, taskStatusLine, withoutTextsLine } from '../status-texts';
import { WithIcons } from '../WithIcons';
import { useWeeklySubmitted } from '../weekly-submitted';

interface TaskCardProps {
  type: TaskType;
  task?: TaskView;
  /** The agency takes no AI-generated work, and that is what is in view. */
  blocked?: boolean;
  /** A submission of a job waits for its AI work. */
  pendingAutoSubmit?: boolean;
  /** Files that the agency's limit held back in the last run. */
  heldByLimit?: number;
  onOpenHistory?: () => void;
  /** The buttons at the right. */
  actions?: ReactNode;
}

/** That of a line, the bar and the words below it. */
const ROOM_WITH_BAR = 'min-h-[calc(var(--text-sm--line-height)+var(--text-xs--line-height)+12px)]';

/** One kind of work in the overview. */
export function TaskCard(props: TaskCardProps): ReactElement {
  const { type, task, blocked, onOpenHistory, actions } = props;
  const { t } = useTranslation('operate');
  const weekly = useWeeklySubmitted(type);
  const colors = AGENCY_COLORS[type];
  const name = t(type === 'ai' ? 'all.aiOperations' : `all.${AGENCIES[type].textKey}`);
  const heading = (
    <>
      <span aria-hidden className={cn('size-2 flex-none rounded-full', colors.dot)} />
      <span
        className={cn(
          'min-w-0 flex-auto truncate text-xs font-semibold tracking-wide uppercase',
          colors.name,
        )}
      >
        {name}
      </span>
    </>
  );
  if (blocked) {
    return (
      <section
        aria-label={name}
        className="flex items-center gap-1.5 rounded-md border p-2 text-muted-foreground grayscale"
      >
        {heading}
        <span className="text-xs">{t('ai.blocked')}</span>
      </section>
    );
  }

  const { text, long, tone, wraps } = taskStatusLine(task, t);
  // Auto brings one photo after the other, and the buttons below must stay where they are.
  const keepsRoom = type === 'ai' && task && !(isUnderWay(task) && task.progress);
  const lineClass = cn('text-start text-sm', TONE_CLASSES[tone], wraps ? 'wrap-anywhere' : 'truncate');
  return (
    <section
      aria-label={name}
      className={cn(
        'flex flex-col gap-1 rounded-md border border-l-3 p-2',
        task && isUnderWay(task) && 'border-y-primary/60 border-r-primary/60',
        task?.status === 'done' && tone === 'emerald' && 'border-y-success/40 border-r-success/40',
        colors.border,
        colors.tint,
      )}
    >
      {/* In a narrow panel the buttons go below the name, which would be cut off. */}
      <div className="flex flex-wrap items-center justify-end gap-x-1.5 gap-y-1">
        {heading}
        {actions}
      </div>
      <div className={cn('flex items-baseline justify-between gap-2', keepsRoom && ROOM_WITH_BAR)}>
        {long && onOpenHistory ? (
          <button
            type="button"
            title={long}
            aria-label={`${text} (${long}) — ${t('history.open')}`}
            className={cn(lineClass, 'hover:underline')}
            onClick={onOpenHistory}
          >
            <WithIcons text={text} />
          </button>
        ) : (
          <div className={lineClass} title={long}>
            <WithIcons text={text} />
          </div>
        )}
        {weekly && (
          <span
            className="flex-none text-2xs text-muted-foreground"
            title={t('weekly.submitted', { ...weekly })}
          >
            {t('weekly.submittedShort', { ...weekly })}
          </span>
        )}
      </div>
      <TaskCardFooter {...props} name={name} />
    </section>
  );
}

function TaskCardFooter({
  task,
  heldByLimit = 0,
  pendingAutoSubmit,
  name,
}: TaskCardProps & { name: string }): ReactElement {
  const { t } = useTranslation('operate');
  const underWay = task && isUnderWay(task) ? task : undefined;
  const { progress, batchProgress, currentFile, avgTimeMs }: Partial<TaskView> = underWay ?? {};
  const withoutTexts = task && withoutTextsLine(task, t);
  return (
    <>
      {progress && (
        <>
          <Progress value={percentOf(progress) / 100} label={name} />
          <div className="flex min-h-(--text-xs--line-height) justify-between gap-2 text-xs text-muted-foreground">
            <span className="truncate">
              {[currentFile, batchProgress && t('status.batch', { ...batchProgress })]
                .filter(Boolean)
                .join(' · ')}
            </span>
            {avgTimeMs ? (
              <span className="flex-none text-warning">{minutesLeft(progress, avgTimeMs)}</span>
            ) : null}
          </div>
        </>
      )}
      {heldByLimit > 0 && (
        <div className="text-xs text-warning">{t('status.ssLimitHeld', { count: heldByLimit })}</div>
      )}
      {task && task.leftBehind.length > 0 && (
        <div className="text-xs text-warning" title={task.leftBehind.join(', ')}>
          {t('leftBehind.count', { count: task.leftBehind.length })}
        </div>
      )}
      {withoutTexts && <div className="text-xs text-warning">{withoutTexts}</div>}
      {task?.advice && <div className="text-xs text-warning wrap-anywhere select-text">{task.advice}</div>}
      {pendingAutoSubmit && (
        <div className="text-xs text-warning motion-safe:animate-text-pulse">
          <WithIcons text={t('ai.autoSubmitShort')} />
        </div>
      )}
      {/* Its room is kept, also after the run: below it are buttons that somebody may be about to press. */}
      {task && task.type !== 'ai' && (
        <div
          className="min-h-(--text-xs--line-height) truncate text-xs text-muted-foreground"
          title={underWay?.stageMessage}
        >
          {underWay?.stageMessage}
        </div>
      )}
    </>
  );
}
