/* What the program last told the photographer about each file that it did not send. */
import { basename } from 'node:path';
import { TRACKED_AGENCIES, type TrackedAgency, type UntrackedAgency } from '../../common/agencies/agencies';
import type { FailureReason } from '../../common/jobs/failure-reasons';
import type { SubmissionHistoryRecord } from '../../common/jobs/history';
import type { PipelineEvent } from '../../common/jobs/pipeline';
import { followEvents } from '../event-frames';
import { idOf } from './library';
import type { Program } from './program';
import type { World } from './world';

export function createReasons(world: World, { ask }: Program) {
  /** By receiver for the end of its last run, and by receiver and file. */
  const told = new Map<string, string>();
  const rowsRead = new Set<number>();
  const namesakes = new Set<string>();
  const keyOf = (to: string, name: string) => `${to} ${idOf(basename(name))}`;

  async function listen(agency: UntrackedAgency): Promise<void> {
    const stream = await fetch(`${world.address}/api/${agency}/events`);
    for await (const event of followEvents<PipelineEvent>(stream)) {
      if (event.type === 'pipeline:error') told.set(agency, event.error);
      if (event.type === 'pipeline:stage-changed') told.set(agency, event.message);
      if (event.type !== 'pipeline:file-progress') continue;
      told.set(keyOf(agency, event.fileName), event.error ?? event.status);
    }
  }

  function take(
    agency: TrackedAgency,
    { id, error, failed_files, failure_reasons }: SubmissionHistoryRecord,
  ) {
    rowsRead.add(id);
    told.set(agency, error ?? 'no error');
    const failed: string[] = JSON.parse(failed_files ?? '[]');
    for (const path of failed) told.set(keyOf(agency, path), error ?? 'failed, without a reason');
    for (const [path, { kind }] of Object.entries<FailureReason>(JSON.parse(failure_reasons ?? '{}'))) {
      told.set(keyOf(agency, path), kind);
      if (kind === 'same-name-on-portal') namesakes.add(keyOf(agency, path));
    }
  }

  return {
    of: (to: string, name: string): string =>
      told.get(keyOf(to, name)) ??
      `nothing was said of it since it was last sent; of the last run: ${told.get(to) ?? 'nothing'}`,

    /** The run that has just begun, until it or the program ends. */
    follow: (agency: UntrackedAgency) => void listen(agency).catch(() => {}),

    /** What was said of them before no longer explains anything. */
    sendAnew(agency: TrackedAgency, files: readonly { name: string }[]): void {
      for (const { name } of files) told.delete(keyOf(agency, name));
    },

    async readHistory(): Promise<void> {
      for (const agency of TRACKED_AGENCIES) {
        const rows = await ask<SubmissionHistoryRecord[]>('GET', `/api/microstock/history?agency=${agency}`);
        for (const row of rows.toSorted((a, b) => a.id - b.id)) if (!rowsRead.has(row.id)) take(agency, row);
      }
    },

    /** Whether the history says since the last question that a namesake waits on the portal. */
    takeNamesakes(agency: TrackedAgency): (name: string) => boolean {
      const keys = new Set(namesakes);
      for (const key of keys) if (key.startsWith(`${agency} `)) namesakes.delete(key);
      return (name) => keys.has(keyOf(agency, name));
    },
  };
}
