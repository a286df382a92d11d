import { spawn } from 'node:child_process';
import { platform } from './platform.ts';

/** Keeps the computer awake until the returned function is called, or this process ends. */
export function keepAwake(warn: (message: string) => void): () => void {
  const [program, ...args] = platform.stayAwake;
  const holder = spawn(program, args, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true });
  holder.on('error', () => {}); // it has no exit code then
  holder.stdin.on('error', () => {});
  holder.once('close', (code) => {
    if (code !== 0) warn(`Qiv can't keep this computer awake: ${program} doesn't work here.`);
  });
  return () => holder.stdin.end();
}
