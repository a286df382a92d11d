import {
  tabGroupsOf,
  tabKey,
  type LayoutNode,
  type LayoutSplit,
  type LayoutTab,
  type TabGroup,
} from '@zorlen/workbench';
import { Orientation, type SerializedDockview } from 'dockview';
import { isProgram } from '../program/names.ts';

// The library keeps sizes in pixels and has each split stand across the one that it is in. The record has shares and
// names the direction of each split.

type Grid = SerializedDockview['grid'];
type GridNode = Grid['root'];
type Group = Extract<GridNode['data'], { readonly views: unknown }>;

/** What the library needs to know of a tab. */
export type TabState = SerializedDockview['panels'][string];

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** The layout as the library reads it. Groups without tabs are left out. */
export function toDockview(
  layout: LayoutNode,
  { width, height }: Size,
  stateOf: (tab: LayoutTab) => TabState,
): SerializedDockview {
  const panels: SerializedDockview['panels'] = {};
  let groups = 0;

  const toGroup = ({ tabs, active = 0 }: TabGroup, size: number): GridNode => {
    const states = tabs.map(stateOf);
    for (const state of states) panels[state.id] = state;
    groups += 1;
    const views = states.map(({ id }) => id);
    const activeView = (views[active] ?? views[0])!;
    return { type: 'leaf', data: { id: `group-${groups}`, views, activeView }, size };
  };
  const toNode = (node: LayoutNode, own: number, across: number): GridNode => {
    if ('tabs' in node) return toGroup(node, own);
    const data = sharesOf(node).map(([child, share]) => toNode(child, across * share, own));
    return { type: 'branch', data, size: own };
  };

  const root = simplify(layout) ?? { tabs: [] };
  const split: LayoutSplit = 'tabs' in root ? { direction: 'row', children: [root] } : root;
  const isRow = split.direction === 'row';
  const grid: Grid = {
    root:
      'tabs' in root && root.tabs.length === 0
        ? { type: 'branch', data: [], size: height }
        : toNode(split, isRow ? height : width, isRow ? width : height),
    width,
    height,
    orientation: isRow ? Orientation.HORIZONTAL : Orientation.VERTICAL,
  };
  return { grid, panels };
}

/** The layout as it is recorded. */
export function fromDockview(
  { grid }: SerializedDockview,
  tabOf: (id: string) => LayoutTab,
): LayoutNode {
  const fromNode = (node: GridNode, isRow: boolean, size?: number): LayoutNode => {
    const place = size === undefined ? {} : { size };
    if (!Array.isArray(node.data)) {
      const { views, activeView } = node.data as Group;
      return { tabs: views.map(tabOf), active: Math.max(0, views.indexOf(activeView!)), ...place };
    }
    const { data } = node;
    const total = data.reduce((sum, child) => sum + (child.size ?? 0), 0) || 1;
    const children = data.map((child) =>
      fromNode(child, !isRow, Math.round(((child.size ?? 0) / total) * 1000) / 1000),
    );
    return { direction: isRow ? 'row' : 'column', children, ...place };
  };
  const layout = fromNode(grid.root, grid.orientation === Orientation.HORIZONTAL);
  return simplify(layout) ?? { tabs: [] };
}

/** A narrow window has no room for three places beside each other. A small one is so low as well that it has two. */
export type FoldedForm = 'narrow' | 'small';

/**
 * Arranges the tabs of such a window: pictures above or on the left, texts below or on the right. The active tab stays in
 * front, and of several views that were seen the one that was used last.
 */
export function fold(
  layout: LayoutNode,
  form: FoldedForm,
  active?: LayoutTab,
  view?: LayoutTab,
): LayoutNode {
  const places = Map.groupBy(
    tabGroupsOf(layout).flatMap(({ tabs }) => tabs),
    foldedPlaceOf,
  );
  const seen = new Set(seenTabsOf(layout));
  const isSame = (tab: LayoutTab, other?: LayoutTab) =>
    other !== undefined && tabKey(tab) === tabKey(other);
  const isActive = (tab: LayoutTab) => isSame(tab, active);
  const isFile = ({ kind }: LayoutTab) => kind === 'file';
  const isSeen = (tab: LayoutTab) => seen.has(tab);
  const isSeenView = (tab: LayoutTab) => isSame(tab, view) && isSeen(tab);
  const isSeenFile = (tab: LayoutTab) => isFile(tab) && isSeen(tab);
  /** Puts a tab of the first kind that there is in front. */
  const groupAt = (
    at: readonly FoldedPlace[],
    size: number,
    ...kinds: ((tab: LayoutTab) => boolean)[]
  ) => {
    const tabs = at.flatMap((place) => places.get(place) ?? []);
    const front = kinds.map((isOfKind) => tabs.findIndex(isOfKind)).find((index) => index !== -1);
    return { tabs, active: front ?? 0, size };
  };
  const pictures = [isActive, isSeenView, isSeen];
  const texts = [isActive, isSeenFile, isFile, isSeen];
  if (form === 'small') {
    return {
      direction: 'row',
      children: [groupAt(left, 0.5, ...pictures), groupAt(right, 0.5, ...texts)],
    };
  }
  return {
    direction: 'column',
    children: [
      {
        direction: 'row',
        size: 0.55,
        children: [
          groupAt(['pictures'], shares.pictures, ...pictures),
          groupAt(['parameters'], shares.parameters),
        ],
      },
      {
        direction: 'row',
        size: 0.45,
        children: [groupAt(['files'], shares.files), groupAt(['texts'], shares.texts, ...texts)],
      },
    ],
  };
}

/** The tabs in front of their groups. */
export function seenTabsOf(layout: LayoutNode): LayoutTab[] {
  return tabGroupsOf(layout).flatMap(({ tabs, active = 0 }) => tabs[active] ?? []);
}

type FoldedPlace = 'pictures' | 'parameters' | 'files' | 'texts';

/** What each place of a narrow window takes of its row. */
const shares: Readonly<Record<FoldedPlace, number>> = {
  pictures: 0.62,
  parameters: 0.38,
  files: 0.33,
  texts: 0.67,
};

/** The places that are one in a small window. */
const left: readonly FoldedPlace[] = ['pictures', 'parameters'];
const right: readonly FoldedPlace[] = ['files', 'texts'];

/** The place that a tab shares with others in a narrow window. */
function foldedPlaceOf(tab: LayoutTab): FoldedPlace {
  if (isPicture(tab)) return 'pictures';
  if (tab.kind !== 'panel') return 'texts';
  // The history and the branches, which they follow, stay in sight.
  if (tab.id === 'earlier' || tab.id === 'other-branch') return 'pictures';
  return tab.id === 'parameters' || tab.id === 'files' ? tab.id : 'texts';
}

/** Programs for machines are files whose toolpaths are drawn. */
export function isPicture(tab: LayoutTab): boolean {
  return tab.kind === 'file' ? isProgram(tab.path) : isView(tab);
}

/** Whether the tab shows a model. */
export function isView({ kind }: LayoutTab): boolean {
  return kind === 'model' || kind === 'view';
}

/** Where a tab goes, by one that is open. */
export interface TabPlace {
  readonly beside: LayoutTab;
  readonly direction: 'within' | 'left' | 'right' | 'above' | 'below';
  /** How much the tab takes of the place that was the other one's. */
  readonly share?: number;
}

/** Where a tab goes in a window that has no room for further groups. */
export function foldedPlaceFor(
  tab: LayoutTab,
  form: FoldedForm,
  open: readonly LayoutTab[],
): TabPlace | undefined {
  const at = (...places: readonly FoldedPlace[]) =>
    open.findLast((other) => places.includes(foldedPlaceOf(other)));
  const place = foldedPlaceOf(tab);
  const isLeft = left.includes(place);
  const alike = form === 'narrow' ? at(place) : at(...(isLeft ? left : right));
  if (alike) return { beside: alike, direction: 'within' };
  if (form === 'small') {
    const [beside] = open;
    return beside && { beside, direction: isLeft ? 'left' : 'right' };
  }
  const neighbours = {
    pictures: [at('parameters'), 'left'],
    parameters: [at('pictures'), 'right'],
    files: [at('texts'), 'left'],
    texts: [at('files'), 'right'],
  } as const;
  const [beside, direction] = neighbours[place];
  return beside && { beside, direction, share: shares[place] };
}

/** What a tab at the right edge takes of the window. */
export const EDGE_SHARE = 0.26;

/** The layout with a tab more. Without a place, the tab goes to the right edge. */
export function insertTab(
  layout: LayoutNode,
  tab: LayoutTab,
  place: TabPlace | undefined,
): LayoutNode {
  const added = { tabs: [tab], active: 0 };
  const insert = (node: LayoutNode): LayoutNode => {
    if (!('tabs' in node)) return { ...node, children: node.children.map(insert) };
    const { beside, direction, share = 0.5 } = place!;
    if (!node.tabs.some((other) => tabKey(other) === tabKey(beside))) return node;
    if (direction === 'within') {
      return { ...node, tabs: [...node.tabs, tab], active: node.tabs.length };
    }
    const parts = [
      { ...node, size: 1 - share },
      { ...added, size: share },
    ];
    const isBefore = direction === 'left' || direction === 'above';
    return {
      direction: direction === 'left' || direction === 'right' ? 'row' : 'column',
      children: isBefore ? parts.toReversed() : parts,
      size: node.size,
    };
  };
  if (place) return insert(layout);
  const children = [
    { ...layout, size: 1 - EDGE_SHARE },
    { ...added, size: EDGE_SHARE },
  ];
  return { direction: 'row', children };
}

/** Leaves out what holds no tabs, and joins splits that go the same way. Gives nothing when nothing is left. */
function simplify(node: LayoutNode): LayoutNode | undefined {
  if ('tabs' in node) return node.tabs.length > 0 ? node : undefined;
  const children = sharesOf(node).flatMap(([child, share]): LayoutNode[] => {
    const simple = simplify(child);
    if (!simple) return [];
    if ('tabs' in simple || simple.direction !== node.direction)
      return [{ ...simple, size: share }];
    return sharesOf(simple).map(([inner, part]) => ({ ...inner, size: share * part }));
  });
  const [only] = children;
  if (children.length > 1) return { ...node, children };
  return only && { ...only, size: node.size };
}

/** Each child with its share of the place, all of them together 1. */
function sharesOf({ children }: LayoutSplit): [child: LayoutNode, share: number][] {
  const given = children.map(({ size }) => size || 1 / children.length);
  const total = given.reduce((sum, share) => sum + share, 0);
  return children.map((child, index) => [child, given[index]! / total]);
}
