/* A save replaces the portal's record, so whatever is not ours to set is sent back as the list holds it. */
import { capAdobeTitle, MAX_KEYWORDS } from '../../../csv/csv-generator';
import type { AdobeApiFile } from '../batch-info';
import {
  ADOBE_FILE_TYPE_ILLUSTRATIONS,
  type AdobeContentType,
  resolveAdobeContentTypeFlags,
} from '../content-flags';
import { type AdobeContentRelease, isOfferable, mapContentReleases } from '../content-releases';
import { listedUnder, tellCopies } from '../names';
import {
  type AdobeIdentity,
  type AdobeListEntry,
  readAdobeListEntries,
  resolveCategoryTreeId,
} from './list-entries';

export interface IdentifiedFile extends AdobeIdentity {
  deliveredName: string;
}

export interface SurplusCopy extends AdobeIdentity {
  originalName: string;
}

interface SaveInput {
  listResponse: Record<string, unknown>;
  files: readonly AdobeApiFile[];
  contentType: AdobeContentType;
  hasVideo: boolean;
  batchIllustration: boolean;
  /** The list goes on showing these for a while. They may be namesakes from another folder. */
  acceptedIds?: ReadonlySet<string>;
  sentAgain?: ReadonlySet<string>;
}

export type AdobeSaveEntry = ReturnType<typeof saveEntryOf>;

export interface AdobeSavePayloadResult {
  payload: AdobeSaveEntry[];
  matched: IdentifiedFile[];
  unmatched: string[];
  /** Further entries under one of our names. */
  surplus: SurplusCopy[];
  /** The names that a file of the user's bears as well. They stand in no other list. */
  shared: string[];
  missingReleases: { deliveredName: string; titles: string[] }[];
}

export function buildAdobeSavePayload(input: SaveInput): AdobeSavePayloadResult {
  const { listResponse, files, acceptedIds, sentAgain } = input;
  const names = files.map(({ deliveredName }) => deliveredName);
  const open = readAdobeListEntries(listResponse).filter(({ id }) => !acceptedIds?.has(String(id)));
  const { own, surplus, shared } = tellCopies(listedUnder(names, open), sentAgain);
  const entries = new Map(own.map((entry) => [entry.originalName, entry]));
  const releases = mapListContentReleases(listResponse);
  const result: AdobeSavePayloadResult = {
    payload: [],
    matched: [],
    unmatched: [],
    surplus: surplus.map(({ originalName, id, uuid }) => ({ originalName, id, uuid })),
    shared,
    missingReleases: [],
  };
  for (const file of files) {
    const { deliveredName } = file;
    if (shared.includes(deliveredName)) continue;
    const entry = entries.get(deliveredName);
    if (!entry) {
      result.unmatched.push(deliveredName);
      continue;
    }
    const titles = findMissingReleases(file, releases);
    if (titles.length > 0) result.missingReleases.push({ deliveredName, titles });
    result.payload.push(saveEntryOf(file, entry, resolveReleaseIds(file, releases), input));
    result.matched.push({ deliveredName, id: entry.id, uuid: entry.uuid });
  }
  return result;
}

export function buildAdobeSubmitBody(files: readonly AdobeIdentity[]) {
  return { contentIdentifiers: files.map(({ id, uuid }) => ({ id, uuid })), isResubmitting: false };
}

function saveEntryOf(file: AdobeApiFile, entry: AdobeListEntry, releases: number[], input: SaveInput) {
  const flags = resolveAdobeContentTypeFlags(input.contentType, input.hasVideo);
  const categoryName = file.category.trim();
  // The default category never replaces one that the portal has chosen.
  const portalsChoice = categoryName ? null : entry.category;
  const isIllustrated = input.batchIllustration && !input.hasVideo;
  return {
    category: portalsChoice ?? resolveCategoryTreeId(categoryName, input.listResponse.contentCategories),
    contentType: flags.contentType ?? (isIllustrated ? ADOBE_FILE_TYPE_ILLUSTRATIONS : entry.contentType),
    contentUuid: entry.uuid,
    id: entry.id,
    isIllustrative: flags.isIllustrative,
    isGenTech: flags.isGenTech,
    isGenTechPropertyRelease: flags.isGenTechPropertyRelease,
    isIcon: entry.isIcon,
    iconType: entry.iconType,
    premiumLevelId: entry.premiumLevelId,
    keywords: file.keywords.slice(0, MAX_KEYWORDS),
    language: entry.language,
    releases,
    hasReleases: releases.length > 0,
    status: entry.status,
    title: capAdobeTitle(file.title),
    isIncludedInSubmission: entry.isIncludedInSubmission,
    customMetadataFields: [],
    ...(entry.countryId !== null && { countryId: entry.countryId }),
  };
}

/** One that was refused or hidden gives way to the one that replaces it under the same title. */
export function mapListContentReleases({ contentReleases }: Record<string, unknown>): ListedRelease[] {
  const releases = mapContentReleases({ reduxState: { contentReleases } });
  return [...releases.filter(isOfferable), ...releases.filter((release) => !isOfferable(release))];
}

export type ListedRelease = Pick<AdobeContentRelease, 'id' | 'title'>;
type Wish = Pick<AdobeApiFile, 'modelRelease' | 'adobeReleaseTitles'>;

/** The titles that a file asks for and no release bears. */
export function findMissingReleases(file: Wish, releases: readonly ListedRelease[]): string[] {
  return titlesOf(file).filter((title) => !releaseTitled(title, releases));
}

function resolveReleaseIds(file: Wish, releases: readonly ListedRelease[]): number[] {
  return titlesOf(file).flatMap((title) => releaseTitled(title, releases)?.id ?? []);
}

function titlesOf({ modelRelease, adobeReleaseTitles }: Wish): string[] {
  return modelRelease ? adobeReleaseTitles.map(exactTitle).filter(Boolean) : [];
}

const releaseTitled = (title: string, releases: readonly ListedRelease[]) =>
  releases.find((release) => exactTitle(release.title) === title);

/** A Mac spells accents differently, and blanks at the ends are seen nowhere. */
const exactTitle = (title: string) => title.normalize('NFC').trim();
