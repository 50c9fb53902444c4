import { type ReactElement, type RefObject, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../ui/dialog';
import { Input } from '../ui/field';

export interface ConfirmDialogProps {
  open: boolean;
  title: string;
  /** Shown with its line breaks. */
  description?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  variant?: 'default' | 'destructive';
  hideCancel?: boolean;
  /** A word that must be typed, exactly, before the confirm button works. */
  requireTypedConfirmation?: string;
  typedPlaceholder?: string;
  confirmDisabled?: boolean;
  additionalWarning?: string;
  /** Puts the focus on Cancel, so that a hasty Enter does no harm. */
  defaultToCancel?: boolean;
  /** The caller closes the dialog. */
  onConfirm: () => void;
  /** Also Escape and a click outside. */
  onCancel: () => void;
}

export function ConfirmDialog(props: ConfirmDialogProps): ReactElement {
  const { open, title, description, defaultToCancel, onCancel } = props;
  const cancelButton = useRef<HTMLButtonElement>(null);
  return (
    <Dialog
      open={open}
      onClose={onCancel}
      title={<span className="text-base">{title}</span>}
      description={description}
      width={384}
      closeButton={false}
      alert
      initialFocus={defaultToCancel ? cancelButton : undefined}
    >
      <Answer {...props} cancelButton={cancelButton} />
    </Dialog>
  );
}

/** Lives only while the dialog is open, so a typed word never survives into the next question. */
function Answer({
  confirmLabel,
  cancelLabel,
  variant = 'default',
  hideCancel = false,
  requireTypedConfirmation: word,
  typedPlaceholder,
  confirmDisabled = false,
  additionalWarning,
  onConfirm,
  onCancel,
  cancelButton,
}: ConfirmDialogProps & { cancelButton: RefObject<HTMLButtonElement | null> }): ReactElement {
  const { t } = useTranslation('common');
  const [typed, setTyped] = useState('');
  const placeholder = typedPlaceholder ?? `Type "${word}" to confirm`;
  return (
    <>
      <DialogBody className="flex flex-col gap-3 empty:py-2">
        {additionalWarning && (
          <div className="notice tone-warning whitespace-pre-line">{`⚠ ${additionalWarning}`}</div>
        )}
        {word && (
          <Input
            aria-label={placeholder}
            placeholder={placeholder}
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
        )}
      </DialogBody>
      <DialogFooter>
        {!hideCancel && (
          <Button ref={cancelButton} onClick={onCancel}>
            {cancelLabel ?? t('button.cancel')}
          </Button>
        )}
        <Button
          variant={variant === 'destructive' ? 'destructive' : 'primary'}
          disabled={confirmDisabled || (word !== undefined && typed !== word)}
          onClick={onConfirm}
        >
          {confirmLabel ?? t('button.confirm')}
        </Button>
      </DialogFooter>
    </>
  );
}
