import { Check, CircleDashed, X } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ConnectionStage } from '../../../../../common/ai/readiness';
import { readableAiError } from '../../../../lib/ai/messages';
import type { ConnectionTest } from '../../../../lib/ai/providers/connection-test';
import { Button } from '../../../ui/button';
import { cn } from '../../../ui/cn';
import { Note } from '../field-parts';

const VERDICTS = {
  pass: { Icon: Check, color: 'text-success', textKey: 'provider.stagePassed' },
  fail: { Icon: X, color: 'text-destructive', textKey: 'provider.stageFailed' },
  skipped: { Icon: CircleDashed, color: 'text-muted-foreground', textKey: 'provider.stageSkipped' },
};

export function TestConnectionRow({
  test,
  showProbeCost,
}: {
  test: ConnectionTest;
  showProbeCost: boolean;
}): ReactElement {
  const { t } = useTranslation('ai');
  const { result } = test;
  return (
    <div className="flex flex-col gap-1.5">
      {showProbeCost && <Note>{t('provider.probeCostNote')}</Note>}
      <div className="flex items-start gap-3">
        <Button className="flex-none" busy={test.isTesting} onClick={test.runTest}>
          {t('provider.testConnection')}
        </Button>
        <div role="status" className="min-w-0 self-center">
          {result && (
            <Verdict status={result.ok ? 'pass' : 'fail'}>{readableAiError(result.message)}</Verdict>
          )}
        </div>
      </div>
      {result?.endpoints?.map(({ url, ok, error }) => (
        <Verdict key={url} status={ok ? 'pass' : 'fail'}>
          {!ok && error ? `${url} — ${readableAiError(error)}` : url}
        </Verdict>
      ))}
    </div>
  );
}

/** Beside the label of a field. */
export function StageBadge({ stage }: { stage?: ConnectionStage }): ReactElement | null {
  const { t } = useTranslation('ai');
  return stage ? <Verdict status={stage.status}>{t(VERDICTS[stage.status].textKey)}</Verdict> : null;
}

/** Under the field that has failed. */
export function StageFailureDetail({
  stage,
  docsUrl,
}: {
  stage?: ConnectionStage;
  docsUrl?: string;
}): ReactElement | null {
  const { t } = useTranslation('ai');
  if (stage?.status !== 'fail') return null;
  return (
    <>
      <Note tone="error">{readableAiError(stage.detail || t('provider.stageFailed'))}</Note>
      {docsUrl && (
        <a href={docsUrl} target="_blank" rel="noopener noreferrer" className="self-start text-xs">
          {t('provider.viewAvailableModels')}
        </a>
      )}
    </>
  );
}

function Verdict({
  status,
  children,
}: {
  status: ConnectionStage['status'];
  children: ReactNode;
}): ReactElement {
  const { Icon, color } = VERDICTS[status];
  return (
    <span className={cn('flex items-start gap-1 text-sm', color)}>
      <Icon className="h-lh w-3.5 flex-none" aria-hidden />
      <span className="min-w-0 wrap-anywhere select-text">{children}</span>
    </span>
  );
}
