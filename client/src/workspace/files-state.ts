import { computed, signal, type ReadonlySignal } from '@preact/signals';
import {
  isAtOrBelow,
  isNotFoundError,
  joinRootedPath,
  parentPathOf,
  Topic,
  type Unsubscribe,
} from '@zorlen/core';
import { projectIdentityPath } from '@zorlen/project';
import type { DirectoryEntry, WatchEvent } from '@zorlen/types';
import type { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';

export interface FileRow {
  readonly kind: 'file' | 'folder' | 'problem';
  /** A problem has the path of its folder, with "/?" after it. */
  readonly path: string;
  readonly name: string;
  /** How many folders the file is in. */
  readonly depth: number;
  readonly isOpen?: boolean;
}

type Listing = readonly DirectoryEntry[] | { readonly problem: string };

const inOrder = new Intl.Collator(undefined, { numeric: true });

const TYPING_MILLISECONDS = 1000; // between the letters of a name

/** A project's files as a list, in which folders are opened and closed. */
export class FilesState {
  /** All rows that can be seen by scrolling. Undefined before the project's folder has been read. */
  readonly rows: ReadonlySignal<readonly FileRow[] | undefined>;
  /** The row that the keyboard acts on. */
  readonly focused = signal('');
  /** Tells the path of each listed file that was saved, by whichever program. */
  readonly saves = new Topic<string>({ name: 'file-saves' });
  readonly #project: Pick<Project, 'follow' | 'files' | 'root'>;
  readonly #listings = signal<ReadonlyMap<string, Listing>>(new Map());
  readonly #followed = new Map<string, Unsubscribe>();
  #typed = { text: '', at: -Infinity };

  constructor(project: Pick<Project, 'follow' | 'files' | 'root'>) {
    this.#project = project;
    this.rows = computed(() => (this.#listings.value.has('') ? this.#rowsOf('', 0) : undefined));
    this.#openFolder('');
  }

  toggle(folder: string): void {
    if (!this.#followed.has(folder)) return this.#openFolder(folder);
    for (const [path, leave] of this.#followed) {
      if (!isAtOrBelow(path, folder)) continue;
      leave();
      this.#followed.delete(path);
    }
    this.#list((listings) => {
      for (const path of listings.keys()) if (isAtOrBelow(path, folder)) listings.delete(path);
    });
  }

  /** Opens the folders that a file is in, and gives it the focus of the keyboard. */
  reveal(path: string): void {
    for (let folder = parentPathOf(path); folder !== ''; folder = parentPathOf(folder)) {
      if (!this.#followed.has(folder)) this.#openFolder(folder);
    }
    this.focused.value = path;
  }

  /** Moves through the list as in others: up and down, into folders and out of them. */
  move(key: string): boolean {
    const rows = this.rows.value ?? [];
    const index = rows.findIndex(({ path }) => path === this.focused.value);
    const row = rows[index];
    const goTo = (next: FileRow | undefined) => {
      if (next) this.focused.value = next.path;
    };
    const moves: Record<string, () => void> = {
      Home: () => goTo(rows[0]),
      End: () => goTo(rows.at(-1)),
      ArrowDown: () => goTo(rows[index + 1]),
      ArrowUp: () => goTo(rows[Math.max(0, index - 1)]),
      ArrowRight: () => {
        if (row?.kind !== 'folder') return;
        if (row.isOpen) goTo(rows[index + 1]);
        else this.toggle(row.path);
      },
      ArrowLeft: () => {
        if (row?.isOpen) this.toggle(row.path);
        else if (row) goTo(rows.find(({ path }) => path === parentPathOf(row.path)));
      },
    };
    moves[key]?.();
    return key in moves;
  }

  /** Finds the row whose name begins with the letters that were typed last. */
  find(letter: string, at: number): void {
    const isNew = at - this.#typed.at > TYPING_MILLISECONDS;
    const text = (isNew ? '' : this.#typed.text) + letter.toLowerCase();
    this.#typed = { text, at };
    const rows = this.rows.value ?? [];
    const next = rows.findIndex(({ path }) => path === this.focused.value) + (isNew ? 1 : 0);
    const inTurn = [...rows.slice(next), ...rows.slice(0, next)];
    const found = inTurn.find(({ name }) => name.toLowerCase().startsWith(text));
    if (found) this.focused.value = found.path;
  }

  #openFolder(folder: string): void {
    let known = new Set<string>();
    const read = async () => {
      const listing = await this.#read(folder);
      if (!this.#followed.has(folder)) return;
      known = new Set(
        'problem' in listing ? [] : listing.map(({ name }) => joinRootedPath(folder, name)),
      );
      this.#list((listings) => listings.set(folder, listing));
      const gone = this.#followed
        .keys()
        .filter((path) => parentPathOf(path) === folder && path !== '' && !known.has(path));
      for (const path of Array.from(gone)) this.toggle(path);
    };
    const isNews = (event: WatchEvent) => {
      if (event.type !== 'change' || !known.has(event.path)) return true;
      this.saves.emit(event.path);
      return false; // the list stays as it is, and the folder may have thousands of files
    };
    this.#followed.set(folder, this.#project.follow(folder, read, isNews));
  }

  async #read(folder: string): Promise<Listing> {
    try {
      const files = await this.#project.files;
      return visible(await files.readdirEntries(folder));
    } catch (error) {
      const { root } = this.#project;
      const isGone = isNotFoundError(error);
      if (folder === '' && isGone) {
        // The list of projects may have come from another computer, where the person's folder was called differently.
        return {
          problem: `There is no folder ${root}. Is its drive connected? If the project was moved, choose its folder by “Open …”.`,
        };
      }
      return {
        problem: isGone
          ? 'This folder isn’t there any more.'
          : `${folder === '' ? root : 'This folder'} can’t be read. ${reasonOf(error)}`,
      };
    }
  }

  #list(change: (listings: Map<string, Listing>) => void): void {
    const listings = new Map(this.#listings.value);
    change(listings);
    this.#listings.value = listings;
  }

  #rowsOf(folder: string, depth: number): FileRow[] {
    const listing = this.#listings.value.get(folder) ?? [];
    if ('problem' in listing) {
      return [{ kind: 'problem', path: `${folder}/?`, name: listing.problem, depth }];
    }
    return listing.flatMap(({ name, kind }): FileRow[] => {
      const path = joinRootedPath(folder, name);
      if (kind !== 'dir') return [{ kind: 'file', path, name, depth }];
      const isOpen = this.#listings.value.has(path);
      const row = { kind: 'folder', path, name, depth, isOpen } as const;
      return isOpen ? [row, ...this.#rowsOf(path, depth + 1)] : [row];
    });
  }
}

/** Folders first. What Qiv and other tools keep beside the person's files stays out of the way. */
function visible(entries: readonly DirectoryEntry[]): DirectoryEntry[] {
  return entries
    .filter(({ name }) => !name.startsWith('.') && name !== projectIdentityPath)
    .toSorted((a, b) => a.kind.localeCompare(b.kind) || inOrder.compare(a.name, b.name));
}
