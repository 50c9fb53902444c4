import type { ActiveCheck } from './coordinator';

// Not built yet: the watchdog of jobs. Until then this answers as if there were nothing to do.

export function startWatchdog(_isActive: ActiveCheck): void {}

export function stopWatchdog(): void {}
