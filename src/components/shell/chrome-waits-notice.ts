import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, type AgencyId } from '../../../common/agencies/agencies';
import { chromeWaitsQuery } from '../../lib/agencies/logins';
import { onServerEventsResumed, subscribeServerEvents } from '../../lib/client/event-bus';
import { notify } from '../../lib/shell/toast';

/** Says so while a Chrome window waits for the user: it may lie behind others, or stand in another room. */
export function useChromeWaitsNotice(): void {
  const { t } = useTranslation('common');
  const queryClient = useQueryClient();
  const { data: waits } = useQuery(chromeWaitsQuery);

  useEffect(() => {
    const reread = () => void queryClient.invalidateQueries({ queryKey: chromeWaitsQuery.queryKey });
    const waysOut = [
      subscribeServerEvents('status', (event) => event?.type === 'browser-lock' && reread()),
      onServerEventsResumed(reread),
    ];
    return () => {
      for (const leave of waysOut) leave();
    };
  }, [queryClient]);

  useEffect(() => {
    if (!waits) return;
    const names = { signIn: [] as string[], sftpInfo: [] as string[] };
    for (const [agency, flow] of Object.entries(waits))
      names[flow === 'show-sftp-info' ? 'sftpInfo' : 'signIn'].push(AGENCIES[agency as AgencyId].name);
    for (const [kind, agencies] of Object.entries(names)) {
      const id = `chrome-waits-${kind}`;
      if (agencies.length === 0) notify.dismiss(id);
      else
        notify.warning(t(`chromeWaits.${kind}`, { agencies: agencies.join(', ') }), {
          id,
          duration: Number.POSITIVE_INFINITY,
          position: 'bottom-center',
        });
    }
  }, [waits, t]);
}
