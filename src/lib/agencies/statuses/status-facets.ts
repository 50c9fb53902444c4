import { AGENCIES, TRACKED_AGENCIES, type TrackedAgency } from '../../../../common/agencies/agencies';
import { SUBMITTED_RANK } from '../../../../common/agencies/statuses';
import type { Translate } from '../../text/i18n';
import type { StatusFacetCode } from '../../view/grid-view-state';
import { agencyWord } from '../agency-names';
import { hasActiveSchedule, isNotSubmittedNorScheduled, isUnscheduledFor } from '../schedule-rules';
import { rankAt, type StatusFile, verdictAt } from './file-status';

/* What files can be filtered and counted by at each agency. A file may have several of these at once. */

type Test = (file: StatusFile, agency: TrackedAgency) => boolean;

interface FacetRules {
  /** Follows the agency's letter in the code. */
  ending: string;
  glyph: string;
  wordKey: string;
  matches: Test;
  /** Where its chip is offered for more files than it would show. */
  isOffered?: Test;
}

/** In the order of the chips. */
export const STATUS_FACETS = {
  none: {
    ending: 'N',
    glyph: '—',
    wordKey: 'none',
    matches: isNotSubmittedNorScheduled,
    isOffered: (file, agency) => rankAt(file, agency) === 0,
  },
  uploaded: {
    ending: 'U',
    glyph: '□',
    wordKey: 'uploaded',
    matches: (file, agency) => rankAt(file, agency) > 0 && rankAt(file, agency) < SUBMITTED_RANK,
  },
  unscheduled: {
    ending: '-UNSCHED',
    glyph: '◇',
    wordKey: 'notScheduled',
    matches: isUnscheduledFor,
    isOffered: (file, agency) => !hasActiveSchedule(file, agency),
  },
  scheduled: { ending: '-SCHED', glyph: '◆', wordKey: 'scheduled', matches: hasActiveSchedule },
  submitted: {
    ending: 'S',
    glyph: '●',
    wordKey: 'submitted',
    matches: (file, agency) => rankAt(file, agency) >= SUBMITTED_RANK && !verdictAt(file, agency),
  },
  approved: {
    ending: 'P',
    glyph: '●',
    wordKey: 'approved',
    matches: (file, agency) => verdictAt(file, agency) === 'approved',
  },
  rejected: {
    ending: 'R',
    glyph: '▲',
    wordKey: 'rejected',
    matches: (file, agency) => verdictAt(file, agency) === 'rejected',
  },
} satisfies Record<string, FacetRules>;

export type StatusFacet = keyof typeof STATUS_FACETS;
export const STATUS_FACET_NAMES = Object.keys(STATUS_FACETS) as StatusFacet[];

export function statusFacetCode(agency: TrackedAgency, facet: StatusFacet): StatusFacetCode {
  return (AGENCIES[agency].letter + STATUS_FACETS[facet].ending) as StatusFacetCode;
}

const CODES: readonly (FacetRules & { code: string; agency: TrackedAgency; facet: StatusFacet })[] =
  TRACKED_AGENCIES.flatMap((agency) =>
    STATUS_FACET_NAMES.map((facet) => ({
      ...STATUS_FACETS[facet],
      code: statusFacetCode(agency, facet),
      agency,
      facet,
    })),
  );

/** Any of the codes will do, also across agencies. */
export function statusTest(codes: ReadonlySet<string>): (file: StatusFile) => boolean {
  const chosen = CODES.filter(({ code }) => codes.has(code));
  return (file) => chosen.some(({ matches, agency }) => matches(file, agency));
}

/** One file for each state at the agency, and how many are like it. The rules then look at a handful, not at all. */
function tally(files: readonly StatusFile[], agency: TrackedAgency): { file: StatusFile; count: number }[] {
  const alike = new Map<number, { file: StatusFile; count: number }>();
  for (const file of files) {
    const verdict = VERDICTS.indexOf(verdictAt(file, agency));
    const isPlanned = file.scheduled !== undefined && hasActiveSchedule(file, agency);
    const state = (rankAt(file, agency) * VERDICTS.length + verdict) * 2 + Number(isPlanned);
    const known = alike.get(state);
    if (known) known.count += 1;
    else alike.set(state, { file, count: 1 });
  }
  return [...alike.values()];
}

const VERDICTS = [undefined, 'approved', 'rejected'];

export function offeredStatusCodes(files: readonly StatusFile[]): Set<string> {
  const offered = TRACKED_AGENCIES.flatMap((agency) => {
    const states = tally(files, agency);
    return STATUS_FACET_NAMES.filter((facet) => {
      const { matches, isOffered = matches }: FacetRules = STATUS_FACETS[facet];
      return states.some(({ file }) => isOffered(file, agency));
    }).map((facet) => statusFacetCode(agency, facet));
  });
  return new Set(offered);
}

export const statusFacetWord = (facet: StatusFacet, t: Translate): string =>
  t(`workspace:grid.filter.${STATUS_FACETS[facet].wordKey}`);

/** "Shutter Approved" */
export function statusFacetLabel(code: string, t: Translate): string {
  const known = CODES.find((entry) => entry.code === code);
  return known ? `${agencyWord(known.agency, t)} ${statusFacetWord(known.facet, t)}` : code;
}

/** Each count is the number of files that its code alone would show. */
export type AgencyStatusCounts = Record<TrackedAgency, Record<StatusFacet, number>>;

export function countAgencyStatuses(files: readonly StatusFile[]): AgencyStatusCounts {
  const counts = { adobe: {}, shutterstock: {}, getty: {} } as AgencyStatusCounts;
  for (const agency of TRACKED_AGENCIES) {
    const states = tally(files, agency);
    for (const facet of STATUS_FACET_NAMES) {
      const matching = states.filter(({ file }) => STATUS_FACETS[facet].matches(file, agency));
      counts[agency][facet] = matching.reduce((sum, { count }) => sum + count, 0);
    }
  }
  return counts;
}
