import type { Translate } from '../../../lib/text/i18n';
import type { RunTone } from '../run-end';

/* What the summaries of the agencies have in common. */

const NAMES_SHOWN = 5;

/** The texts under one key of "operate". */
export function textsUnder(t: Translate, prefix: string): Translate {
  return (key, values) => t(`operate:${prefix}.${key}`, values);
}

export function toneOfOutcome(outcome = 'warning'): RunTone {
  if (outcome === 'ok') return 'success';
  return outcome === 'warning' ? 'warning' : 'error';
}

/** The first few names and the number of the others. `word` must know `andMore`. */
export function someNames(word: Translate, all: readonly string[]): string {
  const names = all.slice(0, NAMES_SHOWN).join(', ');
  return all.length > NAMES_SHOWN ? word('andMore', { names, more: all.length - NAMES_SHOWN }) : names;
}
