/*
 * Runs flushVolumes in a child process that has used up its descriptors, and expects the answer
 * false and no crash.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';

test('a process with too many open files has to sync each of them, and goes on', () => {
  // The last line leaves time for a late error event of the failed spawn, which would end the
  // process with another exit code if nobody handled it.
  const script = `
    const { openSync, statSync } = await import('node:fs');
    const { flushVolumes } = await import(${JSON.stringify(new URL('volume-flush.ts', import.meta.url))});
    const folder = { stats: statSync('.'), realPath: '.' };
    try {
      for (;;) openSync('.', 'r');
    } catch {
      process.exitCode = (await flushVolumes([folder])) ? 1 : 0;
    }
    await new Promise(setImmediate);`;
  const limited = 'ulimit -n 200 && exec "$0" --input-type=module --eval "$1"';
  expect(() => execFileSync('sh', ['-c', limited, process.execPath, script])).not.toThrow();
});
