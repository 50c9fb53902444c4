/* Getty takes a release only as one file that names a known person, and has its own words for that person. */
import type {
  GettyReleaseEntry,
  ReleaseDocument,
  UnresolvedReason,
} from '../../../common/releases/documents';

export const UNRESOLVED_REASONS: Record<UnresolvedReason, string> = {
  'no-model-record':
    "This folder has no model record — the model was deleted. Re-create them in Model releases, or move the document into the right model's folder.",
  'stray-file':
    "This file sits outside any model's folder. Move it into the folder of the model it covers, or add the model in Model releases.",
};
export const MULTI_PAGE_REASON =
  'Getty takes one file per release, and this JPG runs to several pages. Supply this release as a single-file PDF instead.';
export const UNRECORDED_REASON =
  "Model releases has no record of this document, so nothing is known about it — including whether the person who signed it agreed to Getty's enhanced terms. Import it in Model releases to record that.";

const ETHNICITY_VALUES = new Map([
  ['Asian', 'Asian, Other'],
  ['Chinese', 'Asian, Chinese'],
  ['Indian', 'Asian, Indian'],
  ['Japanese', 'Asian, Japanese'],
  ['Korean', 'Asian, Korean'],
]);

export function toGettyEntries(documents: readonly ReleaseDocument[]): GettyReleaseEntry[] {
  return documents.map((document) => {
    const reason = reasonAgainst(document);
    return { ...document, selectable: reason === '', reason };
  });
}

export function toGettyGender(gender: string): string {
  return gender === 'Male' || gender === 'Female' ? gender : 'Other - refer to release';
}

function toGettyEthnicity(label: string): string {
  return ETHNICITY_VALUES.get(label) ?? label;
}

export function toGettyEthnicities(labels: readonly string[]): string[] {
  return labels.filter((label) => label.trim() !== '').map(toGettyEthnicity);
}

function reasonAgainst({ unresolvedReason, pageSiblings, origin }: ReleaseDocument): string {
  if (unresolvedReason) return UNRESOLVED_REASONS[unresolvedReason];
  if (pageSiblings.length > 0) return MULTI_PAGE_REASON;
  return origin === null ? UNRECORDED_REASON : '';
}
