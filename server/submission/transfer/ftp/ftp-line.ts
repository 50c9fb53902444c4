import { closeQuietly, type FtpClientLike, type FtpConnect } from './ftp-session';

/** One connection for a loop: opened when it is needed, and anew after it was closed. */
export interface Line {
  client(): Promise<FtpClientLike>;
  close(): void;
}

export function createLine(connect: FtpConnect, folder?: string): Line {
  let open: FtpClientLike | undefined;
  return {
    async client() {
      if (open) return open;
      open = await connect();
      if (folder) await open.cd(folder);
      return open;
    },
    close() {
      closeQuietly(open);
      open = undefined;
    },
  };
}
