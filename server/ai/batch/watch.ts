// Not built yet: watching folders for the AI. Until then this answers as if there were nothing to do.

export function stopAllWatchers(): void {}
