// Not built yet: recordings of what agencies answered. Until then this answers as if there were nothing to do.

export function applyAgencyRecordingGateFromSettings(): void {}

export function setAgencyRecording(_on: boolean): void {}

export interface RecordingsSummary {
  files: number;
  bytes: number;
}

export async function summarizeAgencyRecordings(): Promise<RecordingsSummary> {
  return { files: 0, bytes: 0 };
}
