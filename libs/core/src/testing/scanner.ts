/*
 * Patches the shared `fs` objects and `process.platform` for the whole process, so code under test
 * meets a busy error on its first try at a path and succeeds on the next. The returned function
 * has to run afterwards, or later code stays patched.
 */
import fs, { existsSync, promises, type RmOptions } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const own = { ...promises };
const { renameSync, unlinkSync } = fs;

/**
 * Plays Windows with its virus scanner: nothing can be moved at the first try, and no file removed, since the scanner has
 * it open. Returns the end of it.
 */
export function playScanner(): () => void {
  const platform = Object.getOwnPropertyDescriptor(process, 'platform')!;
  const scanned = new Set<unknown>();
  const scan = (path: unknown) => {
    // A missing path goes on to the real call, which reports its own error.
    if (scanned.has(path) || !existsSync(path as string)) return;
    scanned.add(path);
    throw Object.assign(new Error(`EBUSY: resource busy or locked, "${path}"`), { code: 'EBUSY' });
  };
  for (const name of ['rename', 'rm', 'unlink'] as const) {
    const change = own[name] as (...args: readonly unknown[]) => Promise<void>;
    const changeLater = async (...args: readonly unknown[]) => {
      // A recursive `rm` passes unhindered. For `rename` the second argument is a path, which has
      // no such option.
      if (!(args[1] as RmOptions | undefined)?.recursive) scan(args[0]);
      return change(...args);
    };
    Object.assign(promises, { [name]: changeLater });
  }
  Object.assign(fs, {
    renameSync(from: string, to: string) {
      scan(from);
      renameSync(from, to);
    },
    unlinkSync(path: string) {
      scan(path);
      unlinkSync(path);
    },
  });
  Object.defineProperty(process, 'platform', { ...platform, value: 'win32' });
  // Without this, named imports of the built-in modules would keep the old functions.
  syncBuiltinESMExports();
  return () => {
    const { rename, rm, unlink } = own;
    Object.assign(promises, { rename, rm, unlink });
    Object.assign(fs, { renameSync, unlinkSync });
    Object.defineProperty(process, 'platform', platform);
    syncBuiltinESMExports();
  };
}
