import type { RunCompletedEvent, RunMode } from './untracked';

/** What a run to Dreamstime tells. */

/** Keys of the page's "operate" texts. */
export const DREAMSTIME_PROGRESS_CODES = {
  preparing: 'dreamstime.progress.preparing',
  building: 'dreamstime.progress.building',
  uploading: 'dreamstime.progress.uploading',
  ingesting: 'dreamstime.progress.ingesting',
  applying: 'dreamstime.progress.applying',
  stopping: 'dreamstime.progress.stopping',
} as const;

export type DreamstimeGateStatus = 'ingested' | 'timeout' | 'error' | 'aborted';

/**
 * - stuck: it stayed on the server for a whole watch and was never picked up
 * - aborted: Stop came while no copy stood on the server
 * - sent-unconfirmed: Stop came after a copy was put and before it was seen to leave
 */
export type DreamstimeCsvStatus = 'delivered' | 'stuck' | 'error' | 'aborted' | 'sent-unconfirmed';

export type DreamstimeCsvKind = 'video' | 'image';

export interface DreamstimeCsvEntry {
  kind: DreamstimeCsvKind;
  /** The copy that stays in the run's folder. */
  localPath: string;
  rows: number;
  status: DreamstimeCsvStatus;
  attempts: number;
}

/** The lists hold base names, in the order in which the run met them. */
export interface DreamstimeSummary {
  mode: RunMode;
  selected: number;
  sent: string[];
  /** They waited on the server at their full size, and were not sent again. */
  alreadyInFtp: string[];
  /** They had an upload record, and were not sent again. The CSV covers them. */
  markedUploaded: string[];
  unsupported: string[];
  failed: string[];
  /** Because of Stop. */
  notSent: string[];
  /** Taken in by Dreamstime, and left out of the CSV. */
  untitled: string[];
  /** Still on the server when the wait for Dreamstime timed out. */
  pending: string[];
  /** Null when nothing was waited for. */
  gate: DreamstimeGateStatus | null;
  /** The video CSV first. */
  csvs: DreamstimeCsvEntry[];
  builderWarnings: string[];
  builderSkipped: { name: string; reason: string }[];
  stopped: boolean;
  /** Why the CSV could not be built or saved. */
  csvError?: string;
}

export interface DreamstimeCompletedEvent extends RunCompletedEvent {
  dreamstime: DreamstimeSummary;
}
