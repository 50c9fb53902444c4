/*
 * Shows the debug log and the error log of the developer settings. Both get a log object from
 * useLog, hand its text to LogRows and the object itself to LogButtons. The debug log is on
 * display at once and is polled while live; the error log is mounted only when the user unfolds
 * it. If fetching failed, the translated failure message takes the place of the text and runs
 * through LogRows like a log line.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type Log, useLog } from '../../../lib/settings/logs';
import { copyToClipboard } from '../../../lib/shell/clipboard';
import { type SectionProps, switchBinder } from '../../common/setting-controls';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';
import { LogRows } from './LogRows';

/**
 * In milliseconds, so a live debug log is asked for every two seconds.
 */
const POLL_MS = 2000;

/** Today's log as it grows. */
export function DebugLogViewer(section: SectionProps): ReactElement {
  const { t } = useTranslation('settings');
  // Lives only in this component, so each mount starts live again.
  const [isLive, setLive] = useState(true);
  // Passes 2000 while live and false while paused; the refresh button works in both states.
  const log = useLog('debug', isLive && POLL_MS);
  // Unlike the live switch this is a setting: the binder supplies its checked state and the
  // handler that changes it, which the button below uses as a toggle.
  const verbose = switchBinder(section)('debugLogVerbose');
  return (
    <div className="mt-3">
      <div className="mb-1.5 flex flex-wrap gap-1">
        <Button size="sm" variant="ghost" aria-pressed={isLive} onClick={() => setLive(!isLive)}>
          <span className={cn('size-1.5 rounded-full', isLive ? 'bg-success' : 'bg-muted-foreground')} />
          {t('developer.log.live')}
        </Button>
        <Button
          size="sm"
          variant="ghost"
          aria-pressed={verbose.checked}
          onClick={() => verbose.onCheckedChange(!verbose.checked)}
        >
          {t('developer.log.verbose')}
        </Button>
        <LogButtons log={log} />
      </div>
      <LogRows
        text={log.failed ? t('developer.log.fetchFailed') : log.text}
        placeholder={t('developer.log.empty')}
        className="h-48"
      />
    </div>
  );
}

/** Today's errors, which are written whatever the debug switch says. */
export function ErrorLogViewer(): ReactElement {
  const { t } = useTranslation('settings');
  // Closed at first, so no error log is requested until somebody wants to see it.
  const [isOpen, setOpen] = useState(false);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <div className="mt-3">
      <Button
        size="sm"
        variant="ghost"
        className="text-destructive"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <Chevron aria-hidden />
        {t('developer.errorLog')}
      </Button>
      {isOpen && <OpenErrorLog />}
    </div>
  );
}

/**
 * A component of its own because a hook cannot be called conditionally: mounting it is what starts
 * useLog, and folding the viewer unmounts it.
 */
function OpenErrorLog(): ReactElement {
  const { t } = useTranslation('settings');
  // Called without an interval, unlike the debug log.
  const log = useLog('error');
  return (
    <>
      <div className="my-1.5 flex gap-1">
        <LogButtons log={log} />
      </div>
      <LogRows
        text={log.failed ? t('developer.errorLog.fetchFailed') : log.text}
        placeholder={t('developer.errorLog.empty')}
        className="h-32 border-destructive"
      />
    </>
  );
}

/**
 * Shared by both viewers and acts on whichever log it is given. Copying takes the text of the log,
 * not the failure message that may be shown in its place.
 */
function LogButtons({ log }: { log: Log }): ReactElement {
  // No namespace is chosen, because the keys come from two of them and carry their prefix.
  const { t } = useTranslation();
  return (
    <>
      <Button size="sm" variant="ghost" onClick={() => void log.refresh()}>
        {t('common:button.refresh')}
      </Button>
      <Button size="sm" variant="ghost" onClick={() => void copyToClipboard(log.text)}>
        {t('settings:developer.log.copy')}
      </Button>
      <Button size="sm" variant="ghost" onClick={() => void log.clear()}>
        {t('common:button.clear')}
      </Button>
    </>
  );
}
