import { useCallback, useEffect, useState } from 'react';
import { registerPendingSettingFlush } from '../../lib/client/pending-writes';
import { useLatest } from '../../lib/view/use-latest';

/**
 * When a changed value is written: once the typing pauses, at short intervals while a control is dragged, or
 * only when the user leaves the field.
 */
export type WritePace = 'pause' | 'steady' | 'leave';

const PAUSE_MS = 500;
const INTERVAL_MS = 100;

interface Draft {
  /** What the control shows: the edited text as long as it is not stored, else the stored one. */
  text: string;
  isValid: boolean;
  edit: (text: string) => void;
  /** Writes at once what is still waiting. */
  commit: () => Promise<void>;
}

export interface DraftOptions {
  pace?: WritePace;
  /** A text that fails this stays in the field, and is not written. */
  accepts?: (text: string) => boolean;
}

/** An edited value on its way into a setting. Nothing is lost when the control goes away or the window closes. */
export function useDraft(
  stored: string,
  write: (text: string) => unknown,
  { pace = 'pause', accepts = () => true }: DraftOptions = {},
): Draft {
  const [edited, setEdited] = useState<string>();
  const [waiting] = useState<Waiting>(() => ({ edits: 0, written: Promise.resolve() }));
  const latestWrite = useLatest(write);

  const commit = useCallback(async () => {
    clearTimeout(waiting.timer);
    waiting.timer = undefined;
    const { text, edits } = waiting;
    if (text === undefined) return waiting.written;
    waiting.text = undefined;
    waiting.written = Promise.resolve(latestWrite.current(text)).then(() => {});
    await waiting.written;
    if (waiting.edits === edits) setEdited(undefined);
  }, [waiting]);

  useEffect(() => {
    const forget = registerPendingSettingFlush(commit);
    return () => {
      forget();
      void commit();
    };
  }, [commit]);

  const edit = (text: string) => {
    setEdited(text);
    waiting.edits++;
    waiting.text = accepts(text) ? text : undefined;
    if (pace === 'leave') return;
    if (pace === 'pause') clearTimeout(waiting.timer);
    if (pace === 'pause' || waiting.timer === undefined) {
      waiting.timer = setTimeout(() => void commit(), pace === 'pause' ? PAUSE_MS : INTERVAL_MS);
    }
  };

  const text = edited ?? stored;
  return { text, isValid: edited === undefined || accepts(edited), edit, commit };
}

interface Waiting {
  /** Not written yet. */
  text?: string;
  timer?: ReturnType<typeof setTimeout>;
  edits: number;
  /** The last write that was begun. */
  written: Promise<void>;
}
