import { Check, X } from 'lucide-react';
import { type KeyboardEvent, type ReactElement, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../../ui/button';
import { cn } from '../../../ui/cn';
import { Input } from '../../../ui/field';
import { Spinner } from '../../../ui/spinner';
import { type Coordinates, parseCoordinates } from './coordinates';

interface PasteCoordinates {
  open: boolean;
  value: string;
  invalid: boolean;
  isResolving: boolean;
  openPaste: () => void;
  close: () => void;
  onChange: (text: string) => void;
  confirm: () => void;
}

/** `resolve` tells whether the place was found. */
export function usePasteCoordinates(
  resolve: (coordinates: Coordinates) => Promise<boolean>,
): PasteCoordinates {
  const [open, setOpen] = useState(false);
  const [value, setValue] = useState('');
  const [invalid, setInvalid] = useState(false);
  const [isResolving, setResolving] = useState(false);
  const typed = useRef(false);

  const close = () => {
    setOpen(false);
    setValue('');
    setInvalid(false);
  };

  const resolveText = async (text: string) => {
    if (isResolving) return;
    const coordinates = parseCoordinates(text);
    if (!coordinates) return setInvalid(true);
    setResolving(true);
    if (await resolve(coordinates)) close();
    else setInvalid(true);
    setResolving(false);
  };

  const openPaste = async () => {
    typed.current = false;
    setOpen(true);
    setInvalid(false);
    const text = await readClipboardText();
    // The browser may have asked for leave first, and the user may have typed meanwhile.
    if (typed.current || !parseCoordinates(text)) return;
    setValue(text!);
    await resolveText(text!);
  };

  return {
    open,
    value,
    invalid,
    isResolving,
    openPaste,
    close,
    onChange: (text) => {
      typed.current = true;
      setValue(text);
      setInvalid(false);
    },
    confirm: () => void resolveText(value),
  };
}

async function readClipboardText(): Promise<string | null> {
  try {
    return await navigator.clipboard.readText();
  } catch {
    return null;
  }
}

/** Always the same function: a new one at each render would take the focus back from wherever it is. */
function focusOnce(field: HTMLInputElement | null): void {
  field?.focus();
}

export function PasteCoordinatesBox({ paste }: { paste: PasteCoordinates }): ReactElement | null {
  const { t } = useTranslation('workspace');
  if (!paste.open) return null;
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    // Otherwise Escape would go on and clear the selection of files.
    event.preventDefault();
    if (event.key === 'Enter') paste.confirm();
    else paste.close();
  };
  return (
    <div className="flex flex-col gap-1 rounded-md border bg-background p-1.5">
      <span className="text-sm">{t('folderData.pasteCoordsTitle')}</span>
      <div className="flex gap-1">
        <Input
          ref={focusOnce}
          size="sm"
          aria-label={t('folderData.pasteCoordsTitle')}
          placeholder={t('folderData.pasteCoordsPlaceholder')}
          value={paste.value}
          invalid={paste.invalid}
          onChange={(event) => paste.onChange(event.target.value)}
          onKeyDown={onKeyDown}
        />
        <IconButton
          label={t('folderData.pasteConfirm')}
          size="sm"
          disabled={paste.isResolving}
          onClick={paste.confirm}
        >
          {paste.isResolving ? <Spinner /> : <Check />}
        </IconButton>
        <IconButton label={t('folderData.pasteCancel')} size="sm" onClick={paste.close}>
          <X />
        </IconButton>
      </div>
      <span className={cn('text-xs', paste.invalid ? 'text-destructive' : 'text-muted-foreground')}>
        {paste.invalid ? t('folderData.pasteCoordsInvalid') : t('folderData.pasteCoordsHint')}
      </span>
    </div>
  );
}
