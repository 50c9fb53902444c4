import { X } from 'lucide-react';
import { Dialog as RadixDialog } from 'radix-ui';
import {
  type KeyboardEventHandler,
  type ReactElement,
  type ReactNode,
  type RefObject,
  useEffect,
  useRef,
} from 'react';
import { useTranslation } from 'react-i18next';
import { createStore, useField } from '../../lib/view/store';
import { IconButton } from './button';
import { cn } from './cn';
import { keepToItself } from './keys';
import { focusedBeforeMenu } from './page-at-rest';

const questions = createStore({ open: 0 });

/** While a question that interrupts is open. */
export const useIsAsked = (): boolean => useField(questions, 'open') > 0;

interface DialogProps {
  open: boolean;
  /** Escape, a click outside or the close cross. The dialog never closes itself. */
  onClose: () => void;
  title: ReactNode;
  description?: ReactNode;
  /** Keeps title and description for screen readers only, for dialogs that draw their own header. */
  hideHeader?: boolean;
  /** In px; never wider than the window. */
  width?: number;
  closeButton?: boolean;
  /** False: neither Escape nor a click outside closes it, only its own buttons. */
  dismissible?: boolean;
  /** True for questions that interrupt (role alertdialog). */
  alert?: boolean;
  /** Gets the focus (a field with its text selected) when the dialog opens; else the first field or button. */
  initialFocus?: RefObject<HTMLElement | null>;
  onKeyDown?: KeyboardEventHandler<HTMLDivElement>;
  className?: string;
  /** `DialogBody` and `DialogFooter`. */
  children?: ReactNode;
}

export function Dialog({
  open,
  onClose,
  title,
  description,
  hideHeader = false,
  width = 448,
  closeButton = true,
  dismissible = true,
  alert = false,
  initialFocus,
  onKeyDown,
  className,
  children,
}: DialogProps): ReactElement {
  const { t } = useTranslation('common');
  const focusBefore = useRef<Element | null>(null);
  const cross = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (!open) return;
    dropRestOfDoubleClick();
    return dropRestOfDoubleClick;
  }, [open]);
  useEffect(() => {
    if (!open || !alert) return;
    questions.set({ open: questions.get().open + 1 });
    return () => questions.set({ open: questions.get().open - 1 });
  }, [open, alert]);

  return (
    <RadixDialog.Root open={open} onOpenChange={(next) => !next && onClose()}>
      <RadixDialog.Portal>
        <RadixDialog.Overlay className="dialog-overlay" />
        <RadixDialog.Content
          {...(alert && { role: 'alertdialog' })}
          {...(!description && { 'aria-describedby': undefined })}
          className={cn('dialog', className)}
          style={{ width: `min(${width}px, calc(100vw - 2rem))` }}
          onEscapeKeyDown={(event) => {
            keepToItself(event);
            if (!dismissible) event.preventDefault();
          }}
          onInteractOutside={(event) => {
            // Toasts lie over the dialog, and so does the list of a password manager.
            const isBeside = isOverlay(event.target);
            // The rest of a double click may lie beside the dialog that is open now, and would close it.
            const isRest = performance.now() - lastChange < DOUBLE_CLICK_MS;
            if (!dismissible || !isBeside || isRest) event.preventDefault();
          }}
          onOpenAutoFocus={(event) => {
            const focused = document.activeElement;
            focusBefore.current = openerOf(focused);
            const content = event.currentTarget as HTMLElement;
            // In a dialog that is only read, the cross would show its tooltip to everybody.
            const isOnlyRead = content.querySelector('a[href], button, input, textarea') === cross.current;
            const planned = initialFocus?.current ?? (isOnlyRead ? content : controlBehindList(content));
            // Who types on would press a button with the next space. A second question finds the focus on the first.
            const isTyping = focused?.matches('input, textarea, .dialog, .dialog :not(button)');
            const isButton = (planned ?? content.querySelector(CONTROLS))?.matches('button');
            const target = isTyping && isButton ? content : planned;
            if (!target) return;
            event.preventDefault();
            target.focus();
            if (target instanceof HTMLInputElement) target.select();
          }}
          onCloseAutoFocus={(event) => {
            // Most dialogs open from a state, not from a trigger; without this the keyboard loses its place.
            event.preventDefault();
            const target = focusBefore.current;
            if (target instanceof HTMLElement && target.isConnected) target.focus({ preventScroll: true });
          }}
          onKeyDown={(event) => {
            onKeyDown?.(event);
            keepToItself(event);
          }}
        >
          <div className={hideHeader ? 'sr-only' : cn('dialog-header', closeButton && 'pe-11')}>
            <RadixDialog.Title className="text-lg font-semibold">{title}</RadixDialog.Title>
            {description && (
              <RadixDialog.Description className="text-muted-foreground whitespace-pre-line">
                {description}
              </RadixDialog.Description>
            )}
          </div>
          {children}
          {closeButton && (
            <IconButton
              ref={cross}
              label={t('button.close')}
              size="sm"
              className="absolute top-3 right-3"
              onClick={onClose}
            >
              <X />
            </IconButton>
          )}
        </RadixDialog.Content>
      </RadixDialog.Portal>
    </RadixDialog.Root>
  );
}

const DOUBLE_CLICK_MS = 500;
/** The browser counts a mouse's clicks anew once it has slipped by three pixels, as in a trembling hand. */
const SAME_PLACE_PX = { mouse: 16, touch: 30 };
/** When a dialog opened or closed. */
let lastChange = -DOUBLE_CLICK_MS;
let lastPress: PointerEvent | undefined;
let guard = new AbortController();
window.addEventListener(
  'pointerdown',
  (event) => {
    lastPress = event;
  },
  { capture: true },
);

/**
 * Who double-clicks the button that opens or closes a dialog would also click what lies there then: a photo, which
 * replaces the selection, or the button of the next question. An iPhone counts each tap as a first click, so a second
 * one is known by its place. A dialog that turns to another page needs it at that moment, too.
 */
export function dropRestOfDoubleClick(): void {
  lastChange = performance.now();
  // Else the last one would still take a new tap on its button for a second one.
  guard.abort();
  const rest = new AbortController();
  guard = rest;
  const first = lastPress;
  const isSecondPress = (click: MouseEvent) => {
    if (!first || !lastPress || click.detail === 0) return click.detail > 1;
    const isTouch = first.pointerType === 'touch';
    // A click has lost the fractions of its press.
    const slip = Math.hypot(lastPress.clientX - first.clientX, lastPress.clientY - first.clientY);
    if (slip > SAME_PLACE_PX[isTouch ? 'touch' : 'mouse']) return false;
    // Where a mouse has not moved, the browser's count is right.
    if (!isTouch && (click.detail > 1 || slip === 0)) return click.detail > 1;
    // A key or an answer may have closed the dialog long after the first press.
    return lastPress.timeStamp - first.timeStamp <= DOUBLE_CLICK_MS;
  };
  const drop = (event: MouseEvent) => {
    if (!isSecondPress(event)) return;
    // A dialog that never hears the end of a press beside it would close with the next press of a key.
    if (isOverlay(event.target)) return;
    event.preventDefault();
    event.stopPropagation();
  };
  window.addEventListener('click', drop, { capture: true, signal: rest.signal });
  setTimeout(() => rest.abort(), DOUBLE_CLICK_MS);
}

/** The grey around a dialog. */
const isOverlay = (target: EventTarget | null) =>
  target instanceof Element && target.matches('.dialog-overlay');

/** For a button that goes with its click, or moves. The rest of a double click would press what lies there then. */
export function oneClick(press: () => void): () => void {
  return () => {
    dropRestOfDoubleClick();
    press();
  };
}

/** An entry of a menu goes with its menu. What stays is the button that opened it, or what was at hand before. */
function openerOf(element: Element | null): Element | null {
  const menu = element?.closest('[role="menu"]');
  if (!menu) return element;
  const button = document.getElementById(menu.getAttribute('aria-labelledby') ?? '');
  return button ? openerOf(button) : focusedBeforeMenu();
}

const CONTROLS = ':is(button, input, textarea):enabled:not([tabindex="-1"])';

/** A list takes the focus only to be scrolled; a dialog that begins with one begins at the control behind it. */
function controlBehindList(content: HTMLElement): HTMLElement | undefined {
  const found = [...content.querySelectorAll<HTMLElement>(`[data-scroll-area][tabindex], ${CONTROLS}`)];
  return found[0]?.matches(CONTROLS) ? undefined : found.find((element) => element.matches(CONTROLS));
}

/** The part that scrolls when the window is low. */
export function DialogBody({
  className,
  children,
}: {
  className?: string;
  children: ReactNode;
}): ReactElement {
  return <div className={cn('dialog-body', className)}>{children}</div>;
}

/** Buttons at the right, the confirming one last; `note` stands at the left. */
export function DialogFooter({ note, children }: { note?: ReactNode; children: ReactNode }): ReactElement {
  return (
    <div className="dialog-footer">
      {note && <div className="me-auto min-w-0 text-sm text-muted-foreground">{note}</div>}
      {children}
    </div>
  );
}
