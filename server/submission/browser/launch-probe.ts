// Not built yet: the trial start of Chrome. Until then this answers as if there were nothing to do.

export interface ChromeProbe {
  platform: NodeJS.Platform;
  result: string;
  code?: string;
}

export async function probeChromeLaunchAtStartup(): Promise<ChromeProbe> {
  return { platform: process.platform, result: 'not-applicable' };
}
