import { type ChangeEvent, type FocusEvent, type KeyboardEvent, useEffect, useState } from 'react';
import { onServerEventsResumed } from '../../../lib/client/event-bus';

type TextField = HTMLInputElement | HTMLTextAreaElement;

/** `before` is what the field showed until then, which need not be the stored text any more. */
export type TypedTextListener = (value: string, before: string) => void;

/**
 * A field keeps its text, letter by letter, as long as somebody is in it. A stored text comes back cleaned, and
 * putting it in meanwhile would take away the blank before the next word and move the cursor.
 */
export function useTypedText(value: string, onValueChange: TypedTextListener, onLeave?: () => void) {
  const [held, setHeld] = useState<{ text: string; isTyped: boolean } | null>(null);
  // As long as nothing was typed, a really different text (another program's, a place that was found) may come in.
  const holds = held !== null && (held.isTyped || wordsOf(held.text) === wordsOf(value));
  const shown = holds ? held.text : value;
  // On a phone that was put away the field is still the active one, and others may have written the text anew since.
  useEffect(
    () => onServerEventsResumed(() => setHeld((current) => current && { ...current, isTyped: false })),
    [],
  );
  return {
    value: shown,
    onFocus: () => setHeld((current) => current ?? { text: shown, isTyped: false }),
    onChange({ target }: ChangeEvent<TextField>) {
      setHeld({ text: target.value, isTyped: true });
      onValueChange(target.value, shown);
    },
    onKeyDown(event: KeyboardEvent<TextField>) {
      if (event.key !== 'Escape' || event.nativeEvent.isComposing || !held?.isTyped) return;
      // The page would let the photo go, and the browser's "Undo" would go with the field.
      event.preventDefault();
      event.currentTarget.blur();
      // "Undo" would also end with a text that comes back cleaned, be it only of its last blank.
      setHeld({ text: held.text, isTyped: false });
    },
    onBlur({ target }: FocusEvent<TextField>) {
      // When the whole window loses the focus, the field is still the active one, and the typing goes on later.
      if (document.activeElement !== target) setHeld(null);
      onLeave?.();
    },
  };
}

/** A stored text comes back without its quotes and line breaks, and a list without a comma at its end. */
const wordsOf = (text: string) => text.match(/[^\s",，、;；]+/g)?.join(' ');
