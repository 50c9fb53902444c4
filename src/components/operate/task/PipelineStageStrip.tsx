import { Check } from 'lucide-react';
import type { ReactElement } from 'react';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import { Badge } from '../../ui/display';
import { Spinner } from '../../ui/spinner';

/** Key and label, in the order of a run. */
type Steps = Readonly<Record<string, string>>;

const PIPELINE_STAGE_STEPS: Steps = {
  scanning: 'Scan',
  recovery: 'Recovery',
  'csv-generation': 'CSV',
  sanitizing: 'Sanitize',
  uploading: 'Upload',
  stamping: 'Stamp',
  'browser-submit': 'Browser',
  tracing: 'Trace',
};

const BROWSER_STEPS: Record<TrackedAgency, Steps> = {
  adobe: {
    'upload-csv': 'Upload CSV',
    'select-all': 'Select all',
    'set-release': 'AI/release',
    save: 'Refresh + Save',
    'find-submit': 'Find Submit',
    captcha: 'CAPTCHA',
    'extract-ids': 'File IDs',
  },
  shutterstock: {
    navigate: 'Navigate',
    'wait-cards': 'Wait cards',
    'select-batch': 'Select batch',
    'find-submit': 'Find Submit',
    submit: 'Submit',
    confirm: 'Confirm',
  },
  getty: {
    navigate: 'Navigate',
    login: 'Login',
    'create-batch': 'Create batch',
    upload: 'Upload',
    metadata: 'Metadata',
    'wait-processing': 'Waiting for Getty',
    submit: 'Submit',
  },
};

interface PipelineStageStripProps {
  stage: string | null;
  isRunning: boolean;
  browserStep?: string | null;
  agency: TrackedAgency | null;
}

/** The stages of a run, and below them the steps on the agency's portal. */
export function PipelineStageStrip({
  stage,
  isRunning,
  browserStep,
  agency,
}: PipelineStageStripProps): ReactElement | null {
  if (!stage) return null;
  const stages = Object.keys(PIPELINE_STAGE_STEPS);
  const at = stage === 'completed' ? stages.length : stages.indexOf(stage);
  const browserAt = stages.indexOf('browser-submit');
  const steps = BROWSER_STEPS[agency ?? 'adobe'];
  const keys = Object.keys(steps);
  const stepAt = at > browserAt ? keys.length : at === browserAt ? keys.indexOf(browserStep ?? '') : -1;
  return (
    <>
      <StepRow steps={PIPELINE_STAGE_STEPS} at={at} isRunning={isRunning} color="var(--link)" />
      <StepRow steps={steps} at={stepAt} isRunning={isRunning} color="var(--chart-4)" />
    </>
  );
}

function StepRow({
  steps,
  at,
  isRunning,
  color,
}: {
  steps: Steps;
  at: number;
  isRunning: boolean;
  color: string;
}): ReactElement {
  return (
    <div className="flex flex-wrap gap-1">
      {Object.values(steps).map((label, place) => {
        const isActive = place === at && isRunning;
        const isDone = place <= at && !isActive;
        return (
          <Badge
            key={label}
            tone={isDone ? 'success' : 'neutral'}
            color={isActive ? color : undefined}
            aria-current={isActive && 'step'}
          >
            {isActive && <Spinner size={9} />}
            {isDone && <Check size={9} aria-hidden />}
            {label}
          </Badge>
        );
      })}
    </div>
  );
}
