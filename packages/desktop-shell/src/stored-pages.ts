import { join } from 'node:path';
import { savedPageOrigin } from './pages/page-listeners.ts';

/** What the browser keeps for the pages. Its files may be moved while no shell is open. */
export interface StoredPages {
  /** The browser's data folder. */
  readonly folder: string;
  /** The folder with the pages' databases, within `folder`. */
  readonly databases: string;
  /** Databases of the pages have names that begin with it and a dot; there are none before the first run. */
  readonly databasePrefix: string | undefined;
}

export function storedPages(dataFolder: string): StoredPages {
  const origin = savedPageOrigin(dataFolder);
  return {
    folder: profileFolder(dataFolder),
    databases: join('Default', 'IndexedDB'),
    databasePrefix: origin?.replace('://', '_').replace(':', '_'),
  };
}

export function profileFolder(dataFolder: string): string {
  return join(dataFolder, 'browser');
}
