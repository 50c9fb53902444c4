/*
 * Tells the user for six seconds that a file pick was interrupted, unless the message is dismissed
 * sooner. The shared screen state decides whether it shows; the timer and the button both clear
 * the same flag there.
 */
import { type ReactElement, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../ui/button';
import { screen, useScreen } from '../../state/screen-state';

const SHOWN_MS = 6000;
const dismiss = () => screen.set({ pickInterrupted: false });

/** Some systems throw the page away while their file picker is open; the files were never chosen. */
export function InterruptedPickBanner({ textKey = 'picker.interrupted' }): ReactElement | null {
  const { t } = useTranslation('workspace');
  const isShown = useScreen('pickInterrupted');
  useEffect(() => {
    if (!isShown) return;
    const timer = setTimeout(dismiss, SHOWN_MS);
    // Without this, a timer left from a message already dismissed could cut the next one short.
    return () => clearTimeout(timer);
  }, [isShown]);
  if (!isShown) return null;
  return (
    <div role="status" className="flex flex-none items-center gap-2 border-b bg-info/12 px-3 py-1 text-sm">
      <span className="flex-1">{t(textKey)}</span>
      <Button size="sm" variant="ghost" onClick={dismiss}>
        {t('picker.dismiss')}
      </Button>
    </div>
  );
}
