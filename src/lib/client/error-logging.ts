import { getClientLogger, stringifyOnce } from './client-log';

let installed = false;

/** Writes every error that escapes a screen to the log. The page carries on. */
export function installGlobalErrorLogging(): void {
  if (installed) return;
  installed = true;

  window.onerror = (event, _source, _line, _column, error) => {
    quietly(() => {
      const message = error?.message ?? (typeof event === 'string' ? event : String(event));
      getClientLogger('ui').error(message, { op: 'window-error', stack: error?.stack });
    });
  };
  window.addEventListener('unhandledrejection', ({ reason }) => {
    quietly(() => {
      const { message, stack } = getWindowErrorDetails(reason);
      getClientLogger('ui').error(message, { op: 'unhandled-rejection', stack });
    });
  });
}

/** Anything can be thrown; this finds the words for it. */
export function getWindowErrorDetails(reason: unknown): { message: string; stack?: string } {
  if (reason instanceof Error) return { message: reason.message, stack: reason.stack };
  if (typeof reason === 'string') return { message: reason };
  try {
    const json = stringifyOnce(reason);
    if (json) return { message: json };
  } catch {
    // Not everything can be written as JSON.
  }
  try {
    return { message: String(reason) };
  } catch {
    return { message: 'unknown rejection reason' };
  }
}

function quietly(log: () => void): void {
  try {
    log();
  } catch {
    // An error while logging an error would only start over.
  }
}
