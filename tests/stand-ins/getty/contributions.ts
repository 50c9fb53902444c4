/* What becomes of a file in a batch, and when it may be submitted. */
import {
  type Batch,
  type Contribution,
  type GettyState,
  SUBMISSION_TYPES,
  type SubmissionType,
} from './state';

type Mark = 'ghost' | 'invalid' | 'ready' | 'review' | 'incomplete';

const MAX_KEYWORDS = 60;
const FILE_ID_OFFSET = 2_100_000_000;
const VIDEO = /\.(mp4|mov|avi|mkv)$/i;
const SHOT_SPEEDS = ['Real Time', 'Slow Motion', 'Time Lapse'];
const FORMS: Record<string, RegExp> = {
  camera_shot_date: /^\d\d\/\d\d\/\d{4}$/,
  created_date: /^\d{4}-\d\d-\d\d$/,
  recorded_date: /^\d{4}-\d\d-\d\d$/,
  shot_speed: new RegExp(`^(${SHOT_SPEEDS.join('|')})$`),
};

export function addBatch(state: GettyState, name: string, type: SubmissionType): Batch {
  const batch = { id: state.nextId++, name, type, createdAt: Date.now() };
  state.batches.push(batch);
  return batch;
}

export function addContribution(
  state: GettyState,
  batch: Batch,
  name: string,
  given: Partial<Contribution> = {},
): Contribution {
  const id = state.nextId++;
  const contribution: Contribution = {
    id,
    masterId: FILE_ID_OFFSET + id,
    batchId: batch.id,
    name,
    place: 'pending',
    fields: {},
    keywords: [],
    loadsInFlight: name.startsWith('slow-') ? state.delays.slowLoads : 0,
    namelessReads: name.startsWith('noname-') ? state.delays.namelessReads : 0,
    ...given,
  };
  state.contributions.push(contribution);
  return contribution;
}

export function contributionsOf(state: GettyState, batch: Batch): Contribution[] {
  return state.contributions.filter(({ batchId, place }) => batchId === batch.id && place !== 'deleted');
}

export function findContribution(state: GettyState, batch: Batch, id: unknown): Contribution | undefined {
  return contributionsOf(state, batch).find((contribution) => `${contribution.id}` === `${id}`);
}

export function deleteBatch(state: GettyState, batch: Batch): void {
  for (const contribution of contributionsOf(state, batch)) contribution.place = 'deleted';
  batch.isDeleted = true;
}

/** All of them are required. */
export function fieldsOf({ type }: Batch): string[] {
  const ofVideo = type === 'istock_creative_video' ? ['shot_speed'] : [];
  return ['headline', 'caption', 'country_of_shoot', SUBMISSION_TYPES[type].dateField, ...ofVideo];
}

/** A value in the wrong form is kept as blank, without a word. */
export function setField({ fields }: Contribution, field: string, value: unknown): void {
  fields[field] = typeof value === 'string' && (FORMS[field]?.test(value) ?? true) ? value.trim() : '';
}

function isRefused({ name, file }: Contribution, { type }: Batch): boolean {
  if (!file) return false;
  return name.startsWith('refuse-') || !file.size || VIDEO.test(name) !== (type === 'istock_creative_video');
}

export function errorsOf(contribution: Contribution, batch: Batch): Record<string, string[]> {
  const { fields, keywords, file } = contribution;
  const blank = fieldsOf(batch).filter((field) => !fields[field]);
  if (!keywords.length) blank.push('keywords');
  if (!file) blank.push('file_path');
  const errors = Object.fromEntries(blank.map((field) => [field, ["can't be blank"]]));
  if (keywords.length > MAX_KEYWORDS) errors.keywords = [`are too many (maximum is ${MAX_KEYWORDS})`];
  if (isRefused(contribution, batch)) errors.file = ['failed the validation'];
  return errors;
}

/** Releases play no part in it. */
export function isSubmittable(contribution: Contribution, batch: Batch): boolean {
  return contribution.place === 'pending' && !Object.keys(errorsOf(contribution, batch)).length;
}

export function markOf(contribution: Contribution, batch: Batch): Mark {
  if (contribution.place !== 'pending') return contribution.isUnmarked ? 'ready' : 'review';
  if (contribution.loadsInFlight > 0) return 'ghost';
  if (isRefused(contribution, batch)) return 'invalid';
  return isSubmittable(contribution, batch) ? 'ready' : 'incomplete';
}
