import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { onServerEventsError, onServerEventsResumed } from '../../lib/client/event-bus';
import { signIn } from '../../lib/client/sign-in';
import { notify } from '../../lib/shell/toast';

/** Says so while the server does not answer: until it is back, nothing can be saved. */
export function useConnectionNotice(): void {
  const { t } = useTranslation('common');
  useEffect(() => {
    let resume: (() => void) | undefined;
    const end = () => {
      resume?.();
      resume = undefined;
    };
    const stopWaiting = onServerEventsResumed(end);
    // Who is asked for a password has been answered.
    const stopWatching = signIn.subscribe(end);
    const stopListening = onServerEventsError(() => {
      if (resume || signIn.get().isAsked) return;
      const isBack = new Promise<void>((resolve) => {
        resume = resolve;
      });
      void notify.during(t('connection.lost'), isBack);
    });
    return () => {
      stopListening();
      stopWaiting();
      stopWatching();
      end();
    };
  }, [t]);
}
