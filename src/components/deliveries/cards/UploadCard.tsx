import type { ReactElement, ReactNode } from 'react';
import type { AgencyColors } from '../../../lib/agencies/agency-colors';
import type { UploadTargetKey } from '../../../lib/agencies/upload-targets';
import type { RunSummary } from '../../../processing/runs/run-end';
import type { UploadInputs } from '../../../processing/runs/use-upload-targets';
import { RunLogView } from '../../common/RunLogView';
import { cn } from '../../ui/cn';
import { STATUS_TONE_CLASSES } from './UploadStatusLine';

export interface CardInputs extends UploadInputs {
  /** Absent where there is no folder to select in. */
  onSelectNotUploaded?: (target: UploadTargetKey) => void;
}

interface UploadCardProps {
  name: string;
  colors: AgencyColors;
  title: ReactNode;
  button: ReactNode;
  status: ReactNode;
  running: boolean;
  /** Of the last run. */
  summary: RunSummary | null;
}

/** The frame of every upload target. */
export function UploadCard({
  name,
  colors,
  title,
  button,
  status,
  running,
  summary,
}: UploadCardProps): ReactElement {
  return (
    <section
      aria-label={name}
      className={cn(
        'flex flex-col gap-1 rounded-md border border-l-3 p-2',
        running && 'border-y-primary/60 border-r-primary/60',
        colors.border,
        colors.tint,
      )}
    >
      <div className="flex flex-wrap items-center gap-1">
        <div
          className={cn(
            'flex min-w-0 flex-auto items-center gap-1.5 text-xs font-semibold tracking-wide',
            colors.name,
          )}
        >
          <span aria-hidden className={cn('size-2 flex-none rounded-full', colors.dot)} />
          {title}
        </div>
        {button}
      </div>
      {status}
      {!running && <LastRun summary={summary} />}
    </section>
  );
}

/** How the last upload ended, with its log. */
export function LastRun({ summary }: Pick<UploadCardProps, 'summary'>): ReactElement | null {
  if (!summary) return null;
  const { text, tone, details } = summary;
  return (
    <>
      <div role="status" className={cn('line-clamp-2 text-sm', STATUS_TONE_CLASSES[tone])} title={text}>
        {text}
      </div>
      <RunLogView lines={details} />
    </>
  );
}
