// Not built yet: AI batches. Until then this answers as if there were nothing to do.

export function startAiBatchDirect(_paths: string[], stepId: string): void {
  throw new Error(`AI generation is not available (step ${stepId})`);
}

export function stopAiBatchDirect(): void {}
