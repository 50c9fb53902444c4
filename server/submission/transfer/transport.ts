import type { CutDeleteAdapter } from './remote-cut-cleanup';

/** All that the upload pool needs of a protocol. */
export interface Transport {
  /** How log lines name it. */
  word: 'FTPS' | 'SFTP';
  /** Why an attempt fails when the reconnect before it did. */
  noConnectionError: string;
  /** Logs in. Names given to the connection mean files in the upload's remote folder. */
  open(): Promise<UploadConnection>;
}

export interface UploadConnection extends CutDeleteAdapter {
  /**
   * Stores the local file under its base name, and keeps `trace` up to date meanwhile. `onOpened` is told when the
   * server has opened the file: most have given up the older copy by then, whether or not a byte follows.
   */
  put(path: string, trace: PutTrace, onOpened: () => void): Promise<void>;
  /** Whether a put that failed, on another connection, delivered its file all the same. Never rejects. */
  arrivedAnyway?(name: string, failure: FailedPut): Promise<boolean>;
  /** Rejects when the file is absent. */
  size(name: string): Promise<number>;
  /** Tears the connection down at once, which fails the put in flight. */
  cut(): void;
  /** Never rejects. */
  close(): Promise<void>;
}

/** How far one put came. */
export interface PutTrace {
  /** From here on, what lies on the server under this name is ours. */
  wroteRemote: boolean;
  /** Bytes that may have left: the server has no more of them than that. */
  sent: number;
  /** Bytes that the server has confirmed. SFTP only. */
  acknowledged: number;
  localSize: number | null;
}

export interface FailedPut extends PutTrace {
  error: unknown;
}
