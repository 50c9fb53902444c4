/* What the program last told the photographer about each file that it did not send. */
import { basename } from 'node:path';
import type { TrackedAgency, UntrackedAgency } from '../../common/agencies/agencies';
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

  return {
    of: (to: string, name: string): string =>
      told.get(keyOf(to, name)) ?? `nothing was said of it; of the last run: ${told.get(to) ?? 'nothing'}`,

    /** The run that has just begun, until it or the program ends. */
    follow: (agency: UntrackedAgency) => void listen(agency).catch(() => {}),

    /** Gives the files of which its new rows say that a namesake waits on the portal. */
    async readHistory(agency: TrackedAgency): Promise<(string | undefined)[]> {
      const history = await ask<SubmissionHistoryRecord[]>('GET', `/api/microstock/history?agency=${agency}`);
      const rows = history.filter(({ id }) => !rowsRead.has(id) && rowsRead.add(id));
      return rows
        .toSorted((a, b) => a.id - b.id)
        .flatMap(({ error, failed_files, failure_reasons }) => {
          told.set(agency, error ?? 'no error');
          const failed: string[] = JSON.parse(failed_files ?? '[]');
          for (const path of failed) told.set(keyOf(agency, path), error ?? 'failed, without a reason');
          const reasons = Object.entries<FailureReason>(JSON.parse(failure_reasons ?? '{}'));
          for (const [path, { kind }] of reasons) told.set(keyOf(agency, path), kind);
          return reasons.flatMap(([path, { kind }]) =>
            kind === 'same-name-on-portal' ? idOf(basename(path)) : [],
          );
        });
    },
  };
}
