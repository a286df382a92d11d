/*
 * Carries out the resets that were asked for before this start. The list of stores is read and
 * then deleted, and the files of each store are moved into a recovery folder named by the stamp.
 * Each store gets its own outcome, which is logged, reported and returned, so one failure doesn't
 * hold up the rest.
 */
import { lstatSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { StoredPages } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import type { ResettableStore } from '@zorlen/page-channels';
import { storeResetSignal } from '../diagnostics/desktop-signals.ts';
import { errnoOf } from '../diagnostics/errno.ts';
import type { DesktopSignal } from '../diagnostics/error-reporting.ts';
import { renameOverSync } from '../replace-file.ts';
import { pendingResetsFile, readPendingResets, recoveryDirectory } from './pending-resets.ts';

export interface PendingResetsOptions {
  readonly userData: string;
  readonly pages: StoredPages;
  /** Names the folder for what this start moves aside. */
  readonly stamp: string;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  report(signal: DesktopSignal): void;
}

export type StoreReset =
  | { readonly store: ResettableStore; readonly outcome: 'moved' | 'absent' }
  | {
      readonly store: ResettableStore;
      readonly outcome: 'failed';
      readonly errno: string | undefined;
    };

/** Moves aside what a person wanted reset. It has to run before anything opens these stores. */
export function applyPendingResets(options: PendingResetsOptions): StoreReset[] {
  const { userData, log, report } = options;
  const stores = readPendingResets(userData);
  try {
    // Deleted before anything is moved, so a start that breaks off midway doesn't repeat the
    // resets. A failed reset isn't tried again either.
    rmSync(pendingResetsFile(userData), { force: true });
  } catch (error) {
    // Every start would reset them again.
    log.log('warn', 'main.pending-resets-unremovable', { errno: errnoOf(error) });
    return [];
  }
  return stores.map((store) => {
    const result = resetStore(store, options);
    log.log(result.outcome === 'failed' ? 'warn' : 'info', 'main.store-reset', result);
    report(storeResetSignal(store, result.outcome));
    return result;
  });
}

function resetStore(store: ResettableStore, options: PendingResetsOptions): StoreReset {
  const { userData, pages, stamp } = options;
  const quarantine = join(recoveryDirectory(userData), stamp);
  try {
    // Items that don't exist are dropped first, so an absent store creates no recovery folder.
    const items = itemsOf[store](userData, pages).filter(({ source }) => exists(source));
    for (const { source, name } of items) {
      const target = join(quarantine, name);
      // A name can contain a folder, as those under IndexedDB do, so the target's parent is made
      // for each item.
      mkdirSync(dirname(target), { recursive: true });
      renameOverSync(source, target);
    }
    if (items.length === 0) return { store, outcome: 'absent' };
    // An empty state takes the place of the file that was moved. A layout that was absent gets
    // none.
    if (store === 'window-layout') writeFileSync(join(userData, windowState), '{}');
    return { store, outcome: 'moved' };
  } catch (error) {
    // Items moved before the error stay in the recovery folder.
    return { store, outcome: 'failed', errno: errnoOf(error) };
  }
}

interface StoredItem {
  readonly source: string;
  /** The store's name in the folder that it is moved to. */
  readonly name: string;
}

const windowState = 'window-state.json';

const itemsOf: Record<ResettableStore, (userData: string, pages: StoredPages) => StoredItem[]> = {
  'folder-list': (userData) => [itemAt(userData, 'granted-roots.json')],
  'window-layout': (userData) => [itemAt(userData, windowState)],
  'local-database': (_userData, { folder, databases, databasePrefix }) => {
    const source = join(folder, databases);
    // Without a prefix no database is chosen, rather than all of them. A missing folder would make
    // the listing throw.
    if (databasePrefix === undefined || !exists(source)) return [];
    // The dot ends the prefix: 'app' matches 'app.leveldb' but not 'apple.leveldb'.
    const names = readdirSync(source).filter((name) => name.startsWith(`${databasePrefix}.`));
    return names.map((name) => ({ source: join(source, name), name: join('IndexedDB', name) }));
  },
  caches: (userData, { folder }) => [
    itemAt(userData, 'compile-cache'),
    itemAt(userData, 'splash.json'),
    ...browserCaches.map((path) => itemAt(folder, path)),
  ],
};

/** Folders of the browser that it fills anew. */
const browserCaches = [
  'GrShaderCache',
  'GraphiteDawnCache',
  'ShaderCache',
  'Default/Cache',
  'Default/Code Cache',
  'Default/DawnGraphiteCache',
  'Default/DawnWebGPUCache',
  'Default/GPUCache',
];

/**
 * Keeps the last part of the path, so 'Default/GPUCache' is moved to 'GPUCache'. Stores reset
 * together share one folder, so these last parts must differ.
 */
function itemAt(folder: string, path: string): StoredItem {
  return { source: join(folder, path), name: basename(path) };
}

/**
 * Looks at a link itself, so one that leads nowhere still counts and is moved. Errors other than a
 * missing file are thrown and make the reset fail.
 */
function exists(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}
