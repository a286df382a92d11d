// A terminal may write a repository, except for what Git runs of it. The sandbox binds the store onto itself, so that
// it can't be moved, and those names read-only over it.

import { execFile } from 'node:child_process';
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { messageOf } from '@zorlen/core';
import { ownFolder } from '../supervisor/own-folder.ts';
import { quoteForShell } from './quote.ts';

export type StoreGuardState =
  | { readonly available: true }
  | { readonly available: false; readonly reason: string };

/** Tries it out on an empty store. */
export async function probeStoreGuard(bwrapPath: string): Promise<StoreGuardState> {
  const folder = ownFolder();
  const store = join(folder, '.git');
  const hooks = join(store, 'hooks');
  mkdirSync(hooks, { recursive: true });
  const [quotedStore, quotedHooks] = [quoteForShell(store), quoteForShell(hooks)];
  const attempt = `touch ${quotedStore}/index && ! touch ${quotedHooks}/x 2>/dev/null && ! mv ${quotedStore} ${quotedStore}2 2>/dev/null`;
  const binds = ['--bind', '/', '/', '--bind', store, store, '--ro-bind', hooks, hooks];
  try {
    await promisify(execFile)(bwrapPath, [...binds, '/bin/sh', '-c', attempt], { timeout: 10_000 });
    return { available: true };
  } catch (error) {
    return { available: false, reason: messageOf(error) };
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
