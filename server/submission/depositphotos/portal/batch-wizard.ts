/* The single requests of Batch import, the website's wizard for a CSV. An account has one batch at a time. */
import { randomBytes } from 'node:crypto';
import { isRecord } from '../../../../common/json';
import { errorText } from '../../../lib/error-text';
import { log } from '../log';
import { DepositphotosReadError, expectJson, numberOf, type Portal, type PortalRequest } from './page-portal';
import { uploadFields } from './session-token';

/** In any other step the wizard is at work, and is left alone. */
export const STEP = { idle: 1, refused: 4, parsed: 5, applied: 7 } as const;

export interface WizardStep {
  step: number;
  valid: number;
  conflicted: number;
  invalid: number;
}

export function isParsed({ step }: WizardStep): boolean {
  return step === STEP.refused || step === STEP.parsed;
}

export async function readStep(portal: Portal): Promise<WizardStep> {
  const path = `/batch/step?uuid=${randomBytes(16).toString('hex')}`;
  const data = membersOf(expectJson(await portal({ method: 'GET', path })).data);
  const step = numberOf(data.step);
  if (!Number.isFinite(step)) throw new DepositphotosReadError('Batch import: no step in the answer');
  const count = (kind: string) => numberOf(membersOf(data.stepData)[kind]) || 0;
  return { step, valid: count('valid'), conflicted: count('conflicted'), invalid: count('invalid') };
}

export async function sendCsv(portal: Portal, token: string, filename: string, text: string): Promise<void> {
  await expectAccepted(portal, '/batch/format', {
    form: [
      ['format[delimiter]', ','],
      ['format[enclosure]', '"'],
      ['format[escape]', '"'],
    ],
  });
  // The website's own page sends the word "undefined".
  const file = { name: 'file', file: { text, type: 'text/csv', filename } };
  await expectAccepted(portal, '/batch/upload', {
    multipart: [...uploadFields(token, '', 'undefined'), file],
  });
}

export const startApply = (portal: Portal) => expectAccepted(portal, '/batch/apply');

export async function isApplyFinished(portal: Portal): Promise<boolean> {
  return (await expectAccepted(portal, '/batch/status/apply')).status === 'Finished';
}

/** Only for a batch that was applied. One that was only parsed is aborted. */
export const closeBatch = (portal: Portal) => expectAccepted(portal, '/batch/close');

/** Never fails: what it leaves behind, the next import clears. */
export async function abortQuietly(portal: Portal): Promise<void> {
  try {
    await expectAccepted(portal, '/batch/abort');
    log().info('Batch import cancelled — nothing applied');
  } catch (error) {
    log().warn(`Batch import: /batch/abort failed — ${errorText(error)}`);
  }
}

/** Gives the answer's `data`. A refusal comes with status 200. */
async function expectAccepted(
  portal: Portal,
  path: string,
  body?: Pick<PortalRequest, 'form' | 'multipart'>,
) {
  const { result, errors, data } = expectJson(await portal({ method: 'POST', path, ...body }));
  const reasons: unknown[] = Array.isArray(errors) ? errors : [];
  if (result !== false && reasons.length === 0) return membersOf(data);
  const texts = reasons.map((reason) => (typeof reason === 'string' ? reason : JSON.stringify(reason)));
  throw new DepositphotosReadError(`${path} refused: ${texts.join('; ').slice(0, 200) || 'result false'}`);
}

const membersOf = (value: unknown) => (isRecord(value) ? value : {});
