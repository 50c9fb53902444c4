import type { ReactElement } from 'react';
import { AGENCIES, byTrackedAgency, type TrackedAgency } from '../../../common/agencies/agencies';
import type { EnrichedFile } from '../../../common/library/records';
import { agencyWord } from '../../lib/agencies/agency-names';
import {
  agencyStatusEntries,
  type GlyphStatus,
  isAgencyIdMissing,
} from '../../lib/agencies/statuses/file-status';
import { statusFacetWord } from '../../lib/agencies/statuses/status-facets';
import { untrackedUploadsOf, untrackedUploadTooltip } from '../../lib/agencies/upload-targets';
import type { Translate } from '../../lib/text/i18n';
import './statuses.css';

const AGENCY_ID_LABELS = byTrackedAgency(({ shortName }) => `${shortName} ID`);

interface AgencyStatusBadgesProps {
  file: EnrichedFile;
  size?: 'sm' | 'md';
  /** Handed in: a subscription to the language for each tile would slow scrolling down. */
  t: Translate;
}

/** A letter for each tracked agency that has the file, and one for all the others. Screen readers say its tooltip. */
export function AgencyStatusBadges({ file, size = 'md', t }: AgencyStatusBadgesProps): ReactElement | null {
  const entries = agencyStatusEntries(file);
  const uploads = untrackedUploadsOf(file);
  if (entries.length === 0 && uploads.length === 0) return null;

  const glyph = (agency: TrackedAgency, status: GlyphStatus) => {
    const lacksId = status === 'submitted' && isAgencyIdMissing(file, agency);
    return (
      <span
        key={agency}
        role="img"
        className={`agency-mark mark-${agency} mark-${lacksId ? 'no-id' : status}`}
        title={markTitle(agency, status, lacksId, t)}
      >
        {AGENCIES[agency].letter}
      </span>
    );
  };
  return (
    <span className={size === 'sm' ? 'agency-marks agency-marks-sm' : 'agency-marks'}>
      {entries.map(({ agency, status }) => glyph(agency, status))}
      {uploads.length > 0 && (
        <span
          role="img"
          className="agency-mark mark-untracked"
          data-count={uploads.length}
          title={untrackedUploadTooltip(uploads)}
        >
          U
        </span>
      )}
    </span>
  );
}

/** A language has its own `t`. Translating the same few titles for each new tile would slow scrolling down. */
const titles = new WeakMap<Translate, Record<string, string>>();

function markTitle(agency: TrackedAgency, status: GlyphStatus, lacksId: boolean, t: Translate): string {
  const known = titles.get(t) ?? {};
  titles.set(t, known);
  const key = `${agency} ${status} ${lacksId}`;
  if (known[key] === undefined) {
    const label = `${agencyWord(agency, t)} ${statusFacetWord(status, t)}`;
    known[key] = lacksId ? t('workspace:grid.markWithoutId', { label, id: AGENCY_ID_LABELS[agency] }) : label;
  }
  return known[key];
}
