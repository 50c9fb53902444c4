/* The JSON routes that change a batch: entries of the upload API, metadata, releases, deletion. */
import { json } from '../portal-replies';
import { objectOf } from './bucket';
import { addContribution, deleteBatch, fieldsOf, findContribution, setField } from './contributions';
import { rowOf } from './reads';
import { BATCHES, bodyOf, ofBatch, type Routes, refuse } from './session';
import type { Keyword } from './state';

type Fields = Record<string, unknown>;

const BUCKET_LABEL = 'oregon';
const RELEASE_FORMS = {
  file_name: /\S/,
  mime_type: /^(application\/pdf|image\/(jpeg|png))$/,
  release_type: /^Model$/,
  model_date_of_birth: /^\d{4}-\d\d-\d\d$/,
};
const GENDERS: unknown[] = [undefined, 'Male', 'Female', 'Other - refer to release'];

const isKeywords = (list: unknown): list is Keyword[] =>
  Array.isArray(list) && list.every((keyword) => typeof keyword?.term === 'string');

const bulkUpdate = ofBatch((batch, visit, state) => {
  const body = bodyOf<{ submission_batch_id: string; action: string; contributions: Fields[] }>(visit);
  const { contributions: entries } = body;
  if (body.submission_batch_id !== `${batch.id}` || body.action !== 'bulk_update' || !Array.isArray(entries))
    return refuse('Not a bulk update of this batch');
  for (const { id, keywords = [] } of entries) {
    if (findContribution(state, batch, id)?.place !== 'pending') return refuse(`${id} cannot be changed`);
    if (!isKeywords(keywords)) return refuse('keywords must be a list of terms');
  }
  for (const entry of entries) {
    const contribution = findContribution(state, batch, entry.id);
    if (!contribution) continue;
    const isTaken = (field: string) =>
      field in entry && !state.plays.leavesBlank[contribution.name]?.includes(field);
    for (const field of fieldsOf(batch).filter(isTaken)) setField(contribution, field, entry[field]);
    if (isTaken('keywords')) contribution.keywords = entry.keywords as Keyword[];
  }
  return json({});
});

export const writeRoutes: Routes = {
  [`PUT ${BATCHES}/*/contributions/bulk_update`]: bulkUpdate,
  [`POST ${BATCHES}/*/contributions`]: ofBatch((batch, visit, state) => {
    const { file_name: name, upload_bucket: label } =
      bodyOf<{ contribution: Fields }>(visit).contribution ?? {};
    if (typeof name !== 'string' || !name || label !== BUCKET_LABEL) return refuse('Invalid contribution');
    return json(rowOf(addContribution(state, batch, name), batch), 201);
  }),
  [`PUT ${BATCHES}/*/contributions/*`]: ofBatch((batch, visit, state) => {
    const contribution = findContribution(state, batch, visit.path.split('/').at(-1));
    if (!contribution) return refuse('No such contribution', 404);
    const sent = bodyOf<{ contribution: Fields }>(visit).contribution ?? {};
    const due = {
      id: `${contribution.id}`,
      file_name: contribution.name,
      submission_batch_id: `${batch.id}`,
      upload_bucket: BUCKET_LABEL,
    };
    const wrong = Object.entries(due).find(([name, value]) => sent[name] !== value);
    if (wrong) return refuse(`${wrong[0]} is invalid`);
    const object = objectOf(state, 'assets', batch, sent.file_path);
    if (!object) return refuse('file_path is not in the bucket');
    contribution.file = { size: object.size, via: 'bucket' };
    return json(rowOf(contribution, batch));
  }),
  [`POST ${BATCHES}/*/releases`]: ofBatch((batch, visit, state) => {
    const fields = bodyOf<Fields>(visit);
    const wrong = Object.entries(RELEASE_FORMS).find(([name, form]) => !form.test(`${fields[name] ?? ''}`));
    if (wrong) return refuse(`${wrong[0]} is invalid`);
    if (fields.submission_batch_id !== `${batch.id}`) return refuse('submission_batch_id is invalid');
    if (typeof fields.enhanced !== 'boolean') return refuse('enhanced is invalid');
    if (!GENDERS.includes(fields.model_gender)) return refuse('model_gender is invalid');
    if (!objectOf(state, 'releases', batch, fields.file_path))
      return refuse('file_path is not in the bucket');
    const id = state.nextId++;
    state.releases.push({ id, batchId: batch.id, fields, contributionIds: [] });
    return json({ ...fields, id }, 201);
  }),
  [`POST ${BATCHES}/*/releases/*/associations`]: ofBatch((batch, visit, state) => {
    const { submission_batch_id, release_id, contribution_ids: ids } = bodyOf<Fields>(visit);
    const id = visit.path.split('/').at(-2);
    const release = state.releases.find((one) => `${one.id}` === id && one.batchId === batch.id);
    if (!release) return refuse('No such release', 404);
    if (submission_batch_id !== `${batch.id}` || release_id !== id || !Array.isArray(ids))
      return refuse('Invalid association');
    for (const contribution of ids.flatMap((one) => findContribution(state, batch, one) ?? []))
      if (!contribution.name.startsWith('norelease-')) release.contributionIds.push(contribution.id);
    return { status: 204 };
  }),
  [`GET ${BATCHES}/*/contribution_release_associations`]: ofBatch((batch, _, state) =>
    json(
      state.releases
        .filter(({ batchId }) => batchId === batch.id)
        .flatMap(({ id, contributionIds }) =>
          contributionIds.map((one) => ({ contribution_id: one, release_id: id })),
        ),
    ),
  ),
  [`DELETE ${BATCHES}/*`]: ofBatch((batch, _, state) => {
    deleteBatch(state, batch);
    return { status: 204 };
  }),
};
