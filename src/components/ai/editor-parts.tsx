import { Sparkles } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { EnrichedFile } from '../../../common/library/records';
import { filesNotInAiWork } from '../../lib/agencies/work-scope';
import type { AiDispatch } from '../../processing/ai/enqueue';
import { useAiSendState } from '../../processing/ai/send-state';
import type { AiLockPhase } from '../../processing/ai/write-lock';
import { Button } from '../ui/button';
import { Spinner } from '../ui/spinner';

/* What the metadata editors show of the AI. */

const LINE = 'flex flex-none items-center gap-2 border-b bg-muted px-3 py-1.5 text-sm text-muted-foreground';

interface AiGenerateButtonProps {
  mode: 'idle' | 'pending' | 'generating' | 'waiting' | 'queued';
  count?: number;
  queuedCount?: number;
  disabled?: boolean;
  onClick?: () => void;
}

export function AiGenerateButton(props: AiGenerateButtonProps): ReactElement {
  const { mode, count, queuedCount = 0, disabled, onClick } = props;
  const { t } = useTranslation('workspace');
  const offer = count === undefined ? t('metadata.aiGenerate') : t('metadata.aiGenerateCount', { count });
  const labels = {
    idle: offer,
    pending: offer,
    generating: t('metadata.aiGenerating'),
    waiting: t('metadata.aiWaiting'),
    queued: t('metadata.aiQueuedCount', { count: queuedCount }),
  };
  const busy = mode !== 'idle' && mode !== 'queued';
  return (
    <Button
      size="sm"
      className="flex-none"
      busy={busy}
      disabled={disabled || mode !== 'idle'}
      onClick={onClick}
    >
      {!busy && <Sparkles aria-hidden className="text-purple-500" />}
      {labels[mode]}
    </Button>
  );
}

export function AiWriteLockBanner(props: { phase: AiLockPhase; showStopHint: boolean }): ReactElement {
  const { t } = useTranslation('workspace');
  return (
    <div role="status" className={LINE}>
      <Spinner />
      <span className="min-w-0 flex-1">
        {t(props.phase === 'writing' ? 'metadata.aiWritingBanner' : 'metadata.aiWaitingBanner')}
        {props.showStopHint && ` ${t('metadata.aiLockStopHint')}`}
      </span>
    </div>
  );
}

interface MultiSelectAiHeaderProps {
  files: readonly EnrichedFile[];
  aiDispatch: AiDispatch;
}

export function MultiSelectAiHeader({ files, aiDispatch }: MultiSelectAiHeaderProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { state, trigger } = useAiSendState(files.map(({ path }) => path).join('\n'));
  const count = filesNotInAiWork(files).length;
  const sent = state.kind === 'confirmed' ? state.count : undefined;
  return (
    <>
      <div className="flex flex-none items-center gap-2 border-b px-3 py-1">
        <span className="min-w-0 flex-1 truncate font-medium">
          {t('metadata.multiSelectCount', { count: files.length })}
        </span>
        <AiGenerateButton
          mode={state.kind === 'confirmed' ? 'queued' : state.kind}
          count={count}
          queuedCount={sent}
          disabled={count === 0}
          onClick={() => void trigger(() => aiDispatch.run(files))}
        />
      </div>
      {sent !== undefined && (
        <div role="status" className={LINE}>
          {t('metadata.aiSentToQueue', { count: sent })}
        </div>
      )}
    </>
  );
}

export function LockedAiButton({ files }: { files: readonly EnrichedFile[] }): ReactElement {
  return <AiGenerateButton mode="idle" count={filesNotInAiWork(files).length} disabled />;
}

export function LockedAiHint(): ReactElement {
  const { t } = useTranslation('workspace');
  return <div className={LINE}>{t('metadata.aiDisabledWhileEditing')}</div>;
}
