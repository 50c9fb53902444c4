import { type KeyboardEvent, type ReactElement, useEffect, useRef, useState } from 'react';
import { Button } from '../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../ui/dialog';
import { Input } from '../ui/field';

export interface PromptDialogProps {
  open: boolean;
  title: string;
  description?: string;
  /** Selected when the dialog opens, so that typing replaces it. */
  defaultValue?: string;
  placeholder?: string;
  /** Gets the trimmed text, never an empty one. The caller closes the dialog. */
  onConfirm: (text: string) => void;
  onCancel: () => void;
}

export function PromptDialog({
  open,
  title,
  description,
  defaultValue = '',
  placeholder,
  onConfirm,
  onCancel,
}: PromptDialogProps): ReactElement {
  const [text, setText] = useState(defaultValue);
  const field = useRef<HTMLInputElement>(null);
  const answer = text.trim();

  useEffect(() => {
    if (!open) return;
    setText(defaultValue);
    // The dialog moves the focus as it opens, which would undo an earlier selection.
    const timer = setTimeout(() => field.current?.select(), 50);
    return () => clearTimeout(timer);
  }, [open, defaultValue]);

  const confirmOnEnter = (event: KeyboardEvent) => {
    // Enter on a button presses that button, and the one that ends a Chinese input is not an answer.
    const pressesButton = event.target instanceof HTMLButtonElement;
    if (event.key !== 'Enter' || event.nativeEvent.isComposing || pressesButton || !answer) return;
    event.preventDefault();
    onConfirm(answer);
  };

  return (
    <Dialog
      open={open}
      onClose={onCancel}
      title={title}
      description={description}
      initialFocus={field}
      onKeyDown={confirmOnEnter}
    >
      <DialogBody>
        <Input
          ref={field}
          aria-label={title}
          placeholder={placeholder}
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
      </DialogBody>
      <DialogFooter>
        <Button onClick={onCancel}>Cancel</Button>
        <Button variant="primary" disabled={!answer} onClick={() => onConfirm(answer)}>
          OK
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
