import { CircleCheck, ShieldCheck } from 'lucide-react';
import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { DebugLogPreview } from '../../../../common/desktop-bridge';
import { fileNameOf } from '../../../lib/files/paths';
import { APP_VERSION } from '../../../lib/shell/build-info';
import { desktopApi } from '../../../lib/shell/desktop';
import { SUPPORT_EMAIL, supportMailtoLink } from '../../../lib/shell/vendor-links';
import { Button } from '../../ui/button';
import { Segmented } from '../../ui/choices';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { DebugLogPreviewTable } from './DebugLogPreviewTable';
import {
  DEBUG_LOG_DAY_CHOICES,
  type DebugLogDays,
  fetchDebugLogPreview,
  platformLabel,
  saveDebugLog,
} from './debug-log';

interface DebugLogDialogProps {
  open: boolean;
  onClose: () => void;
}

/** Makes the file that a user with a problem sends to the support. Starts afresh each time it opens. */
export function DebugLogDialog({ open, onClose }: DebugLogDialogProps): ReactElement | null {
  return open ? <OpenDialog onClose={onClose} /> : null;
}

function OpenDialog({ onClose }: { onClose: () => void }): ReactElement {
  const { t } = useTranslation('common');
  const [savedPath, setSavedPath] = useState<string | null>(null);
  const savedTitle = (
    <span className="flex items-center gap-2">
      <CircleCheck className="size-4 text-success" aria-hidden />
      {t('debugLog.saved')}
    </span>
  );
  return (
    <Dialog
      open
      onClose={onClose}
      title={savedPath === null ? t('debugLog.title') : savedTitle}
      width={savedPath === null ? 940 : 520}
    >
      {savedPath === null ? (
        <DebugLogMakeView onClose={onClose} onSaved={setSavedPath} />
      ) : (
        <DebugLogSavedView path={savedPath} onClose={onClose} />
      )}
    </Dialog>
  );
}

/** An answer and the choice for which it was given; a preview of null could not be read. */
interface Answer {
  days: DebugLogDays;
  preview: DebugLogPreview | null;
}

interface DebugLogMakeViewProps {
  onClose: () => void;
  onSaved: (path: string) => void;
}

function DebugLogMakeView({ onClose, onSaved }: DebugLogMakeViewProps): ReactElement {
  const { t } = useTranslation('common');
  const [days, setDays] = useState<DebugLogDays>(7);
  const [answer, setAnswer] = useState<Answer | null>(null);
  const [saving, setSaving] = useState(false);
  const [saveFailed, setSaveFailed] = useState(false);

  useEffect(() => {
    let left = false;
    void fetchDebugLogPreview(days).then((preview) => {
      if (!left) setAnswer({ days, preview });
    });
    return () => {
      left = true;
    };
  }, [days]);

  const preview = answer?.preview;
  const notice = noticeKey(answer);

  const save = async () => {
    setSaving(true);
    setSaveFailed(false);
    const outcome = await saveDebugLog(days);
    setSaving(false);
    if (outcome === 'failed') setSaveFailed(true);
    else if (outcome !== 'canceled') onSaved(outcome.path);
  };

  return (
    <>
      <DialogBody className="flex flex-col gap-3">
        <div className="flex items-center gap-3">
          {t('debugLog.includeLast')}
          <Segmented
            label={t('debugLog.includeLast')}
            value={String(days)}
            options={DEBUG_LOG_DAY_CHOICES.map((count) => ({
              value: String(count),
              label: t('debugLog.days', { count }),
            }))}
            disabled={saving}
            onValueChange={(value) => {
              setDays(Number(value) as DebugLogDays);
              setSaveFailed(false);
            }}
          />
        </div>

        <div className="flex items-baseline justify-between">
          <span className="font-medium">{t('debugLog.preview')}</span>
          {preview && (
            <span className="text-sm text-muted-foreground tabular-nums">
              {t('debugLog.rangeAndSize', {
                from: preview.from,
                to: preview.to,
                size: Math.max(0.1, preview.approxZipBytes / 1_048_576).toFixed(1),
              })}
            </span>
          )}
        </div>
        <DebugLogPreviewTable
          entries={preview?.entries ?? []}
          notice={notice && t(notice)}
          dimmed={answer !== null && answer.days !== days}
        />
        {preview?.truncated && !notice && (
          <div className="text-sm text-muted-foreground">{t('debugLog.truncated')}</div>
        )}
        <div className="flex items-center gap-1.5 text-sm text-muted-foreground">
          <ShieldCheck className="size-3.5 text-success" aria-hidden />
          {t('debugLog.masked')}
        </div>
      </DialogBody>
      <DialogFooter
        note={
          saveFailed && (
            <span role="alert" className="text-destructive">
              {t('debugLog.saveError')}
            </span>
          )
        }
      >
        <Button onClick={onClose}>{t('debugLog.cancel')}</Button>
        <Button variant="primary" busy={saving} disabled={!preview?.entries.length} onClick={save}>
          {t(saving ? 'debugLog.saving' : 'debugLog.save')}
        </Button>
      </DialogFooter>
    </>
  );
}

function noticeKey(answer: Answer | null): string | null {
  if (!answer) return null;
  if (!answer.preview) return 'debugLog.previewError';
  return answer.preview.entries.length === 0 ? 'debugLog.noLogs' : null;
}

interface DebugLogSavedViewProps {
  path: string;
  onClose: () => void;
}

function DebugLogSavedView({ path, onClose }: DebugLogSavedViewProps): ReactElement {
  const { t } = useTranslation('common');
  const writeToSupport = () => {
    const facts = { version: APP_VERSION, os: platformLabel(desktopApi().platform), file: fileNameOf(path) };
    const subject = t('debugLog.mailSubject', facts);
    window.open(supportMailtoLink({ subject, body: t('debugLog.mailBody', facts) }), '_blank');
  };
  return (
    <>
      <DialogBody className="flex flex-col gap-3">
        <div className="rounded-md border bg-input p-2 font-mono text-sm break-all select-text">{path}</div>
        <div>{t('debugLog.attachHint')}</div>
      </DialogBody>
      <DialogFooter>
        <Button onClick={() => desktopApi().showItemInFolder?.(path)}>{t('debugLog.showInFolder')}</Button>
        {SUPPORT_EMAIL && <Button onClick={writeToSupport}>{t('debugLog.emailSupport')}</Button>}
        <Button variant="primary" onClick={onClose}>
          {t('debugLog.done')}
        </Button>
      </DialogFooter>
    </>
  );
}
