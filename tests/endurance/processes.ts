import { readdirSync, readFileSync } from 'node:fs';

export interface Process {
  pid: number;
  command: string;
}

/**
 * All that the program started, however far down and whoever is their parent now. They have its folder in their
 * environment; Chrome's helpers write over that, but name their profile.
 */
export function processesOf(folder: string): Process[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name) && Number(name) !== process.pid)
    .flatMap((pid) => {
      const command = read(pid, 'cmdline');
      const isOurs =
        command.includes(`${folder}/`) || read(pid, 'environ').includes(`ENDURANCE_RUN=${folder} `);
      return isOurs ? { pid: Number(pid), command } : [];
    });
}

/** The Chromes that show a portal to the user, by the end of their profile's name. */
export function portalWindows(folder: string): (Process & { profile: string })[] {
  return processesOf(folder).flatMap((found) => {
    const [, profile] = /--user-data-dir=\S*\.profile_(\w+)/.exec(found.command) ?? [];
    return profile && !/--headless|--type=/.test(found.command) ? { ...found, profile } : [];
  });
}

export function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has ended by itself.
  }
}

function read(pid: string, part: string): string {
  try {
    return readFileSync(`/proc/${pid}/${part}`, 'latin1').replaceAll('\0', ' ');
  } catch {
    return '';
  }
}
