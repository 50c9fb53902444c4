import { CircleX, TriangleAlert } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { failureCodeToMessage } from '../../../lib/ai/messages';
import { fileNameOf } from '../../../lib/files/paths';
import type { AiRunSummary } from '../../../processing/tasks/ai/run-summary';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { ScrollArea } from '../../ui/display';

interface AiRunSummaryDialogProps {
  summary: AiRunSummary | null;
  /** Whether the model is that of a service, where none can be installed. */
  isCloud?: boolean;
  onDismiss: () => void;
  onRetry: () => void;
}

/** For the reasons that have a code. Any other is a text itself. */
const STOP_TEXTS: Readonly<Record<string, string>> = {
  'consecutive-infra-failures': 'runSummary.stopReason.consecutiveInfra',
  refused: 'runSummary.stopReason.refused',
};

/** The files that a run left without texts: those worth another try, and those that cannot succeed. */
export function AiRunSummaryDialog({
  summary,
  isCloud,
  onDismiss,
  onRetry,
}: AiRunSummaryDialogProps): ReactElement | null {
  const { t } = useTranslation('ai');
  if (!summary) return null;
  const { stopReason, total, redoable, redoablePaths, contentErrors } = summary;
  const count = redoablePaths.length;
  const done = total - count - contentErrors.length;
  const reasonKey = stopReason ? STOP_TEXTS[stopReason] : 'runSummary.subtitle';
  const reasonOf = (code?: string) => t(failureCodeToMessage(code, isCloud).key);
  const failureOf = new Map(redoable.map((failure) => [failure.path, failure]));

  return (
    <Dialog
      open
      onClose={onDismiss}
      width={520}
      title={t(stopReason ? 'runSummary.headlineStopped' : 'runSummary.headline')}
      description={reasonKey ? t(reasonKey, { done, total }) : stopReason}
    >
      <DialogBody className="flex flex-col gap-3">
        <FileGroup
          className="text-warning"
          files={redoablePaths.map((path) => {
            const { code, text } = failureOf.get(path) ?? {};
            return { path, text, reason: code && reasonOf(code) };
          })}
        >
          <TriangleAlert aria-hidden />
          {t('runSummary.redoableGroup', { count })}
        </FileGroup>
        <FileGroup
          className="text-destructive"
          files={contentErrors.map(({ path, code, text }) => ({ path, text, reason: reasonOf(code) }))}
        >
          <CircleX aria-hidden />
          {t('runSummary.contentGroup', { count: contentErrors.length })}
        </FileGroup>
      </DialogBody>
      <DialogFooter>
        <Button onClick={onDismiss}>{t('runSummary.dismiss')}</Button>
        {count > 0 && (
          <Button variant="primary" onClick={() => onRetry()}>
            {t('runSummary.retry', { count })}
          </Button>
        )}
      </DialogFooter>
    </Dialog>
  );
}

interface FileGroupProps {
  files: { path: string; reason?: string; text?: string }[];
  /** The heading, and its colour. */
  children: ReactNode;
  className: string;
}

function FileGroup({ files, className, children }: FileGroupProps): ReactElement | null {
  if (files.length === 0) return null;
  return (
    <section>
      <h3 className={cn('mb-1 flex items-center gap-1.5 font-medium [&>svg]:size-3.5', className)}>
        {children}
      </h3>
      <ScrollArea tabIndex={0} className="max-h-32 rounded-md border px-2 py-1 text-sm select-text">
        <ul>
          {files.map(({ path, reason, text }) => (
            <li key={path} title={path} className="wrap-anywhere">
              {fileNameOf(path)}
              {reason && <span className="text-muted-foreground">{` — ${reason}`}</span>}
              {text && <span className="block text-muted-foreground text-xs">{text}</span>}
            </li>
          ))}
        </ul>
      </ScrollArea>
    </section>
  );
}
