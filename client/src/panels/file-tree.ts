import { isAtOrBelow, joinRootedPath, type Unsubscribe } from '@zorlen/core';
import { isNotFoundError } from '@zorlen/filesystem/client';
import type { DirectoryEntry, EntryKind } from '@zorlen/types';
import { element } from '../element.ts';
import type { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';

export interface FileTree {
  /** Marks the file whose text is shown. */
  showOpen(path: string): void;
  /** Marks the file whose picture is shown. */
  showModel(path: string): void;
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
  readonly kind: EntryKind;
  readonly element: HTMLElement;
  /** Stops following what the row shows. */
  readonly end?: Unsubscribe;
}

/** A longer list gets a fixed height, or each change beside it would have all its rows measured. */
const SHORT_LIST = 200;

const TYPING_MILLISECONDS = 1000; // between the letters of a name

const inOrder = new Intl.Collator(undefined, { numeric: true });

/** Lists a project's files, each folder once it is opened. */
export function createFileTree(
  place: HTMLElement,
  { project, onOpen, whenEmpty }: FileTreeOptions,
): FileTree {
  let open = '';
  let model = '';
  let kinds: readonly string[] = [];

  const markFile = (button: HTMLElement) => {
    const path = button.title;
    button.ariaCurrent = path === open ? 'true' : null;
    button.classList.toggle('pictured', path === model);
    button.classList.toggle(
      'model',
      kinds.some((kind) => path.endsWith(`.${kind}`)),
    );
  };
  const markFiles = () => place.querySelectorAll<HTMLElement>('.file').forEach(markFile);
  const reveal = () => place.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' });

  const createFile = (path: string, name: string): Row => {
    const properties = { type: 'button', className: 'file', title: path, tabIndex: -1 } as const;
    const button = element('button', properties, name);
    button.addEventListener('click', () => onOpen(path));
    markFile(button);
    return { kind: 'file', element: element('li', {}, button) };
  };

  const createFolder = (path: string, name: string): Row => {
    const list = element('ul');
    const summary = element('summary', { title: path, tabIndex: -1 }, name);
    const details = element('details', {}, summary, list);
    let end: Unsubscribe | undefined;
    details.addEventListener('toggle', () => {
      end?.();
      end = details.open ? followFolder(path, list) : undefined;
    });
    details.open = isAtOrBelow(open, path);
    return { kind: 'dir', element: element('li', {}, details), end: () => end?.() };
  };

  const followFolder = (folder: string, list: HTMLElement): Unsubscribe => {
    let rows = new Map<string, Row>();
    const readFolder = async () => {
      const files = await project.files;
      const before = rows;
      rows = new Map(
        visible(await files.readdirEntries(folder)).map(({ name, kind }) => {
          const path = joinRootedPath(folder, name);
          const known = before.get(path);
          if (known?.kind === kind) return [path, known];
          return [path, kind === 'dir' ? createFolder(path, name) : createFile(path, name)];
        }),
      );
      for (const [path, row] of before) if (rows.get(path) !== row) row.end?.();
      arrange(
        list,
        Array.from(rows.values(), (row) => row.element),
      );
      if (rows.has(open) && !before.has(open)) reveal();
      if (folder === '' && rows.size === 0) list.append(whenEmpty());
      place.classList.toggle('long', place.querySelectorAll('li').length > SHORT_LIST);
    };
    const endFollowing = project.follow(
      folder,
      () =>
        readFolder().catch((error: unknown) => {
          const problem = isNotFoundError(error)
            ? 'This folder isn’t there any more.'
            : `This folder can’t be read. ${reasonOf(error)}`;
          list.replaceChildren(element('li', { className: 'problem' }, problem));
        }),
      // Saving a file changes nothing here, and a folder may have thousands of them.
      (event) => event.type !== 'change' || !rows.has(event.path),
    );
    return () => {
      endFollowing();
      for (const { end } of rows.values()) end?.();
    };
  };

  const root = element('ul');
  place.replaceChildren(root);
  place.addEventListener('keydown', moveFocus);
  findByTyping(place);
  takeOneTabStop(place);
  followFolder('', root);
  return {
    showOpen(path) {
      open = path;
      markFiles();
      for (const summary of place.querySelectorAll('summary')) {
        if (isAtOrBelow(path, summary.title))
          (summary.parentElement as HTMLDetailsElement).open = true;
      }
      reveal();
    },
    showModel(path) {
      model = path;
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

/** Leaves what is in its place, as there may be thousands. */
function arrange(list: HTMLElement, items: readonly Element[]): void {
  const wanted = new Set(items);
  for (const item of Array.from(list.children)) if (!wanted.has(item)) item.remove();
  let next = list.firstElementChild;
  for (const item of items) {
    if (item === next) next = next.nextElementSibling;
    else list.insertBefore(item, next);
  }
}

/** With the arrow keys, as in other lists of files: up and down, into folders and out of them. */
function moveFocus(event: KeyboardEvent): void {
  const list = event.currentTarget as HTMLElement;
  const row = event.target as HTMLElement;
  const folder = row.matches('summary') ? (row.parentElement as HTMLDetailsElement) : undefined;
  const goBy = (step: number) => {
    const rows = reachableRows(list);
    rows[rows.indexOf(row) + step]?.focus();
  };
  const moves: Record<string, () => void> = {
    Home: () => reachableRows(list)[0]?.focus(),
    End: () => reachableRows(list).at(-1)!.focus(),
    ArrowDown: () => goBy(1),
    ArrowUp: () => goBy(-1),
    ArrowRight() {
      if (folder) folder.open = true;
    },
    ArrowLeft() {
      if (folder?.open) folder.open = false;
      else row.closest('ul')!.closest('details')?.querySelector('summary')!.focus();
    },
  };
  const move = moves[event.key];
  if (!move) return;
  event.preventDefault();
  move();
}

/** The first letters of a name lead to its row, as in other lists of files. */
function findByTyping(list: HTMLElement): void {
  let typed = '';
  let typedAt = -Infinity;
  list.addEventListener('keydown', (event) => {
    const { key, timeStamp, ctrlKey, metaKey, altKey } = event;
    if (!/^\S$/u.test(key) || ctrlKey || metaKey || altKey) return;
    const isNew = timeStamp - typedAt > TYPING_MILLISECONDS;
    typed = (isNew ? '' : typed) + key.toLowerCase();
    typedAt = timeStamp;
    const rows = reachableRows(list);
    const next = rows.indexOf(event.target as HTMLElement) + (isNew ? 1 : 0);
    const inTurn = [...rows.slice(next), ...rows.slice(0, next)];
    inTurn.find((row) => row.textContent.toLowerCase().startsWith(typed))?.focus();
  });
}

/** However many files there are, the Tab key stops once, at the open one. The arrow keys lead on from there. */
function takeOneTabStop(list: HTMLElement): void {
  list.tabIndex = 0;
  list.addEventListener('focusin', ({ target }) => {
    if (target !== list) list.tabIndex = -1; // or Shift+Tab would lead back here
    else if (list.matches(':focus-visible')) {
      const rows = reachableRows(list);
      (rows.find((row) => row.ariaCurrent) ?? rows[0])?.focus();
    }
  });
  list.addEventListener('focusout', () => (list.tabIndex = 0));
}

function reachableRows(list: HTMLElement): HTMLElement[] {
  const rows = Array.from(list.querySelectorAll<HTMLElement>('summary, button'));
  return rows.filter((row) => row.checkVisibility());
}
