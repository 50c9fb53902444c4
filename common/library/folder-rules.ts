import { folderKey, isKeyAtOrUnder } from '../paths';

/**
 * Each rule is a folder and covers everything below it; one that begins with "!" excludes. The deepest rule
 * decides, and between two for the same folder the first.
 */
export function ruleFor(path: string, rules: readonly string[]): 'included' | 'excluded' | undefined {
  const key = folderKey(path);
  let decidingLength = -1;
  let verdict: 'included' | 'excluded' | undefined;
  for (const rule of rules) {
    const ruleKey = folderKey(folderOfRule(rule));
    if (!isKeyAtOrUnder(key, ruleKey) || ruleKey.length <= decidingLength) continue;
    decidingLength = ruleKey.length;
    verdict = rule.startsWith('!') ? 'excluded' : 'included';
  }
  return verdict;
}

export function folderOfRule(rule: string): string {
  return rule.startsWith('!') ? rule.slice(1) : rule;
}
