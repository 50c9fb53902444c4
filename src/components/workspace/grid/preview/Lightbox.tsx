/*
 * Shows one picture in a dialog, with its thumbnail in place until the large version has been
 * preloaded. It doesn't keep track of which file is shown: buttons, arrow keys and clicks beside
 * the picture only call back, and another picture appears once the caller passes a new `file`.
 */
import { ChevronLeft, ChevronRight, X } from 'lucide-react';
import { type KeyboardEvent, type ReactElement, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { openedPictureAddress, thumbnailAddress } from '../../../../lib/files/media';
import { usePreloaded } from '../../../common/preloaded-picture';
import { IconButton } from '../../../ui/button';
import { cn } from '../../../ui/cn';
import { Dialog } from '../../../ui/dialog';
import type { GridFile } from '../../lists/grid-file';
import '../grid.css';

interface LightboxProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  file: GridFile;
  /**
   * Without a handler its button is not drawn and its arrow key does nothing, which is how the
   * caller marks an end of the list.
   */
  onPrev?: () => void;
  onNext?: () => void;
}

/**
 * The same size `PreviewPane` asks for by default.
 */
const LIGHTBOX_SIZE = 2048;
const BUTTON = 'absolute size-10 bg-black/40 hover:bg-white/20';

/** One picture over the whole window. */
export function Lightbox(props: LightboxProps): ReactElement {
  const { open, onOpenChange, file, onPrev, onNext } = props;
  const { t } = useTranslation('common');
  const src = openedPictureAddress(file, LIGHTBOX_SIZE);
  // A closed lightbox passes null, so the large address is handed over only on opening.
  const isLoaded = usePreloaded(open ? src : null);
  const surface = useRef<HTMLDivElement>(null);
  const close = () => onOpenChange(false);

  const step = (event: KeyboardEvent) => {
    // Other keys, and an arrow without a handler, give undefined and return before
    // `preventDefault`, so they keep their usual effect.
    const go = { ArrowLeft: onPrev, ArrowRight: onNext }[event.key];
    if (!go) return;
    event.preventDefault();
    go();
  };

  // Clicks on the picture or a button bubble up to the surface too. Comparing `target` with
  // `currentTarget` keeps a press on Next from also closing the dialog.
  return (
    <Dialog
      open={open}
      onClose={close}
      title={`Preview: ${file.name}`}
      hideHeader
      closeButton={false}
      className="lightbox"
      initialFocus={surface}
      onKeyDown={step}
    >
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: Escape closes it too */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: Escape closes it too */}
      <div
        ref={surface}
        tabIndex={-1}
        className="lightbox-surface"
        onClick={(event) => event.target === event.currentTarget && close()}
      >
        <img
          src={isLoaded ? src : thumbnailAddress(file)}
          alt={file.name}
          draggable={false}
          className={cn('lightbox-picture', !isLoaded && 'w-[85vw]')}
        />
        {onPrev && (
          <IconButton
            label={t('button.previous', 'Previous')}
            size="lg"
            className={cn(BUTTON, 'top-1/2 left-4 -translate-y-1/2')}
            onClick={onPrev}
          >
            <ChevronLeft />
          </IconButton>
        )}
        {onNext && (
          <IconButton
            label={t('button.next', 'Next')}
            size="lg"
            className={cn(BUTTON, 'top-1/2 right-4 -translate-y-1/2')}
            onClick={onNext}
          >
            <ChevronRight />
          </IconButton>
        )}
        <IconButton
          label={t('button.close')}
          size="lg"
          className={cn(BUTTON, 'top-4 right-4')}
          onClick={close}
        >
          <X />
        </IconButton>
      </div>
    </Dialog>
  );
}
