import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/shell/desktop';
import type { AvailableUpdate } from '../../../lib/shell/update-feed';
import { Dialog } from '../../ui/dialog';
import { UpdateAvailableDialog } from './UpdateAvailableDialog';
import { type UpdateCheckResult, useUpdateCheck } from './update-check';

type FruitlessCheck = Exclude<UpdateCheckResult, { kind: 'available' }>;

const NOTICE_MS = 3000;

/** Offers a new version, and answers whoever asks for one. Rendered once, whatever the layout. */
export function UpdateNotifier(): ReactElement {
  const { state, recheck } = useUpdateCheck();
  const [dismissed, setDismissed] = useState(false);
  const [notice, setNotice] = useState<FruitlessCheck | null>(null);

  useEffect(() => {
    const check = async () => {
      const result = await recheck();
      if (result.kind === 'available') setDismissed(false);
      setNotice(result.kind === 'available' ? null : result);
    };
    const onRequest = () => void check();
    window.addEventListener('cvo:check-for-update', onRequest);
    const unsubscribe = desktopApi().onCheckForUpdate?.(onRequest);
    return () => {
      window.removeEventListener('cvo:check-for-update', onRequest);
      unsubscribe?.();
    };
  }, [recheck]);

  useEffect(() => {
    if (!notice) return;
    const timer = setTimeout(() => setNotice(null), NOTICE_MS);
    return () => clearTimeout(timer);
  }, [notice]);

  const update: AvailableUpdate | null = state.kind === 'available' && !dismissed ? state : null;
  return (
    <>
      {update && <UpdateAvailableDialog {...update} onDismiss={() => setDismissed(true)} />}
      {notice && <ResultNotice result={notice} onClose={() => setNotice(null)} />}
    </>
  );
}

function ResultNotice({ result, onClose }: { result: FruitlessCheck; onClose: () => void }): ReactElement {
  const { t } = useTranslation('common');
  const text =
    result.kind === 'up-to-date'
      ? t('update.upToDate', { version: result.version })
      : t(result.kind === 'error' ? 'update.checkFailed' : 'update.browserModeNotice');
  return (
    <Dialog
      open
      onClose={onClose}
      title={<span className="text-base font-normal">{text}</span>}
      width={384}
      closeButton={false}
      className="pb-4"
    />
  );
}
