// Brings what is missing, then runs a script by the pinned Node.js: `node scripts/run.mjs --test-programs SCRIPT ARGS`.
// "prestart" and "pretest" wouldn't do, since npm leaves them out for people who have set `ignore-scripts`.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { pinnedNode } from './ready.mjs'; // does its work as it is loaded, and takes the options before the script

const words = process.argv.slice(2);
const script = words.slice(words.findIndex((word) => !word.startsWith('--')));
let child;
const signals = ['SIGHUP', 'SIGINT', 'SIGTERM'];
for (const signal of signals) process.on(signal, () => child.kill(signal));
child = spawn(existsSync(pinnedNode) ? pinnedNode : process.execPath, script, { stdio: 'inherit' });
child.on('error', ({ message }) => {
  console.error(message);
  process.exitCode = 1;
});
child.on('exit', (code, signal) => {
  if (!signal) process.exit(code);
  for (const name of signals) process.removeAllListeners(name);
  process.kill(process.pid, signal);
});
