import type { TrackedAgency } from '../agencies/agencies';
import type { ContentTypeGroup, EnrichedFile, ImageStatus, MediaType, VideoFacts } from './records';

/* What the search box and the search tab ask the server, and what it answers. */

export const SEARCH_FIELDS = ['filename', 'keywords', 'title', 'description'] as const;
export const SUBMISSION_FILTERS = ['none', 'submittedNoId', 'submitted', 'approved', 'rejected'] as const;

/** One letter of the Latin alphabet finds nearly everything; one Chinese character is a word. */
export const isTooShort = (query: string): boolean => query.length < 2 && query <= '\x7f';

/** A keyboard has the first of each, language models and word processors write the others. */
export const SAME_SIGNS = ["'‘’", '-\u2010\u2011'];

/** As long as the text itself. */
export function withPlainSigns(text: string): string {
  return text.replace(/[‘’]/g, "'").replace(/[\u2010\u2011]/g, '-');
}

/** "İ" becomes a plain "i". By itself it would be one with another dot, which nobody types. */
export function smallLetters(text: string): string {
  return text.toLowerCase().replaceAll('i\u0307', 'i');
}

/** The same for all ways to write a text, in whatever case. */
export function comparable(text: string): string {
  return smallLetters(withPlainSigns(text).normalize());
}

/** Macs write an accent as a character of its own, other systems and keyboards write it with its letter as one. */
export function spellingsOf(text: string): string[] {
  return [...new Set([text, text.normalize('NFC'), text.normalize('NFD')])];
}

export type SearchField = (typeof SEARCH_FIELDS)[number];
export type SubmissionFilter = (typeof SUBMISSION_FILTERS)[number];

export interface AdvancedSearchListRequest {
  query: string;
  folder?: string;
  /** Takes the place of `folder`; an empty list holds nothing. */
  folderPaths?: string[];
  /** Counts for `folder` only. */
  includeSubfolders: boolean;
  agency: TrackedAgency | null;
  status: SubmissionFilter | null;
  scheduled: 'scheduled' | 'unscheduled' | null;
  metaStatus: 'ready' | 'incomplete' | null;
  /** Everything that is no video counts as a photo. */
  mediaType: 'photo' | 'video' | null;
  /** An empty list means all of them. */
  searchIn: SearchField[];
  caseSensitive: boolean;
  regex: boolean;
  exactMatch: boolean;
  wholeWord: boolean;
  includeSortKeys: boolean;
  includeMetadataStatus: boolean;
  includeSubmitEligibility: boolean;
}

/** The lists beside `paths` have one entry a path, in the same order. */
export interface AdvancedSearchListResponse {
  paths: string[];
  folderGroups: FolderGroup[];
  total: number;
  /** Times of the last change, in epoch milliseconds. */
  sortKeys?: number[];
  /** Null when the index does not know the file. */
  metadataComplete?: (boolean | null)[];
  submitEligibility?: SubmitEligibility;
  /** The files' numbers, which come with `submitEligibility`. */
  numbers?: number[];
}

/** A folder that directly holds some of the files found. */
export interface FolderGroup {
  folder: string;
  count: number;
  contentType: ContentTypeGroup;
}

/** What decides where a file may be sent, in lists of one entry a path. */
export interface SubmitEligibility {
  adobeStatus: number[];
  shutterstockStatus: number[];
  gettyStatus: number[];
  adobeApproval: (string | null)[];
  shutterstockApproval: (string | null)[];
  gettyApproval: (string | null)[];
  ssDataCatalogMediaType: (string | null)[];
  editorial: boolean[];
  aiGenerated: boolean[];
  illustration: boolean[];
  mediaType: MediaType[];
  scheduled: (NonNullable<ImageStatus['scheduled']> | null)[];
  untrackedUploads: (NonNullable<ImageStatus['untrackedUploads']> | null)[];
  ftpUploads: (string[] | null)[];
  agencyDates: (Record<string, number> | null)[];
}

/** The record of the grid, as far as the database knows it: `size` is always 0. */
export interface SearchedFile extends Omit<EnrichedFile, 'createdTime' | keyof VideoFacts> {
  filePath: string;
  filename: string;
  folderPath: string;
  adobeId: string | null;
  shutterstockId: string | null;
  gettyId: string | null;
}

export interface SearchEnrichResponse {
  /** One record a requested path, in the same order. */
  enriched: SearchedFile[];
  /** Paths that the index does not know. */
  errors?: { path: string; code: 'missing' }[];
}

export interface QuickSearchResult {
  filename: string;
  folderPath: string;
  filePath: string;
  adobeId: string | null;
  shutterstockId: string | null;
  matchType: 'adobe_id' | 'shutterstock_id' | 'filename';
}
