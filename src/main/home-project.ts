import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** The project that is open without anyone choosing one: "Qiv" among the person's documents. */
export function ensureHomeProject(home = homedir()): string {
  const places = [documentsFolderOf(home), home].map((folder) => join(folder, 'Qiv'));
  const existing = places.find(existsSync);
  if (existing !== undefined) return existing;
  const [amongDocuments, besideThem] = places as [string, string];
  try {
    mkdirSync(amongDocuments);
    return amongDocuments;
  } catch {
    mkdirSync(besideThem); // no documents folder, or nothing may be written there
    return besideThem;
  }
}

function documentsFolderOf(home: string): string {
  const standard = join(home, 'Documents');
  if (process.platform !== 'linux') return standard;
  try {
    // The desktop names it in the person's language.
    const names = readFileSync(join(home, '.config', 'user-dirs.dirs'), 'utf8');
    const named = /^XDG_DOCUMENTS_DIR="(.*)"$/m.exec(names)?.[1];
    return named?.replace('$HOME', home) ?? standard;
  } catch {
    return standard;
  }
}
