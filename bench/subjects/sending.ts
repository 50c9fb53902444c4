import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { RunState } from '../../common/agencies/deliveries/destinations';
import { errorText } from '../../server/lib/error-text';
import { pollUntil } from '../../server/lib/waits';
import { standInCertificate } from '../../tests/stand-ins/certificate';
import { type Finding, sideBySide, timed } from '../findings';
import { FAR_HOST, LOGIN, PORTS, startRealFileServers } from '../real-file-servers';
import { type BenchServer, startServer } from '../running-server';

const HOST = 'files.stand-in.test';
const AT_ONCE = 4;
const MB = 1_000_000;

const LOADS = [
  { what: 'a clip of 300 MB', names: ['clip.mov'], size: 300 * MB },
  { what: '32 photos', names: Array.from({ length: 32 }, (_, at) => `IMG_${at}.jpg`), size: 8 * MB },
];

const run = promisify(execFile);

/** To a destination of each protocol, beside the usual client with as many connections. */
export async function sending(folder: string): Promise<Finding[]> {
  let inbox: string;
  try {
    await run('sh', ['-c', 'command -v lftp && command -v sftp']);
    inbox = await startRealFileServers();
  } catch (error) {
    const [reason] = errorText(error).split('\n');
    return [{ what: `needs lftp, sftp and Debian's vsftpd and sshd: ${reason}`, value: 'not measured' }];
  }
  const shoot = join(folder, 'shoot');
  mkdirSync(shoot);
  for (const { names, size } of LOADS) {
    for (const name of names) writeFileSync(join(shoot, name), randomBytes(size));
  }
  process.env.NODE_EXTRA_CA_CERTS = (await standInCertificate()).file;
  process.env.CVO_SMOKE_HOST_RESOLVER_RULES = `MAP ${HOST} ${FAR_HOST}, MAP * ~NOTFOUND`;
  const server = await startServer();
  delete process.env.NODE_EXTRA_CA_CERTS;
  delete process.env.CVO_SMOKE_HOST_RESOLVER_RULES;
  await server.ask('POST', '/api/workspaces', { path: shoot });

  const checked = (names: string[], send: () => Promise<unknown>) => async () => {
    const time = await timed(send);
    for (const name of names) {
      const isWhole = readFileSync(join(inbox, name)).equals(readFileSync(join(shoot, name)));
      if (!isWhole) throw new Error(`${name} did not arrive whole`);
      rmSync(join(inbox, name));
    }
    return time;
  };

  const findings: Finding[] = [];
  for (const [protocol, client, sendAlone] of [
    ['ftps', 'lftp', sendWithLftp],
    ['sftp', 'sftp', sendWithSftp],
  ] as const) {
    const form = { name: protocol, protocol, host: HOST, port: PORTS[protocol], parallelUploads: AT_ONCE };
    const { destination } = JSON.parse(
      `${await server.ask('POST', '/api/ftp-destinations', { ...form, ...LOGIN })}`,
    );
    for (const { what, names } of LOADS) {
      const body = { folder: shoot, files: names, remoteDir: inbox };
      const memories: number[] = [];
      const ours = () => upload(server, destination.id, body, memories);
      findings.push(
        ...(await sideBySide(
          { what: `${protocol.toUpperCase()}, ${what}`, run: checked(names, ours) },
          { what: client, run: checked(names, () => sendAlone(shoot, names, inbox)) },
          { rounds: 2, aim: 'at most 1.1' },
        )),
        { what: "most of the server's memory", value: `${Math.round(Math.max(...memories) / MB)} MB` },
      );
    }
  }
  return findings;
}

async function upload(server: BenchServer, id: string, body: object, memories: number[]): Promise<void> {
  await server.ask('POST', `/api/ftp-destinations/${id}/upload`, body);
  const hasEnded = async () => {
    memories.push((await server.state()).memory);
    const state: RunState = JSON.parse(`${await server.ask('GET', '/api/ftp-destination-runs')}`).runs[id];
    if (state.error) throw new Error(state.error.message);
    return !state.running;
  };
  await pollUntil(hasEnded, { everyMs: 25 });
}

function sendWithLftp(shoot: string, names: string[], inbox: string): Promise<unknown> {
  const script = [
    'set ssl:verify-certificate no; set ftp:ssl-force yes; set ftp:ssl-protect-data yes; set ftp:prefer-epsv yes',
    'set ftp:ssl-allow-anonymous yes; set net:max-retries 1',
    `open -u ${LOGIN.username},${LOGIN.password} -p ${PORTS.ftps} ${FAR_HOST}`,
    `mput -P ${AT_ONCE} -O ${inbox} ${names.join(' ')}`,
  ];
  return run('lftp', ['-c', script.join('; ')], { cwd: shoot });
}

function sendWithSftp(shoot: string, names: string[], inbox: string): Promise<unknown> {
  const askPassword = join(shoot, '../ask-password');
  writeFileSync(askPassword, `#!/bin/sh\necho ${LOGIN.password}\n`, { mode: 0o700 });
  const env = { ...process.env, SSH_ASKPASS: askPassword, SSH_ASKPASS_REQUIRE: 'force' };
  const options = [
    'StrictHostKeyChecking=no',
    'UserKnownHostsFile=/dev/null',
    'PreferredAuthentications=password',
  ];
  const args = ['-F', 'none', ...options.map((option) => `-o${option}`), `-P${PORTS.sftp}`];
  const clients = Array.from({ length: Math.min(AT_ONCE, names.length) }, (_, client) => {
    const sent = run('sftp', [...args, `${LOGIN.username}@${FAR_HOST}:${inbox}`], { cwd: shoot, env });
    const share = names.filter((_, at) => at % AT_ONCE === client);
    sent.child.stdin?.end(share.map((name) => `put ${name}\n`).join(''));
    return sent;
  });
  return Promise.all(clients);
}
