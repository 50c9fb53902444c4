/* The people in the pictures, their releases, and what the routes under /api/model-releases answer of them. */

import { isBirthDate } from './release-date';

/** The gender of a model who typed one of their own; that stands in `genderOther`. */
export const GENDER_OTHERS = 'Others';

export const RELEASE_ORIGINS = ['generated', 'imported-standard', 'imported-enhanced'] as const;
export type ReleaseOrigin = (typeof RELEASE_ORIGINS)[number];

/** Of the decoded file: with its Base64 overhead it still fits into one request. */
const MAX_IMPORT_BYTES = 7 * 1024 * 1024;

/** Why a document of that size cannot be imported. */
export function importSizeError(bytes: number): string | undefined {
  if (bytes <= MAX_IMPORT_BYTES) return undefined;
  return `That file is ${megabytes(bytes)} and the limit is ${megabytes(MAX_IMPORT_BYTES)} — re-export it at a lower resolution`;
}

const megabytes = (bytes: number) => `${(bytes / 1024 / 1024).toFixed(1)} MB`;

/** What can be edited of a model. */
export interface ModelFields {
  fullLegalName: string;
  dateOfBirth: string;
  gender: string;
  genderOther: string;
  ethnicities: string[];
  address: string;
  town: string;
  stateProvince: string;
  country: string;
  zip: string;
  phone: string;
  email: string;
  /** The portrait's name in the model's folder; empty without one. */
  profileImage: string;
  /** SVG path data; empty while unsigned. */
  signaturePath: string;
  additionalDescriptiveText: string;
  guardianEnabled: boolean;
  guardianName: string;
  guardianRelationship: string;
}

export interface ReleaseModel extends ModelFields {
  id: number;
  folderName: string;
  /** UTC, "YYYY-MM-DD HH:MM:SS". */
  createdAt: string;
  updatedAt: string;
}

export type MissingField = 'full legal name' | 'date of birth' | '';

export interface ReleaseModelSummary
  extends Pick<ReleaseModel, 'id' | 'fullLegalName' | 'folderName' | 'profileImage'> {
  releaseCount: number;
  latestShootDate: string;
  missingField: MissingField;
  hasSignature: boolean;
}

/** One shoot of one model. */
export interface ModelRelease {
  id: number;
  modelId: number;
  purpose: string;
  shootDate: string;
  shootCountry: string;
  shootStateProvince: string;
  dateSigned: string;
  /** Never a path: the folder is the model's. */
  fileName: string;
  format: string;
  origin: ReleaseOrigin;
  /** Whether it is offered for a file. One that carries it already keeps sending it. */
  enabled: boolean;
  createdAt: string;
}

export type ListedRelease = ModelRelease & { missing: boolean };

/** GET models */
export interface ModelListAnswer {
  models: ReleaseModelSummary[];
  releasesRoot: string;
  releaseTotal: number;
}

/** GET models/:id */
export interface ModelDetailAnswer {
  model: ReleaseModel;
  releases: ListedRelease[];
  folder: string;
}

/** POST models, PUT models/:id, POST models/:id/photo */
export interface ModelAnswer {
  model: ReleaseModel;
}

/** PATCH releases/:id, and the import */
export interface ReleaseAnswer {
  release: ModelRelease;
}

/** POST models/:id/releases/import */
export interface ReleaseImportRequest {
  dataUri: string;
  purpose: string;
  shootDate: string;
  shootCountry?: string;
  dateSigned?: string;
  enhanced: boolean;
}

/** Whether a document carries Getty's enhanced terms. Nothing else decides it. */
export function isEnhanced(origin: ReleaseOrigin): boolean {
  return origin !== 'imported-standard';
}

/** What a new release cannot do without. A date of birth that is none would not tell whether the model is a child. */
export function findMissingField(fullLegalName: string, dateOfBirth: string): MissingField {
  if (fullLegalName.trim() === '') return 'full legal name';
  return isBirthDate(dateOfBirth) ? '' : 'date of birth';
}

export const EMPTY_MODEL: Readonly<ModelFields> = {
  fullLegalName: '',
  dateOfBirth: '',
  gender: '',
  genderOther: '',
  ethnicities: [],
  address: '',
  town: '',
  stateProvince: '',
  country: '',
  zip: '',
  phone: '',
  email: '',
  profileImage: '',
  signaturePath: '',
  additionalDescriptiveText: '',
  guardianEnabled: false,
  guardianName: '',
  guardianRelationship: '',
};
