import { useCallback, useState } from 'react';
import { parseRecord } from '../../../common/json';

/** What this browser remembers. Null when there is nothing, or when storage is switched off. */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Where storage is full or switched off, what was to be kept holds for this page only. */
export function writeStored(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // Nobody waits for it.
  }
}

export function forgetStored(key: string): void {
  try {
    localStorage.removeItem(key);
  } catch {
    // Without storage nothing was kept.
  }
}

/** The stored JSON object; undefined when there is none or it is damaged. */
export function readStoredRecord(key: string): Record<string, unknown> | undefined {
  return parseRecord(readStored(key) ?? '');
}

export function readPersistedChoice<Choice extends string>(
  key: string,
  choices: readonly Choice[],
  fallback: Choice,
): Choice {
  const stored = readStored(key);
  return choices.find((choice) => choice === stored) ?? fallback;
}

/** A state that the next visit starts with. */
export function usePersistedChoice<Choice extends string>(
  key: string,
  choices: readonly Choice[],
  fallback: Choice,
): [Choice, (choice: Choice) => void] {
  const [choice, setChoice] = useState(() => readPersistedChoice(key, choices, fallback));
  const choose = useCallback(
    (next: Choice) => {
      setChoice(next);
      writeStored(key, next);
    },
    [key],
  );
  return [choice, choose];
}
