import { assertRootedPath, CodedError } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import {
  defaultLayout,
  openTab,
  removeTab,
  tabGroupsOf,
  workbenchLayoutCodec,
  workbenchPaths,
  type LayoutNode,
  type LayoutTab,
  type TabGroup,
} from '@zorlen/workbench';

interface TabName {
  readonly kind: 'file' | 'model' | 'view';
  /** A path, or the id of a view. */
  readonly target: string;
}

export interface TabChanges {
  readonly open: readonly TabName[];
  readonly close: readonly TabName[];
}

/** How often tabs are moved in a window that the person arranges at the same time. */
const ATTEMPTS = 5;

export type OpenTab = {
  readonly kind: LayoutTab['kind'];
  /** Nothing for the main view, which shows one model after the other. */
  readonly target?: string;
  /** Whether it is in front of the tabs in the same place. */
  readonly isShown: boolean;
};

/** Moves tabs in the record that open windows follow. Returns all that are open then. */
export async function arrangeTabs(changes: TabChanges, files: ToolFileSystem): Promise<OpenTab[]> {
  const path = workbenchPaths.layout;
  const isMoved = changes.open.length + changes.close.length > 0;
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    const bytes = (await files.exists(path)) ? await files.readBinaryFile(path) : null;
    const root = arranged(bytes ? layoutIn(bytes) : defaultLayout, changes);
    if (!isMoved) return tabsIn(root);
    const { status } = await files.writeFileChecked({
      path,
      data: workbenchLayoutCodec.write({ version: 1, root }),
      preconditions: [{ path, expected: bytes }],
    });
    if (status !== 'conflict') return tabsIn(root);
  }
  throw new CodedError('ioError', 'The person is moving the tabs right now.');
}

function tabsIn(layout: LayoutNode): OpenTab[] {
  return tabGroupsOf(layout).flatMap(({ tabs, active }) =>
    tabs.map((tab, index) => {
      const target = tab.kind === 'file' || tab.kind === 'model' ? tab.path : tab.id;
      const isShown = index === (active ?? 0);
      return { kind: tab.kind, ...(target !== undefined && { target }), isShown };
    }),
  );
}

function layoutIn(bytes: Uint8Array): LayoutNode {
  const read = workbenchLayoutCodec.read(bytes);
  if (read.status === 'current') return read.record.root;
  throw new CodedError('invalidRecord', `The tabs can't be moved. ${read.message}`);
}

function arranged(layout: LayoutNode, { open, close }: TabChanges): LayoutNode {
  let root = layout;
  for (const name of close) root = removeTab(root, tabOf(name)) ?? root;
  for (const name of open) root = openTab(root, tabOf(name), groupOfKind(root, name.kind));
  return root;
}

function tabOf({ kind, target }: TabName): LayoutTab {
  return kind === 'view' ? { kind, id: target } : { kind, path: assertRootedPath(target) };
}

/** Pictures belong to pictures and texts to texts, so that nothing covers the list of files. */
function groupOfKind(layout: LayoutNode, kind: TabName['kind']): TabGroup | undefined {
  const isAlike = (other: LayoutTab) => (other.kind === 'file') === (kind === 'file');
  return tabGroupsOf(layout).find(({ tabs }) =>
    tabs.some((other) => other.kind !== 'panel' && isAlike(other)),
  );
}
