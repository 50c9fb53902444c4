import { type FrontDoor, type FrontDoorOptions, openFrontDoor } from './front-door';
import { createApplication } from './layers';
import { setConsoleEcho } from './lib/logger/debug-log';
import { type ErrorReporter, NoopReporter } from './lib/logger/error-reporter';
import { getLogger, initProcessLogger } from './lib/logger/registry';
import {
  claimDataFolder,
  describeFirst,
  type SecondStartAnswer,
  StartRefusal,
} from './services/storage/single-instance';
import { startServices, stopServices } from './startup';

interface ServerOptions extends FrontDoorOptions {
  errorReporter?: ErrorReporter;
}

export interface RunningServer {
  /** The bound port. */
  port: number;
  /** Stops all work and closes what is open. Settles within five seconds. */
  shutdown(): Promise<void>;
}

/** What a second program is told by a server without a window. */
let state: SecondStartAnswer | undefined;

/**
 * Starts the one local server, once per process, behind its own front door or one that is open already. Rejects when
 * another process works on the library, when the port is taken, and when the library cannot be opened or migrated.
 */
export async function createServer(options: ServerOptions, opened?: FrontDoor): Promise<RunningServer> {
  const { staticDir, errorReporter = new NoopReporter() } = options;
  const isDevelopment = staticDir === undefined;
  state = 'starting';
  const instance = await claimDataFolder(async () => state);
  if (!instance.isFirst) throw new StartRefusal(describeFirst(instance.answer));
  initProcessLogger(errorReporter, isDevelopment);
  setConsoleEcho(isDevelopment);

  const door = opened ?? (await openFrontDoor(options));
  try {
    await startServices();
    door.answerWith(createApplication(staticDir).callback());
  } catch (error) {
    // Whoever opened it may have a window waiting there, which would show the browser's own error.
    if (!opened) await door.close();
    throw error;
  }
  state = `${door.certificate ? 'https' : 'http'}://localhost:${door.port}`;
  getLogger('startup').info(`Server running on ${door.address}`);

  let stopped: Promise<void> | undefined;
  const shutdown = () => {
    state = undefined;
    stopped ??= stopServices().finally(door.close);
    return stopped;
  };
  return { port: door.port, shutdown };
}
