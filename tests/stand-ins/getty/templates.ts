/* Metadata that comes as a CSV template through the bucket. */
import { parse } from 'csv-parse/sync';
import { json } from '../portal-replies';
import { objectOf } from './bucket';
import { contributionsOf, setField } from './contributions';
import { bodyOf, findBatch, type Routes, refuse, signedIn } from './session';
import type { Batch, GettyState, SubmissionType } from './state';

type Body = { csv_template: Record<string, string> };

const HEADERS: Record<SubmissionType, string> = {
  istock_creative_still: 'file name,created date,description,country,brief code,title,keywords',
  istock_editorial_still: 'file name,created date,description,country,title,personalities,keywords',
  istock_creative_illustration: 'file name,title,description,country,color,brief code,keywords',
  istock_creative_video:
    'file name,description,title,country,poster timecode,keywords,shot speed,date created',
};

/** A template with another header, or with a byte-order mark, names no file and so changes nothing. */
function importTemplate(state: GettyState, batch: Batch, text: string): void {
  if (!text.startsWith(`${HEADERS[batch.type]}\n`)) return;
  const rows: Record<string, string>[] = parse(text, { columns: true, skip_records_with_error: true });
  for (const contribution of contributionsOf(state, batch)) {
    const row = rows.find((one) => one['file name'] === contribution.name);
    if (!row || contribution.place !== 'pending') continue;
    const fields = {
      headline: row.title,
      caption: row.description,
      country_of_shoot: row.country,
      shot_speed: row['shot speed'],
      camera_shot_date: row['created date'],
      recorded_date: row['date created']?.replace(/^(\d\d)\/(\d\d)\/(\d{4})$/, '$3-$1-$2'),
    };
    for (const [field, value] of Object.entries(fields)) if (value) setField(contribution, field, value);
    if (row.keywords) contribution.keywords = row.keywords.split(',').map((term) => ({ term: term.trim() }));
  }
}

export const templateRoutes: Routes = {
  'POST /api/submission/v1/csv_templates': signedIn((visit, state) => {
    const { original_file_name: name, submission_batch_id } = bodyOf<Body>(visit).csv_template ?? {};
    const batch = findBatch(state, `${submission_batch_id}`);
    if (!batch || !name) return refuse('Invalid template');
    const id = state.nextId++;
    state.templates.push({ id, batchId: batch.id, name });
    return json({ id }, 201);
  }),
  'PUT /api/submission/v1/csv_templates/*': signedIn((visit, state) => {
    const { file_path: key, time_zone: zone = '' } = bodyOf<Body>(visit).csv_template ?? {};
    const template = state.templates.find(({ id }) => visit.path.endsWith(`/${id}`));
    const batch = findBatch(state, `${template?.batchId}`);
    if (!template || !batch) return refuse('No such template', 404);
    const bytes = objectOf(state, 'csv_templates', batch, key)?.bytes;
    if (!bytes) return refuse('file_path is not in the bucket');
    if (!/^[+-]\d\d:\d\d$/.test(zone)) return refuse('time_zone is invalid');
    template.appliedKey = key;
    if (!state.plays.ignoresCsv) importTemplate(state, batch, bytes.toString());
    return json({ id: template.id });
  }),
};
