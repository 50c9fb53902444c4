import type { CaptchaSolution } from '../../../common/jobs/pipeline';

/* A portal's human check is the user's to answer. The run that shows one waits here for what they send. */

const resolvers = new Map<string, (solution: CaptchaSolution) => void>();

export function registerCaptchaResolver(key: string, resolve: (solution: CaptchaSolution) => void): void {
  resolvers.set(key, resolve);
}

export function unregisterCaptchaResolver(key: string): void {
  resolvers.delete(key);
}

/** Hands the user's answer to the check that has waited longest. False when none waits. */
export function answerCaptcha(solution: CaptchaSolution): boolean {
  const [oldest] = resolvers;
  if (!oldest) return false;
  const [key, resolve] = oldest;
  resolvers.delete(key);
  resolve(solution);
  return true;
}
