/* The folders that submit by themselves. The page sets the marks and runs their timers. */
import { parseRecord } from '../../../../common/json';
import { getSetting, setSetting } from '../../storage/settings';
import type { Rebase } from './rebase';

const SETTING = 'autoSubmitConfig';

/** A mark that stayed behind would submit whatever folder gets the old name next. */
export function repointAutoSubmitMarks(rebase: Rebase): void {
  const marks = Object.entries(readMarks());
  const staying = marks.filter(([folder]) => rebase(folder) === undefined);
  if (staying.length === marks.length) return;
  const moved = marks.flatMap(([folder, entries]) => {
    const followed = rebase(folder);
    return followed === undefined ? [] : [[followed, entries]];
  });
  // The moved ones last, so that a leftover at the destination gives way.
  setSetting(SETTING, JSON.stringify(Object.fromEntries([...staying, ...moved])));
}

function readMarks(): Record<string, unknown> {
  return parseRecord(getSetting(SETTING)) ?? {};
}
