import type { LayoutNode, LayoutTab, TabGroup } from './layout-record.ts';

/** A key that all tabs of the same thing share. */
export function tabKey(tab: LayoutTab): string {
  switch (tab.kind) {
    case 'file':
      return `file:${tab.path}`;
    case 'model':
      return tab.path === undefined ? 'model' : `model:${tab.path}`;
    default:
      return `${tab.kind}:${tab.id}`;
  }
}

export function tabGroupsOf(node: LayoutNode): TabGroup[] {
  return 'tabs' in node ? [node] : node.children.flatMap(tabGroupsOf);
}

/** Shows a tab where it is already, or else as the last one of the group, which is the first unless one is given. */
export function openTab(
  layout: LayoutNode,
  tab: LayoutTab,
  home: TabGroup | undefined = tabGroupsOf(layout)[0],
): LayoutNode {
  const key = tabKey(tab);
  const groups = tabGroupsOf(layout);
  const place = groups.find(({ tabs }) => tabs.some((other) => tabKey(other) === key)) ?? home;
  return mapGroups(layout, (group) => {
    if (group !== place) return group;
    const index = group.tabs.findIndex((other) => tabKey(other) === key);
    if (index === -1) return { ...group, tabs: [...group.tabs, tab], active: group.tabs.length };
    const known = group.tabs[index]!;
    const shown = tab.kind === 'file' ? { ...known, ...tab } : known;
    return { ...group, tabs: group.tabs.with(index, shown), active: index };
  });
}

/** Takes a tab out of every group. Gives nothing when there was none. */
export function removeTab(layout: LayoutNode, tab: LayoutTab): LayoutNode | undefined {
  const key = tabKey(tab);
  let isRemoved = false;
  const rest = mapGroups(layout, (group) => {
    const index = group.tabs.findIndex((other) => tabKey(other) === key);
    if (index === -1) return group;
    isRemoved = true;
    const tabs = group.tabs.toSpliced(index, 1);
    return { ...group, tabs, active: activeWithout(index, group.active, tabs.length) };
  });
  return isRemoved ? rest : undefined;
}

/** Puts a tab in the place of another one. */
export function replaceTab(layout: LayoutNode, former: LayoutTab, tab: LayoutTab): LayoutNode {
  const isFormer = (other: LayoutTab) => tabKey(other) === tabKey(former);
  return mapGroups(layout, (group) => ({
    ...group,
    tabs: group.tabs.map((other) => (isFormer(other) ? tab : other)),
  }));
}

function activeWithout(removed: number, active: number | undefined, left: number) {
  if (active === undefined || left === 0) return undefined;
  return removed < active ? active - 1 : Math.min(active, left - 1);
}

function mapGroups(node: LayoutNode, change: (group: TabGroup) => TabGroup): LayoutNode {
  if ('tabs' in node) return change(node);
  return { ...node, children: node.children.map((child) => mapGroups(child, change)) };
}
