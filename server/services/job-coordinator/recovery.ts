// Not built yet: the recovery of interrupted jobs. Until then this answers as if there were nothing to do.

export function recoverOnStartup(): void {}
