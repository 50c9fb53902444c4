import type {
  DestinationRunProgress,
  DestinationUploadBody,
  FtpDestination,
} from '../../../common/agencies/deliveries/destinations';
import type { Logger } from '../../lib/logger/types';

export interface DestinationRunOptions extends DestinationUploadBody {
  destination: FtpDestination;
  password: string;
  /** Epoch milliseconds. */
  startedAt: number;
}

/** What each step of a run is handed. */
export interface RunContext extends DestinationRunOptions {
  signal: AbortSignal;
  onProgress(progress: DestinationRunProgress): void;
  log: Logger;
}
