import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { randomUuid } from '@zorlen/core';

/** Where the application keeps what belongs to this computer and to no project. */
export function defaultConfigDirectory(): string {
  const { QIV_CONFIG_DIR, APPDATA, XDG_CONFIG_HOME } = process.env;
  if (QIV_CONFIG_DIR) return QIV_CONFIG_DIR;
  switch (process.platform) {
    case 'win32':
      return join(APPDATA ?? homedir(), 'qiv');
    case 'darwin':
      return join(homedir(), 'Library', 'Application Support', 'qiv');
    default:
      return join(XDG_CONFIG_HOME || join(homedir(), '.config'), 'qiv');
  }
}

/** The salts that could not be stored, by their paths. */
const unstored = new Map<string, string>();

/** A value of this computer's own. Ids that are made with it tell nobody else who somebody is. */
export function deviceSalt(): string {
  const folder = defaultConfigDirectory();
  const path = join(folder, 'revision-salt');
  const known = saltAt(path) || unstored.get(path);
  if (known) return known;
  const salt = randomUuid();
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(path, `${salt}\n`, { flag: 'wx', mode: 0o600 });
    return salt;
  } catch {
    const stored = saltAt(path); // another process was faster
    if (!stored) unstored.set(path, salt);
    return stored || salt;
  }
}

function saltAt(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim();
  } catch {
    return '';
  }
}
