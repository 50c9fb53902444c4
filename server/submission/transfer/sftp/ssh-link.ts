import { connect } from 'node:net';
import type { Algorithms, SFTPWrapper } from 'ssh2';
import { HOST_KEY_CHANGED } from '../../../../common/agencies/deliveries/destinations';
import { DEFAULT_SILENCE_MS, type Endpoint, resolveAddress } from '../endpoint';
import { codedError } from '../transfer-error-kinds';
import { acceptHostKey } from './host-keys';

export interface SftpConfig extends Endpoint {
  /** How the user accepts a new host key, where saving the destination again is not the way. */
  newKeyAdvice?: string;
}

/** Only AES ciphers, which processors run fastest. */
const SSH_ALGORITHMS: Algorithms = {
  kex: [
    'curve25519-sha256',
    'curve25519-sha256@libssh.org',
    'ecdh-sha2-nistp256',
    'ecdh-sha2-nistp384',
    'diffie-hellman-group14-sha256',
    'diffie-hellman-group14-sha1',
  ],
  cipher: [
    'aes128-gcm',
    'aes128-gcm@openssh.com',
    'aes256-gcm',
    'aes256-gcm@openssh.com',
    'aes128-ctr',
    'aes192-ctr',
    'aes256-ctr',
  ],
  serverHostKey: ['ssh-ed25519', 'ecdsa-sha2-nistp256', 'rsa-sha2-512', 'rsa-sha2-256', 'ssh-rsa'],
  hmac: ['hmac-sha2-256-etm@openssh.com', 'hmac-sha2-512-etm@openssh.com', 'hmac-sha2-256', 'hmac-sha2-512'],
};

/** Within the silence that is allowed, the server is asked this often for a sign of life: every ten seconds. */
const KEEPALIVES = 3;

type Answer<Value> = (error?: Error | null, value?: Value) => void;

/** An SSH connection that leaves nobody waiting: when it is lost, every open and every later request fails. */
export interface SshLink {
  /** Resolves after the login. */
  ready: Promise<SFTPWrapper>;
  request<Value = void>(send: (answer: Answer<Value>) => void): Promise<Value>;
  /** Tears it down at once. */
  cut(reason?: Error): void;
  /** Says goodbye and waits for the server to hang up. Never rejects. */
  end(): Promise<void>;
}

/** Answers as soon as the connecting has begun, so that it can be cut before it is ready. */
export async function dialSsh(config: SftpConfig): Promise<SshLink> {
  const { Client } = (await import('ssh2')).default;
  const {
    username,
    password,
    silenceMs = DEFAULT_SILENCE_MS,
    newKeyAdvice = 'press Test connection in Settings → FTP, then save this destination again',
  } = config;
  const socket = connect({ ...resolveAddress(config), noDelay: true });
  const client = new Client();
  const waiting = new Set<(error: Error) => void>();
  let lost: Error | undefined;

  function cut(reason = new Error('The connection was cut')): void {
    lost ??= reason;
    clearInterval(watch);
    socket.destroy();
    for (const reject of waiting) reject(lost);
    waiting.clear();
  }

  function request<Value>(send: (answer: Answer<Value>) => void): Promise<Value> {
    return new Promise((resolve, reject) => {
      if (lost) return reject(lost);
      waiting.add(reject);
      send((error, value) => {
        waiting.delete(reject);
        if (error) reject(error);
        else resolve(value as Value);
      });
    });
  }

  // Any byte is a sign of life. The client counts only answers to its keep-alives, and on a slow line those wait
  // for minutes behind the file.
  let heard = 0;
  let silentLooks = 0;
  const watch = setInterval(() => {
    silentLooks = socket.bytesRead === heard ? silentLooks + 1 : 0;
    heard = socket.bytesRead;
    if (silentLooks >= KEEPALIVES) cut(codedError('ETIMEDOUT', 'The server stopped answering'));
  }, silenceMs / KEEPALIVES);

  const onHangUp = () => cut(codedError('ECONNRESET', 'The server closed the connection'));
  socket.on('error', cut).on('end', onHangUp).on('close', onHangUp);
  client.on('error', cut);
  // How some servers ask for the password.
  client.on('keyboard-interactive', (_name, _instructions, _language, prompts, finish) =>
    finish(prompts.map(() => password)),
  );

  function hostVerifier(key: Buffer): boolean {
    try {
      if (acceptHostKey(config, key)) return true;
      cut(new Error(`${HOST_KEY_CHANGED}; if that is expected, ${newKeyAdvice}`));
    } catch (error) {
      cut(error as Error);
    }
    return false;
  }

  async function logIn(): Promise<SFTPWrapper> {
    await request<void>((answer) => {
      client.once('ready', answer).connect({
        sock: socket,
        username,
        password,
        tryKeyboard: true,
        algorithms: SSH_ALGORITHMS,
        hostVerifier,
        keepaliveInterval: silenceMs / KEEPALIVES,
        keepaliveCountMax: Number.MAX_SAFE_INTEGER,
      });
    });
    const sftp = await request<SFTPWrapper>((answer) => client.sftp(answer));
    return sftp.on('error', cut).on('close', onHangUp);
  }

  return {
    ready: logIn().catch((error) => {
      cut(error);
      throw error;
    }),
    request,
    cut,
    // Nothing answers this request: it ends when the connection does.
    end: () => request<void>(() => client.end()).catch(() => cut()),
  };
}
