/* The writes that name files by id: save, submit and delete. */
import { buildAdobeDeleteFilters, buildContentDeleteUrl } from './addresses';
import {
  classifyAdobeDeleteResponse,
  classifyAdobeWriteResponse,
  type Deleted,
  type Denied,
  type WriteStation,
} from './answers';
import type { AdobeBatchExecutor } from './executor';
import type { AdobeIdentity } from './list-entries';
import { logApi } from './log';
import type { Aborted } from './request';

type AdobeWriteOutcome =
  | { kind: 'done'; successIds: number[]; failedIds: number[] }
  /** `successIds` are those that a first pass got through before the second was refused. */
  | { kind: 'limit' | 'payment'; code: number; message: string; successIds: number[] }
  | { kind: 'session-lost' }
  | { kind: 'unknown'; message: string }
  | Aborted
  | Denied;

interface Write<Entry> {
  exec: AdobeBatchExecutor;
  url: string;
  station: WriteStation;
  entries: readonly Entry[];
  /** The entries themselves unless given. */
  bodyOf?(entries: readonly Entry[]): unknown;
}

/** What the portal names as failed is sent once more, and no oftener: no answer tells whether a failure will pass. */
export async function runAdobeWriteStation<Entry extends { id: number }>(
  write: Write<Entry>,
): Promise<AdobeWriteOutcome> {
  if (write.entries.length === 0) return { kind: 'done', successIds: [], failedIds: [] };
  const first = await sendPass(write);
  if (first.kind !== 'done' || first.failedIds.length === 0) return first;
  const entries = write.entries.filter(({ id }) => first.failedIds.includes(id));
  logApi(
    `${write.station}: ${first.failedIds.length} id(s) reported failed — one further pass over ${entries.length} of them`,
  );
  if (entries.length === 0) return first;
  const second = await sendPass({ ...write, entries });
  return 'successIds' in second
    ? { ...second, successIds: [...first.successIds, ...second.successIds] }
    : second;
}

export function describeAdobeWriteFailure(outcome: AdobeWriteOutcome): string {
  if (outcome.kind === 'unknown') return outcome.message;
  if (outcome.kind === 'denied') return outcome.reason;
  return 'code' in outcome ? `${outcome.message} (code ${outcome.code})` : outcome.kind;
}

/** The keywords may name a client, or the street where a photo was taken. */
const hideTexts = (_: string, value: unknown) => (typeof value === 'string' ? `${value.length}ch` : value);

async function sendPass<Entry extends { id: number }>(write: Write<Entry>): Promise<AdobeWriteOutcome> {
  const { exec, url, station, entries, bodyOf } = write;
  logApi(`${station}: sending ${entries.length} id(s): ${idsOf(entries)}`);
  logApi(`${station}: first entry = ${JSON.stringify(entries[0], hideTexts).slice(0, 500)}`);
  const outcome = await exec.post(url, bodyOf ? bodyOf(entries) : entries);
  if (outcome.kind === 'failed')
    return { kind: 'unknown', message: `Adobe ${station} request did not complete: ${outcome.message}` };
  if (outcome.kind !== 'ok') return outcome;

  const verdict = classifyAdobeWriteResponse(outcome.response, station);
  const successes = 'successIds' in verdict ? ` success=${verdict.successIds.length}` : '';
  const errors = 'errorIds' in verdict ? ` error=${verdict.errorIds.length}` : '';
  logApi(`${station}: Adobe answered ${verdict.kind}${successes}${errors}`);
  switch (verdict.kind) {
    case 'ok':
      return { kind: 'done', successIds: verdict.successIds, failedIds: [] };
    case 'partial':
      return { kind: 'done', successIds: verdict.successIds, failedIds: verdict.errorIds };
    case 'limit':
    case 'payment':
      return { ...verdict, successIds: [] };
    default:
      return verdict;
  }
}

type AdobeDeleteOutcome =
  Deleted | Aborted | { kind: 'session-lost' } | { kind: 'unavailable'; reason: string };

/** Never repeated. */
export async function deleteAdobeContent(
  exec: AdobeBatchExecutor,
  files: readonly AdobeIdentity[],
): Promise<AdobeDeleteOutcome> {
  if (files.length === 0) return { kind: 'done', deletedIds: [], failedIds: [] };
  logApi(`delete: asking Adobe to remove ${files.length} file(s): ${idsOf(files)}`);
  const outcome = await exec.del(buildContentDeleteUrl(), buildAdobeDeleteBody(files));
  if (outcome.kind === 'denied') return { kind: 'unavailable', reason: outcome.reason };
  if (outcome.kind === 'failed')
    return { kind: 'unavailable', reason: `Adobe delete request did not complete: ${outcome.message}` };
  if (outcome.kind !== 'ok') return outcome;

  const verdict = classifyAdobeDeleteResponse(outcome.response);
  if (verdict.kind === 'unknown') return { kind: 'unavailable', reason: verdict.message };
  if (verdict.kind === 'done') {
    const refused = verdict.failedIds.length > 0 ? `, refused ${verdict.failedIds.length}` : '';
    logApi(`delete: Adobe removed ${verdict.deletedIds.length} of ${files.length}${refused}`);
  }
  return verdict;
}

function buildAdobeDeleteBody(files: readonly AdobeIdentity[]) {
  return { contentIds: files.map(({ id, uuid }) => ({ id, uuid })), filters: buildAdobeDeleteFilters() };
}

function idsOf(entries: readonly { id: number }[]): string {
  return entries.map(({ id }) => id).join(',');
}
