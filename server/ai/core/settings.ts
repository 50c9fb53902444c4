import { AI_DEFAULTS } from '../../../common/ai/defaults';
import { getSetting } from '../../services/storage/settings';

const DEFAULTS: Readonly<Record<string, string | undefined>> = AI_DEFAULTS;

/** A stored empty text is a value like any other. Read anew each time, so that a change holds at once. */
export function setting(key: string): string {
  return getSetting(key) ?? DEFAULTS[key] ?? '';
}

/** For a size or a count, of which zero makes no sense. */
export function numberSetting(key: string, fallback: number): number {
  return Number(setting(key)) || fallback;
}
