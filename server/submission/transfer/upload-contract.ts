import type { CutFile } from '../../../common/agencies/deliveries/destinations';
import type { Holder } from '../../services/storage/moved-files';

/* What every upload takes and gives, over FTP, FTPS and SFTP alike. */

export const DEFAULT_CONCURRENCY = 8;
export const DEFAULT_MAX_RETRIES = 3;

/** Callers tell by these two texts that an attempt moved no byte. */
export const ALL_CONNECTIONS_REJECTED_ERROR = 'All connections rejected by server';
export const RECONNECT_FAILED_ERROR = 'FTPS reconnect failed — no usable connection';

/**
 * What Stop does to the file in flight.
 * - "finish-file" (FTP): it runs to its end, so that an agency never takes in half a file.
 * - "cut-then-check" (SFTP): it is cut; unless it turns out to be whole, it fails and its copy is deleted.
 * - "cut-and-delete": it is cut and its copy deleted; files that were not started are unsent, not failed.
 */
export type AbortMode = 'finish-file' | 'cut-then-check' | 'cut-and-delete';

export interface UploadOptions {
  concurrency?: number;
  /** Attempts for each file, the first one included. */
  maxRetries?: number;
  signal?: AbortSignal;
  logTag?: string;
  /** The login folder unless given. */
  remoteDir?: string;
  /** FTP only, for servers that refuse to overwrite what a failed attempt left. */
  removeBeforeRetry?: boolean;
  /** FTP only: a worker that cannot reconnect leaves the queue to the others. */
  stopWorkerOnReconnectFailure?: boolean;
  abortMode?: AbortMode;
  /** Only for the user's own servers: what an agency has got, half or whole, is not ours to delete. */
  ownServer?: OwnServer;
  /** Whose paths these are. A file that has left its path fails, since another may lie there by now. */
  holder?: Holder;
}

/** Half copies are deleted there, and the caller keeps account of the older ones that uploads replace. */
interface OwnServer {
  /** Whether the file is recorded as having arrived there before. */
  isRecorded(fileName: string): boolean;
  /** Whether the copy there, of that size, is another file's that has the same name. It must not be lost. */
  isOfNamesake(fileName: string, size: number): Promise<boolean>;
  /** The older copy has been given up for the new one, or has turned out to be there still. */
  onOlderCopy(fileName: string, fate: 'lost' | 'kept'): void;
}

/** "retrying" comes with `error` before the pause, and without it before the next attempt. */
export interface UploadProgress {
  fileName: string;
  status: 'uploading' | 'retrying' | 'completed' | 'error';
  attempt: number;
  /** With "completed": that of the copy. */
  size?: number;
  error?: string;
  /** With "error": bytes have left in one of the attempts, so the server may have a part of the file. */
  wroteRemote?: true;
  /** With `wroteRemote`: all of them have left in one attempt, and no answer tells that the server has not got them. */
  mayHaveArrived?: true;
  /** With `wroteRemote`: they left in one attempt only, and the server refused them. So it has not got the file. */
  wasRefused?: true;
  /** Bytes have left in more than one attempt, so that the server may have the file twice. */
  wasSentAgain?: true;
}

export type ProgressCallback = (progress: UploadProgress) => void;

export interface UploadResult {
  /** Base names, in the order in which they arrived. */
  succeeded: string[];
  failed: string[];
  connectedWorkers: number;
  rejectedWorkers: number;
  /** When no worker connected: the first one's error, as the client raised it. */
  connectError?: unknown;
  /** Always under "cut-and-delete"; under "cut-then-check" when a file was cut, which is then in `failed` too. */
  cut?: CutFile[];
  /** Only under "cut-and-delete". */
  unsent?: string[];
}
