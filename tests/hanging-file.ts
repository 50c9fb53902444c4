import type { Reporter, TestCase, TestModule, Vitest } from 'vitest/node';

const LIMIT_MS = 20 * 60_000;

/**
 * Ends a run when one of its files hangs, and says at which test. The limits of Vitest end neither a busy loop nor an
 * import.
 */
export default class HangingFileReporter implements Reporter {
  private vitest!: Vitest;
  private readonly running = new Map<string, { timer: NodeJS.Timeout; place: string }>();

  onInit(vitest: Vitest) {
    this.vitest = vitest;
  }

  onTestModuleQueued({ id, relativeModuleId }: TestModule) {
    const timer = setTimeout(() => this.end(id), LIMIT_MS);
    this.running.set(id, { timer, place: relativeModuleId });
  }

  onTestCaseReady({ module, fullName }: TestCase) {
    const file = this.running.get(module.id);
    if (file) file.place = `${module.relativeModuleId} > ${fullName}`;
  }

  onTestModuleEnd({ id }: TestModule) {
    clearTimeout(this.running.get(id)?.timer);
    this.running.delete(id);
  }

  private end(id: string) {
    const error = new Error(`A file hangs. It was last heard of at ${this.running.get(id)?.place}`);
    this.vitest.state.catchError(error, 'Hanging File');
    // The second call kills what does not listen to the first.
    for (let call = 0; call < 2; call++) void this.vitest.cancelCurrentRun('test-failure');
  }
}
