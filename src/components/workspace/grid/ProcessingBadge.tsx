import { ArrowUp, Clock, LoaderCircle, type LucideIcon, Sparkles } from 'lucide-react';
import type { ReactElement } from 'react';
import type { ProcessingState } from '../../../../common/library/records';
import type { Translate } from '../../../lib/text/i18n';
import { cn } from '../../ui/cn';

type Look = [icon: LucideIcon, color: string, motion?: string];

const AI = '#a855f7cc';
const SUBMISSION = '#f7a900';

const TILE_LOOKS: Record<ProcessingState, Look> = {
  processing: [Sparkles, AI, 'work-turning'],
  queued: [Sparkles, AI],
  submitting: [ArrowUp, SUBMISSION, 'work-rising'],
  'submission-queued': [Clock, SUBMISSION],
};

const TABLE_LOOKS: Record<ProcessingState, Look> = {
  processing: [LoaderCircle, '#60a5fa', 'spinner'],
  queued: [Clock, '#fbbf24'],
  submitting: [LoaderCircle, '#c084fc', 'spinner'],
  'submission-queued': [LoaderCircle, '#9ca3af'],
};

interface ProcessingBadgeProps {
  state: ProcessingState;
  variant: 'tile' | 'table';
  t: Translate;
}

/** What is being done with a file, or waits to be. */
export function ProcessingBadge({ state, variant, t }: ProcessingBadgeProps): ReactElement {
  const [Icon, color, motion] = (variant === 'tile' ? TILE_LOOKS : TABLE_LOOKS)[state];
  const label = t(`workspace:work.${state}`);
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className={cn(
        'grid place-items-center',
        variant === 'tile' && 'm-[3px] size-5 self-start justify-self-end rounded-full text-white',
      )}
      style={variant === 'tile' ? { background: color } : { color }}
    >
      <Icon size={12} aria-hidden className={motion} />
    </span>
  );
}
