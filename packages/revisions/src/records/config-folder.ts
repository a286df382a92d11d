import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir, userInfo } from 'node:os';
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

/** The values that could not be stored, by their paths. */
const unstored = new Map<string, string>();

/** A value of this computer's own. Ids that are made with it tell nobody else who somebody is. */
export function deviceSalt(): string {
  return keptValue('revision-salt', randomUuid);
}

/** What the account was called at first. Its home folder may since have been copied to one with another name. */
export function firstAccountName(): string {
  return keptValue('revision-account', () => userInfo().username);
}

/** What stands in a file of the configuration folder. Whoever asks first writes it there for good. */
function keptValue(name: string, make: () => string): string {
  const folder = defaultConfigDirectory();
  const path = join(folder, name);
  const known = valueAt(path) || unstored.get(path);
  if (known) return known;
  const value = make();
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(path, `${value}\n`, { flag: 'wx', mode: 0o600 });
    return value;
  } catch {
    const stored = valueAt(path); // another process was faster
    if (!stored) unstored.set(path, value);
    return stored || value;
  }
}

function valueAt(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim();
  } catch {
    return '';
  }
}
