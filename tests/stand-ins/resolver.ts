import { standInCertificate } from './certificate';

/** Host, or pattern with "*", to the loopback port of its stand-in. The first that fits counts. */
export type StandInPorts = Record<string, number>;

/** Every host that is not named does not exist, so that nothing reaches a real one. */
export function resolverRules(ports: StandInPorts): string {
  const mapped = Object.entries(ports).map(([host, port]) => `MAP ${host} 127.0.0.1:${port}`);
  return [...mapped, 'MAP * ~NOTFOUND', 'EXCLUDE 127.0.0.1', 'EXCLUDE localhost'].join(', ');
}

/**
 * The environment of a Corvalo that meets the stand-ins. FTP and SFTP read it at each connection, so a test may
 * assign it to `process.env`; for HTTPS Node reads the certificate only when the process starts.
 */
export async function standInEnvironment(ports: StandInPorts) {
  return {
    CVO_SMOKE_HOST_RESOLVER_RULES: resolverRules(ports),
    NODE_EXTRA_CA_CERTS: (await standInCertificate()).file,
  };
}
