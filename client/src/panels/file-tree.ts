import { isAtOrBelow, joinRootedPath, messageOf, type Unsubscribe } from '@zorlen/core';
import type { DirectoryEntry } from '@zorlen/types';
import { element } from '../element.ts';
import type { Project } from '../project/project.ts';

export interface FileTree {
  /** Marks the file as the open one. */
  showOpen(path: string): void;
  /** Tells models by their extensions from other files. */
  showKinds(extensions: readonly string[]): void;
}

export interface FileTreeOptions {
  readonly project: Project;
  onOpen(path: string): void;
  /** What to show in place of a project's files when there are none. */
  whenEmpty(): Node;
}

interface Row {
  readonly element: HTMLElement;
  /** Stops following what the row shows. */
  readonly end?: Unsubscribe;
}

const inOrder = new Intl.Collator(undefined, { numeric: true });

/** Lists a project's files, each folder once it is opened. */
export function createFileTree(
  place: HTMLElement,
  { project, onOpen, whenEmpty }: FileTreeOptions,
): FileTree {
  let open = '';
  let kinds: readonly string[] = [];

  const markFile = (button: HTMLElement) => {
    const path = button.title;
    button.ariaCurrent = path === open ? 'true' : null;
    button.classList.toggle(
      'model',
      kinds.some((kind) => path.endsWith(`.${kind}`)),
    );
  };
  const markFiles = () => place.querySelectorAll('button').forEach(markFile);

  const createFile = (path: string, name: string): Row => {
    const button = element('button', { type: 'button', title: path }, name);
    button.addEventListener('click', () => onOpen(path));
    markFile(button);
    return { element: element('li', {}, button) };
  };

  const createFolder = (path: string, name: string): Row => {
    const list = element('ul');
    const details = element('details', {}, element('summary', {}, name), list);
    let end: Unsubscribe | undefined;
    details.addEventListener('toggle', () => {
      end?.();
      end = details.open ? followFolder(path, list) : undefined;
    });
    details.open = isAtOrBelow(open, path);
    return { element: element('li', {}, details), end: () => end?.() };
  };

  const followFolder = (folder: string, list: HTMLElement): Unsubscribe => {
    let rows = new Map<string, Row>();
    const endFollowing = project.follow(folder, async () => {
      try {
        const files = await project.files;
        const entries = await files.readdirEntries(folder);
        const before = rows;
        rows = new Map(
          visible(entries).map(({ name, kind }) => {
            const path = joinRootedPath(folder, name);
            const create = kind === 'dir' ? createFolder : createFile;
            return [`${kind} ${name}`, before.get(`${kind} ${name}`) ?? create(path, name)];
          }),
        );
        for (const [key, row] of before) if (!rows.has(key)) row.end?.();
        list.replaceChildren(...Array.from(rows.values(), (row) => row.element));
        if (folder === '' && rows.size === 0) list.replaceChildren(whenEmpty());
      } catch (error) {
        const problem = `This folder can’t be read. ${messageOf(error)}`;
        list.replaceChildren(element('li', { className: 'problem' }, problem));
      }
    });
    return () => {
      endFollowing();
      for (const { end } of rows.values()) end?.();
    };
  };

  const root = element('ul');
  place.replaceChildren(root);
  place.addEventListener('keydown', moveFocus);
  followFolder('', root);
  return {
    showOpen(path) {
      open = path;
      markFiles();
    },
    showKinds(extensions) {
      kinds = extensions;
      markFiles();
    },
  };
}

/** Folders first. What the person's own tools keep beside the files stays out of the way. */
function visible(entries: readonly DirectoryEntry[]): DirectoryEntry[] {
  return entries
    .filter(({ name }) => !name.startsWith('.'))
    .toSorted((a, b) => a.kind.localeCompare(b.kind) || inOrder.compare(a.name, b.name));
}

/** With the arrow keys, as in other lists of files. */
function moveFocus(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const list = event.currentTarget as HTMLElement;
  const rows = Array.from(list.querySelectorAll<HTMLElement>('summary, button'));
  const reachable = rows.filter((row) => row.checkVisibility());
  reachable[reachable.indexOf(event.target as HTMLElement) + step]?.focus();
}
