/* Reads the text of a failure. The codes say what happened, whichever provider it happened at. */
import type { AiFailureCode } from '../../../common/ai/failures';
import { AiRecognitionError } from '../core/errors';

const OLLAMA_CONNECTION_PATTERNS = [
  'Cannot connect to Ollama',
  'ECONNREFUSED',
  'ECONNRESET',
  'Cannot connect to AI API',
  'fetch failed',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ETIMEDOUT',
  'socket hang up',
];

const OLLAMA_MODEL_CRASH_PATTERNS = [
  'model runner has unexpectedly stopped',
  'llama runner process has terminated',
  'GGML_ASSERT',
  'CUDA error',
  'cudaMalloc failed',
  'out of memory',
  'memory layout cannot be allocated',
  'model failed to load',
];

const isOllamaConnectionError = (text: string) => OLLAMA_CONNECTION_PATTERNS.some((p) => text.includes(p));
const isOllamaModelCrash = (text: string) => OLLAMA_MODEL_CRASH_PATTERNS.some((p) => text.includes(p));
const isOllamaServerError = (text: string) => /\bAPI error 5\d\d\b/.test(text);
const isOllamaModelMissing = (text: string) =>
  /Ollama API error 404\b|model\b.*\bnot found|not found, try pulling/i.test(text);
const isOllamaTimeout = (text: string) => /Request timed out/i.test(text);
const isProviderRejection = (text: string) => /\bAPI error 4\d\d\b/.test(text);

/** Each cloud provider has words of its own for a model that it has retired, or never had. */
const CLOUD_MODEL_MISSING =
  /\bmodels?\b.*\b(does not exist|not found|decommissioned|no longer available)|model_not_(found|available)|"model: |valid model\b|No endpoints found for/i;
const isCloudModelMissing = (text: string) => isProviderRejection(text) && CLOUD_MODEL_MISSING.test(text);

/** What the image library says of a file without a picture in it. */
const isCorruptMedia = (text: string) =>
  /^Input (file|buffer) (contains unsupported|has corrupt header|is empty)/i.test(text);

function classifyOllamaError(message: string): AiFailureCode {
  if (isCorruptMedia(message)) return 'corrupt-media';
  if (isOllamaConnectionError(message)) return 'connection';
  if (isOllamaModelCrash(message)) return 'model-crash';
  if (isOllamaServerError(message)) return 'server-5xx';
  if (isOllamaModelMissing(message) || isCloudModelMissing(message)) return 'model-missing';
  if (isOllamaTimeout(message)) return 'timeout';
  // Last, so that a missing model stays one. Any other 404 is mostly a wrong address.
  return isProviderRejection(message) ? 'provider-rejected' : 'unknown';
}

/** The text quotes a reply that cannot be used, and the log has no place for a model's words. */
export function textForLog(error: unknown, message: string): string {
  return failureCodeOf(error, message) === 'parse-failure' ? 'parse-failure' : message;
}

/** The code that the failure was raised with, or else what its text says. */
export function failureCodeOf(error: unknown, message: string): AiFailureCode {
  return (error instanceof AiRecognitionError && error.code) || classifyOllamaError(message);
}
