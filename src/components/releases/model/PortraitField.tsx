import { ImagePlus } from 'lucide-react';
import { type DragEvent, type ReactElement, useEffect, useEffectEvent, useRef, useState } from 'react';
import { readFileAsDataUri } from '../../../lib/releases/data-uri';
import { clipboardHoldsImage, readClipboardImageDataUri } from '../../../lib/releases/portrait';
import { Button } from '../../ui/button';
import { cn } from '../../ui/cn';
import { PortraitFramingDialog } from '../dialogs/PortraitFramingDialog';

interface PortraitFieldProps {
  /** Empty without a portrait. */
  src: string;
  onPick: (dataUri: string) => void;
  onRemove: () => void;
}

export function PortraitField({ src, onPick, onRemove }: PortraitFieldProps): ReactElement {
  const [source, setSource] = useState('');
  const [isDraggedOver, setDraggedOver] = useState(false);
  const chooser = useRef<HTMLInputElement>(null);
  const canPaste = useClipboardWatch();

  const take = (file?: File | null) => file && readFileAsDataUri(file).then(setSource, () => {});
  usePastedImage(take);
  const choose = () => chooser.current?.click();
  const drag = (isOver: boolean) => (event: DragEvent) => {
    event.preventDefault();
    setDraggedOver(isOver);
    if (event.type === 'drop') void take(event.dataTransfer.files[0]);
  };

  return (
    <>
      <div className="relative h-[200px] overflow-hidden rounded-lg">
        <button
          type="button"
          aria-label={src ? 'Replace profile image' : 'Add profile image'}
          className={cn(
            'block size-full rounded-lg border hover:bg-hover focus-visible:-outline-offset-2',
            !src && 'border-dashed border-muted-foreground/60',
            isDraggedOver && 'border-2 border-primary',
          )}
          onClick={choose}
          onDragOver={drag(true)}
          onDragLeave={drag(false)}
          onDrop={drag(false)}
        >
          {src && <img alt="" src={src} draggable={false} className="size-full object-cover" />}
        </button>
        {src ? (
          <span className="pointer-events-none absolute inset-x-0 bottom-0 bg-black/65 py-1 text-center text-2xs text-white">
            Click, drop, or paste to replace
          </span>
        ) : (
          <div className="pointer-events-none absolute inset-0 flex flex-col items-center justify-center gap-1 text-center">
            <ImagePlus className="text-muted-foreground" aria-hidden />
            <span className="font-medium">Add photo</span>
            <span className="px-4 text-xs text-muted-foreground">Click, drop, or paste an image</span>
          </div>
        )}
      </div>
      <input
        ref={chooser}
        hidden
        type="file"
        accept="image/*"
        onChange={({ target }) => {
          void take(target.files?.[0]);
          // Else the same file could not be chosen again.
          target.value = '';
        }}
      />
      {src && (
        <div className="flex gap-1">
          <Button size="sm" className="flex-1 px-1" onClick={choose}>
            Change photo
          </Button>
          <Button size="sm" variant="ghost" className="text-destructive" onClick={onRemove}>
            Remove
          </Button>
        </div>
      )}
      <span
        className="flex flex-col"
        title={
          canPaste ? 'Use the image on the clipboard' : 'Copy an image first — there is none on the clipboard'
        }
      >
        <Button
          size="sm"
          disabled={!canPaste}
          onClick={() => void readClipboardImageDataUri().then(setSource)}
        >
          Paste
        </Button>
      </span>
      <p className="text-xs text-muted-foreground">
        A portrait clearly showing the model's face. Printed into the "Visual Reference" box of every
        generated release. Optional.
      </p>
      {source && (
        <PortraitFramingDialog
          key={source}
          source={source}
          onCancel={() => setSource('')}
          onSave={(dataUri) => {
            setSource('');
            onPick(dataUri);
          }}
        />
      )}
    </>
  );
}

/** Nobody tells a page that the clipboard has changed. */
function useClipboardWatch(): boolean {
  const [holdsImage, setHoldsImage] = useState(false);
  useEffect(() => {
    const ask = () => void clipboardHoldsImage().then(setHoldsImage);
    ask();
    const timer = setInterval(ask, 1000);
    window.addEventListener('focus', ask);
    return () => {
      clearInterval(timer);
      window.removeEventListener('focus', ask);
    };
  }, []);
  return holdsImage;
}

function usePastedImage(take: (file: File | null) => unknown): void {
  const onPaste = useEffectEvent((event: ClipboardEvent) => {
    const items = [...(event.clipboardData?.items ?? [])];
    const image = items.find(({ kind, type }) => kind === 'file' && type.startsWith('image/'));
    const focused = document.activeElement;
    const isTyping =
      focused instanceof HTMLElement && (focused.matches('input, textarea') || focused.isContentEditable);
    if (!image || (isTyping && items.some(({ kind }) => kind === 'string'))) return;
    event.preventDefault();
    take(image.getAsFile());
  });
  useEffect(() => {
    document.addEventListener('paste', onPaste);
    return () => document.removeEventListener('paste', onPaste);
  }, []);
}
