/** The seam through which errors could reach a telemetry service. Corvalo itself reports to nobody. */
export interface ErrorReporter {
  captureException(error: Error, context: Record<string, unknown>): void;
  captureMessage(message: string, level: string, context: Record<string, unknown>): void;
  addBreadcrumb(breadcrumb: Record<string, unknown>): void;
}

export class NoopReporter implements ErrorReporter {
  captureException(): void {}
  captureMessage(): void {}
  addBreadcrumb(): void {}
}
