import { spawn } from 'node:child_process';
import { platform } from './platform.ts';

/** Shows a file in the system's preview panel until the returned function is called. */
export function previewFile(path: string, warn: (message: string) => void): () => void {
  if (!platform.previewFile) throw new Error('This system has no panel that previews files.');
  const [program, ...args] = platform.previewFile(path);
  const panel = spawn(program, args, { stdio: 'ignore' });
  panel.once('error', ({ message }) => warn(`Qiv can't preview files here: ${message}`));
  return () => void panel.kill();
}
