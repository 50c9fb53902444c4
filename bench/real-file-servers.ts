import { execFileSync, type SpawnOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chownSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { pollUntil } from '../server/lib/waits';
import { standInCertificate } from '../tests/stand-ins/certificate';
import { atEnd } from './endings';

/** Where the servers answer after a round trip of 50 ms. */
export const FAR_HOST = '127.0.0.2';
const ONE_WAY_MS = 25;
const BYTES_ON_THE_LINE = 4_000_000;

/** Below the ports that the system hands out by itself. */
export const PORTS = { ftps: 24_021, sftp: 24_022 };
const PASSIVE_PORTS = Array.from({ length: 100 }, (_, at) => 24_100 + at);

export const LOGIN = { username: 'anonymous', password: 'bench' };
const NOBODY = 65_534;

/**
 * Debian's vsftpd and sshd, unpacked and not installed. Both store into the folder that is given back.
 * Needs root, and throws where they cannot be had.
 */
export async function startRealFileServers(): Promise<string> {
  if (process.getuid?.() !== 0) throw new Error('they are started as root');
  // Not below the home of the measurement, which the servers' user may not enter.
  const folder = mkdtempSync('/tmp/corvalo-file-servers-');
  atEnd(() => rmSync(folder, { recursive: true, force: true }));
  const run = (program: string, ...args: string[]) =>
    execFileSync(program, args, { cwd: folder, encoding: 'utf8', stdio: 'pipe' }).trim();
  const write = (name: string, lines: string[]) => writeFileSync(join(folder, name), `${lines.join('\n')}\n`);

  run('apt-get', 'download', 'vsftpd', 'openssh-server', 'libwrap0');
  for (const name of readdirSync(folder)) run('dpkg', '-x', name, '.');
  const libraries = readdirSync(join(folder, 'usr/lib')).map((name) => join(folder, 'usr/lib', name));
  const options = { cwd: folder, env: { ...process.env, LD_LIBRARY_PATH: libraries.join(':') } };

  const { key, cert } = await standInCertificate();
  write('tls.pem', [key, cert]);
  const vsftpd = `listen=YES listen_address=127.0.0.1 listen_port=${PORTS.ftps} background=NO
    run_as_launching_user=YES ftp_username=nobody anonymous_enable=YES anon_root=${folder} write_enable=YES
    anon_upload_enable=YES anon_other_write_enable=YES anon_world_readable_only=NO seccomp_sandbox=NO
    ssl_enable=YES allow_anon_ssl=YES require_ssl_reuse=YES strict_ssl_read_eof=YES rsa_cert_file=${folder}/tls.pem
    pasv_min_port=${PASSIVE_PORTS[0]} pasv_max_port=${PASSIVE_PORTS.at(-1)}`;
  write('vsftpd.conf', vsftpd.split(/\s+/));
  mkdirSync(join(folder, 'in'));
  for (const name of ['.', 'in', 'vsftpd.conf']) chownSync(join(folder, name), NOBODY, NOBODY);
  start(`${folder}/usr/sbin/vsftpd`, [`${folder}/vsftpd.conf`], { ...options, uid: NOBODY, gid: NOBODY });

  run('ssh-keygen', '-t', 'ed25519', '-N', '', '-f', 'host-key');
  const hash = run('openssl', 'passwd', '-6', LOGIN.password);
  write('passwd', [
    'sshd:x:101:101::/:/bin/false',
    `${LOGIN.username}:${hash}:${NOBODY}:${NOBODY}::${folder}:/bin/sh`,
  ]);
  write('sshd.conf', [
    `ListenAddress 127.0.0.1:${PORTS.sftp}`,
    `HostKey ${folder}/host-key`,
    ...[
      'PidFile none',
      'UsePAM no',
      'StrictModes no',
      'PasswordAuthentication yes',
      'Subsystem sftp internal-sftp',
    ],
  ]);
  // Only sshd itself sees these users.
  const mounts = 'mount --bind passwd /etc/passwd && mount -t tmpfs -o mode=755 none /run && mkdir /run/sshd';
  start(
    'unshare',
    ['-m', 'sh', '-c', `${mounts} && exec "$PWD/usr/sbin/sshd" -D -e -f "$PWD/sshd.conf"`],
    options,
  );

  for (const port of Object.values(PORTS)) {
    const { outcome } = await pollUntil(() => answers(port), { everyMs: 50, timeoutMs: 10_000 });
    if (outcome !== 'done') throw new Error(`nothing answers on port ${port}`);
  }
  await Promise.all([...Object.values(PORTS), ...PASSIVE_PORTS].map(startDelay));
  return join(folder, 'in');
}

function start(program: string, args: string[], options: SpawnOptions): void {
  const server = spawn(program, args, { ...options, stdio: 'ignore' }).on('error', () => {});
  atEnd(() => server.kill());
}

async function answers(port: number): Promise<boolean> {
  const socket = connect(port, '127.0.0.1');
  return once(socket, 'connect')
    .then(Boolean, () => false)
    .finally(() => socket.destroy());
}

async function startDelay(port: number): Promise<void> {
  const options = { noDelay: true, allowHalfOpen: true };
  const server = createServer(options, (near) => {
    const far = connect({ ...options, port, host: '127.0.0.1' });
    carry(near, far);
    carry(far, near);
  });
  atEnd(() => void server.close());
  await once(server.listen(port, FAR_HOST), 'listening');
}

function carry(from: Socket, to: Socket): void {
  let underWay = 0;
  from.on('data', (chunk: Buffer) => {
    underWay += chunk.length;
    if (underWay > BYTES_ON_THE_LINE) from.pause();
    const arrived = () => {
      underWay -= chunk.length;
      if (underWay <= BYTES_ON_THE_LINE) from.resume();
    };
    setTimeout(() => to.write(chunk, arrived), ONE_WAY_MS);
  });
  from.on('end', () => setTimeout(() => to.end(), ONE_WAY_MS));
  from.on('error', () => to.destroy());
}
