import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../ui/dialog';
import { Textarea } from '../ui/field';

interface AiHintsDialogProps {
  defaultKeywords: string;
  fileCount: number;
  onConfirm: (keywords: string) => void;
  onCancel: () => void;
}

/** Open for as long as it is rendered. */
export function AiHintsDialog({
  defaultKeywords,
  fileCount,
  onConfirm,
  onCancel,
}: AiHintsDialogProps): ReactElement {
  const { t } = useTranslation('ai');
  const [keywords, setKeywords] = useState(defaultKeywords);
  return (
    <Dialog
      open
      onClose={onCancel}
      title={t('hints.dialogTitle', { count: fileCount })}
      description={t('hints.dialogDesc')}
    >
      <DialogBody>
        <Textarea
          rows={4}
          aria-label={t('hints.title')}
          placeholder={t('hints.placeholder')}
          value={keywords}
          onChange={(event) => setKeywords(event.target.value)}
        />
      </DialogBody>
      <DialogFooter>
        <Button onClick={onCancel}>{t('common:button.cancel')}</Button>
        <Button variant="primary" onClick={() => onConfirm(keywords)}>
          {t('hints.generate')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
