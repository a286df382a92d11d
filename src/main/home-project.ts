import { existsSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { programFolder } from '../version.ts';

/** The project that is open without anyone choosing one: "Qiv" among the person's documents, or beside them. */
export function ensureHomeProject(home = homedir(), program = programFolder): string {
  const places = [
    join(documentsFolderOf(home), 'Qiv'),
    join(home, 'Qiv'),
    join(home, 'Qiv models'),
  ];
  const existing = places.find((place) => existsSync(place) && mayHoldModels(place, program));
  return existing ?? makeFirst(places);
}

/** A program of one file may have that name, and so may the folder of this one, also in another case. */
function mayHoldModels(place: string, program: string): boolean {
  const found = statSync(place, { bigint: true });
  const { dev, ino } = statSync(program, { bigint: true });
  return found.isDirectory() && !(found.dev === dev && found.ino === ino);
}

/** There may be no folder for documents, or nothing may be written there. */
function makeFirst([place, ...others]: readonly string[]): string {
  try {
    mkdirSync(place!);
    return place!;
  } catch (error) {
    if (others.length === 0) throw error;
    return makeFirst(others);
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
