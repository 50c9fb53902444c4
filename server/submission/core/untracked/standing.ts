/*
 * May this file be sent? An agency that tells nothing back lists a file only minutes after it came, and no more once it
 * was submitted. So the notes of what has left and the upload records answer too.
 */
import { resolve } from 'node:path';
import type { UntrackedAgency } from '../../../../common/agencies/agencies';
import { namesAt } from '../../../services/status-controller/upload-records';
import { placeNow } from '../../../services/storage/moved-files';
import { hasLeftWhole, isOverdue, type Transit, transitFinder, transitsTo } from '../same-name/in-transit';

/** Only what is new is sent. */
export type Standing =
  /** Its clip or item, or that of another file of its name. */
  | 'listed'
  /** The agency has it, or will have it, under the name that it had then. */
  | 'renamed'
  | 'on its way'
  /** Its transfer broke off, perhaps after its last byte. */
  | 'doubtful'
  /** It has an upload record. */
  | 'marked'
  /** It left whole, and was never seen there. */
  | 'left'
  /** Another file is on its way under its name. */
  | 'name taken'
  | 'new';

interface Traces {
  /** The note of the file itself, under whichever name it left. */
  own?: Transit;
  /** The note of what left last under its present name: the file itself, or another one. */
  last?: Transit;
  /** The name in its upload record. */
  recordedAs?: string;
}

export interface Found extends Traces {
  standing: Standing;
  /** The former name under which the agency has it, or will have it. */
  sentAs: string;
}

/** By the names under which a run knows the folder's files. `keyOf` gives what the agency tells names apart by. */
export function standingsIn(
  agency: UntrackedAgency,
  folder: string,
  isListed: (name: string) => boolean,
  keyOf = (name: string) => name,
): (name: string) => Found {
  const transits = transitsTo(agency);
  const transitOf = transitFinder(transits);
  const recordOf = namesAt(agency, folder);
  return (name) => {
    const own = transitOf(placeNow(agency, resolve(folder, name)));
    const traces = { own, last: transits.get(keyOf(name)), recordedAs: recordOf(name) };
    const sentAs = formerNames(traces).find(isListed) ?? own?.name ?? name;
    return { ...traces, standing: standingOf(name, traces, isListed), sentAs };
  };
}

function standingOf(name: string, traces: Traces, isListed: (name: string) => boolean): Standing {
  const { own, last, recordedAs } = traces;
  if (isListed(name)) return 'listed';
  if (formerNames(traces).some(isListed)) return 'renamed';
  if (own && !isOverdue(own)) {
    if (own !== last) return 'renamed';
    return own.isDoubtful ? 'doubtful' : 'on its way';
  }
  if (recordedAs) return 'marked';
  if (own && hasLeftWhole(own)) return 'left';
  if (own?.isDoubtful && !own.isTold) return 'doubtful';
  return last && !isOverdue(last) ? 'name taken' : 'new';
}

function formerNames({ own, recordedAs }: Traces): string[] {
  return [own?.name, recordedAs].filter((name) => name !== undefined);
}
