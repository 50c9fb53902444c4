import type { CsvFtpFormat } from '../content-type';

/* The user's own FTP, FTPS and SFTP servers, and the runs that send files to them. */

export const FTP_PROTOCOLS = ['ftp', 'ftps', 'sftp'] as const;
export type FtpProtocol = (typeof FTP_PROTOCOLS)[number];

export const PROTOCOL_WORD: Record<FtpProtocol, string> = { ftp: 'FTP', ftps: 'FTPS', sftp: 'SFTP' };

export const PARALLEL_UPLOADS_MIN = 1;
export const PARALLEL_UPLOADS_MAX = 16;
export const PARALLEL_UPLOADS_DEFAULT = 2;

export const DESTINATION_ID_RE = /^[0-9a-z]{10}$/;

export interface FtpDestination {
  id: string;
  name: string;
  protocol: FtpProtocol;
  host: string;
  port: number;
  username: string;
  parallelUploads: number;
  /** The remote folder of the last upload. */
  lastFolder?: string;
  /** The CSV choice of the last upload. The format stays when the CSV is switched off. */
  csv?: { on: boolean; format: CsvFtpFormat };
}

/** A destination as the routes answer it: never with its password. */
export interface DestinationView extends FtpDestination {
  hasPassword: boolean;
  running: boolean;
}

/** The form. In an edit, an absent or masked password and absent parallel uploads keep what is stored. */
export interface DestinationInput
  extends Pick<FtpDestination, 'name' | 'protocol' | 'host' | 'port' | 'username'> {
  password?: string;
  parallelUploads?: number;
}

export type DestinationField = keyof DestinationInput;

export type ConnectFailureKind = 'login-refused' | 'unreachable' | 'other';

export interface DestinationFailure {
  /** Only a connection test can tell "wrong-protocol". */
  code: ConnectFailureKind | 'wrong-protocol';
  message: string;
}

export type DestinationTestResult = { ok: true } | ({ ok: false } & DestinationFailure);

export interface RemoteBrowseResult {
  path: string;
  /** Names, sorted. */
  folders: string[];
  /** The start folder, when it does not exist and one above it is shown. */
  missing?: string;
  /** The start folder, when it could not be listed and one above it is shown. */
  unreadable?: { path: string; reply: string };
}

export interface DestinationUploadBody {
  folder: string;
  /** Plain names inside `folder`. */
  files: string[];
  remoteDir: string;
  csv: { format: CsvFtpFormat } | null;
}

export interface DestinationRunProgress {
  step: 'metadata' | 'transfer';
  /** Counts from 1. */
  i: number;
  n: number;
  file: string;
}

export interface DestinationFileOutcome {
  name: string;
  ok: boolean;
  reasonCode?: 'metadata' | 'doubtful' | 'refused' | 'failed';
  reason?: string;
  /** The server's or the client's own text. */
  detail?: string;
}

/** A file that Stop cut off, and whether its partial copy is known to be gone from the server. */
export interface CutFile {
  name: string;
  deleted: boolean;
}

export interface DestinationCsvOutcome {
  state: 'none' | 'sent' | 'failed';
  names: string[];
  failed: { name: string; reason: string }[];
  /** Of the first failure. */
  reason?: string;
}

export interface DestinationRunResult {
  host: string;
  remoteDir: string;
  total: number;
  durationMs: number;
  stopped: DestinationRunProgress['step'] | null;
  /** Those kept back, then those attempted. Never a file that was cut or not started. */
  files: DestinationFileOutcome[];
  cut: CutFile[];
  csv: DestinationCsvOutcome;
  warnings: string[];
}

/** The run of a destination. A finished one stays until the next. */
export interface RunState {
  runId: string;
  running: boolean;
  progress: DestinationRunProgress | null;
  result: DestinationRunResult | null;
  error: DestinationFailure | null;
}

export function isValidParallelUploads(value: unknown): value is number {
  return (
    typeof value === 'number' &&
    Number.isInteger(value) &&
    value >= PARALLEL_UPLOADS_MIN &&
    value <= PARALLEL_UPLOADS_MAX
  );
}

/** Stands in the refusal of an SSH server whose key has changed. Saving its login again accepts the new key. */
export const HOST_KEY_CHANGED = 'the server shows another key than before';
