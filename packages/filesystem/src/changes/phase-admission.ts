import { parentPathOf } from '@zorlen/core';
import type { BatchEntry } from '@zorlen/types';

/** A path that an entry works on. Equal paths in different spaces never race. */
export interface Occupancy {
  readonly space: string;
  readonly path: string;
  /** "mkdir" creates ancestors too, so it gets along with others that need them. */
  readonly kind: 'write' | 'append' | 'mkdir' | 'destructive';
}

export type Footprint = readonly Occupancy[];

export function occupancyOf(entry: BatchEntry, space: string, targetSpace = space): Footprint {
  switch (entry.op) {
    case 'write':
    case 'append':
      return [{ space, path: entry.path, kind: entry.op }];
    case 'mkdir':
      return [{ space, path: entry.path, kind: entry.recursive ? 'mkdir' : 'write' }];
    case 'delete':
      return [{ space, path: entry.path, kind: 'destructive' }];
    case 'move':
      return [
        { space, path: entry.from, kind: 'destructive' },
        { space: targetSpace, path: entry.to, kind: 'destructive' },
      ];
  }
}

/** Decides which entries may run at the same time: no two that could meet at, above or below a path. */
export class PhaseAdmission {
  readonly #admitted = new Map<string, Occupancy['kind']>();
  /** For every folder above an admitted path: whether destructive work lies below it. */
  readonly #above = new Map<string, boolean>();

  /** The first path that keeps an entry out of the phase; nothing when it may join. */
  conflict(footprint: Footprint): string | undefined {
    return footprint.find((occupancy) => !this.#mayJoin(occupancy))?.path;
  }

  admit(footprint: Footprint): void {
    for (const occupancy of footprint) {
      const { space, path, kind } = occupancy;
      this.#admitted.set(keyOf(space, path), kind);
      for (const folder of foldersAbove(path)) {
        const key = keyOf(space, folder);
        this.#above.set(key, kind === 'destructive' || this.#above.get(key) === true);
      }
    }
  }

  #mayJoin({ space, path, kind }: Occupancy): boolean {
    const here = this.#admitted.get(keyOf(space, path));
    if (here && !(here === 'append' && kind === 'append')) return false;

    const destructiveBelow = this.#above.get(keyOf(space, path));
    if (destructiveBelow !== undefined && (kind !== 'mkdir' || destructiveBelow)) return false;

    return foldersAbove(path).every((folder) => {
      const above = this.#admitted.get(keyOf(space, folder));
      return above === undefined || (above === 'mkdir' && kind !== 'destructive');
    });
  }
}

function keyOf(space: string, path: string): string {
  return `${space}\0${foldPath(path)}`;
}

/** Names that differ only in letter case or in the form of their accents are one file on many disks. */
export function foldPath(path: string): string {
  return path.normalize().toLowerCase();
}

function foldersAbove(path: string): string[] {
  const folders: string[] = [];
  for (let folder = path; folder !== ''; folders.push(folder)) folder = parentPathOf(folder);
  return folders;
}
