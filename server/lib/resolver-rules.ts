/** Where a connection really goes; `undefined` when the rules say that the host does not exist. */
interface Target {
  hostname: string;
  port: string;
}

type HostResolver = (target: Target) => Target | undefined;

/**
 * Reads resolver rules in Chrome's form ("MAP *.example.com 127.0.0.1:8443, EXCLUDE localhost"), so that a
 * trial run can lead the browser and our own requests to the same stand-ins.
 */
export function parseResolverRules(text: string): HostResolver {
  const rules = text.split(',').map((rule) => rule.trim().split(/\s+/));
  const excluded = rules
    .filter(([verb]) => verb?.toUpperCase() === 'EXCLUDE')
    .map(([, host]) => matcher(host));
  const mapped = rules
    .filter(([verb, host, to]) => verb?.toUpperCase() === 'MAP' && host && to)
    .map(([, host, to = '']) => ({ matches: matcher(host), to }));

  return (target) => {
    const hostname = target.hostname.toLowerCase();
    if (excluded.some((matches) => matches(hostname))) return target;
    const rule = mapped.find(({ matches }) => matches(hostname));
    if (!rule) return target;
    if (rule.to.toUpperCase() === '~NOTFOUND') return undefined;
    const [, host = rule.to, port = target.port] = /^(.*?)(?::(\d+))?$/.exec(rule.to) ?? [];
    return { hostname: host.replace(/^\[|\]$/g, ''), port };
  };
}

function matcher(pattern = ''): (hostname: string) => boolean {
  const parts = pattern
    .toLowerCase()
    .split('*')
    .map((part) => part.replace(/[.+?^${}()|[\]\\]/g, '\\$&'));
  const expression = new RegExp(`^${parts.join('.*')}$`);
  return (hostname) => expression.test(hostname);
}
