// Not built yet: AI batches. Until then this answers as if there were nothing to do.

export function startAiBatchDirect(_paths: string[], stepId: string): void {
  throw new Error(`AI generation is not available (step ${stepId})`);
}

export function stopAiBatchDirect(): void {}

export function isBatchActive(): boolean {
  return false;
}

/** The hook is called after every batch, the page's own too, when `isBatchActive` is false again. */
export function setBatchEndedHook(_ended: (() => void) | null): void {}
