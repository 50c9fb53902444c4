import type { AiRecognitionResult } from './recognition';

interface WatchedFile {
  filePath: string;
  fileName: string;
}

/** What the stream of a watched folder tells. */
export type WatchEvent = { timestamp: number } & (
  | { type: 'watch:started'; folder: string }
  | { type: 'watch:stopped'; folder: string }
  | ({ type: 'watch:file-detected' } & WatchedFile)
  | ({ type: 'watch:processing' } & WatchedFile)
  | ({ type: 'watch:completed'; result: AiRecognitionResult } & WatchedFile)
  | ({ type: 'watch:error'; error: string } & WatchedFile)
);
