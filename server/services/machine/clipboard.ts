import { spawnConsole } from '../../lib/process-gateway';

interface ClipboardTool {
  program: string;
  args?: string[];
  encoding: BufferEncoding;
  env?: NodeJS.ProcessEnv;
}

/** Puts a text on the clipboard of the computer that runs the server. Fails with the tool's error text. */
export function copyToClipboard(text: string, platform = process.platform): Promise<void> {
  const { program, args, encoding, env } = toolOf(platform);
  return new Promise((resolve, reject) => {
    const child = spawnConsole(program, args ?? [], {
      stdio: ['pipe', 'ignore', 'pipe'],
      env: { ...process.env, ...env },
    });
    const { stdin, stderr } = child;
    let errorText = '';
    stderr?.setEncoding('utf8').on('data', (chunk: string) => {
      errorText += chunk;
    });
    child.on('error', reject);
    child.on('exit', (code) => {
      if (code !== 0) return;
      // xclip stays in the background to serve the text, and keeps this output open.
      stderr?.destroy();
      resolve();
    });
    child.on('close', (code) => reject(new Error(errorText.trim() || `${program} ended with code ${code}`)));
    // The tool may end before it has read everything; its exit tells what became of that.
    stdin?.on('error', () => {});
    stdin?.end(text, encoding);
  });
}

function toolOf(platform: NodeJS.Platform): ClipboardTool {
  if (platform === 'win32') return { program: 'clip', encoding: 'utf16le' };
  // Without a locale pbcopy takes the text for Mac Roman.
  if (platform === 'darwin') return { program: 'pbcopy', encoding: 'utf8', env: { LC_CTYPE: 'UTF-8' } };
  return { program: 'xclip', args: ['-selection', 'clipboard'], encoding: 'utf8' };
}
