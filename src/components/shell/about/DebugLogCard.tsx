import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button';
import { DebugLogDialog } from './DebugLogDialog';

export function DebugLogCard(): ReactElement {
  const { t } = useTranslation('common');
  const [open, setOpen] = useState(false);
  return (
    <div className="flex items-center gap-3 rounded-md border p-2.5">
      <div className="min-w-0 flex-1">
        <div className="font-medium">{t('about.debugLogCardTitle')}</div>
        <div className="text-sm text-muted-foreground">{t('about.debugLogCardBody')}</div>
      </div>
      <Button size="sm" onClick={() => setOpen(true)}>
        {t('about.debugLogButton')}
      </Button>
      <DebugLogDialog open={open} onClose={() => setOpen(false)} />
    </div>
  );
}
