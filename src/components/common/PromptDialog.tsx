import { type KeyboardEvent, type ReactElement, type RefObject, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../ui/dialog';
import { Input } from '../ui/field';

interface PromptDialogProps {
  open: boolean;
  title: string;
  /** Selected when the dialog opens, so that typing replaces it. */
  defaultValue?: string;
  /** Gets the trimmed text, never an empty one. The caller closes the dialog. */
  onConfirm: (text: string) => void;
  onCancel: () => void;
}

export function PromptDialog({ open, title, onCancel, ...question }: PromptDialogProps): ReactElement {
  const field = useRef<HTMLInputElement>(null);
  return (
    <Dialog open={open} onClose={onCancel} title={title} initialFocus={field}>
      <Question field={field} title={title} onCancel={onCancel} {...question} />
    </Dialog>
  );
}

const SELECT_DELAY_MS = 50;

interface QuestionProps extends Omit<PromptDialogProps, 'open'> {
  field: RefObject<HTMLInputElement | null>;
}

/** Lives only while the dialog is open, so each question starts with its own default. */
function Question({ field, title, defaultValue = '', onConfirm, onCancel }: QuestionProps): ReactElement {
  const { t } = useTranslation('common');
  const [text, setText] = useState(defaultValue);
  const answer = text.trim();
  useEffect(() => {
    setText(defaultValue);
    // Not before the field holds it, and not over what has been typed since.
    const timer = setTimeout(
      () => field.current?.value === defaultValue && field.current.select(),
      SELECT_DELAY_MS,
    );
    return () => clearTimeout(timer);
  }, [field, defaultValue]);

  const confirmOnEnter = (event: KeyboardEvent) => {
    // The Enter that ends a Chinese input is not an answer.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing || !answer) return;
    event.preventDefault();
    onConfirm(answer);
  };

  return (
    <>
      <DialogBody>
        <Input
          ref={field}
          aria-label={title}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={confirmOnEnter}
        />
      </DialogBody>
      <DialogFooter>
        <Button onClick={onCancel}>{t('button.cancel')}</Button>
        <Button variant="primary" disabled={!answer} onClick={() => onConfirm(answer)}>
          {t('button.ok')}
        </Button>
      </DialogFooter>
    </>
  );
}
