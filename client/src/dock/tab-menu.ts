import type { DockviewApi, GroupNavigationDirection, IDockviewPanel } from 'dockview';
import type { ContextMenuItem } from '../menu/context-menu.tsx';

const directions: readonly GroupNavigationDirection[] = ['left', 'right', 'up', 'down'];

/** What can be done with a tab, and with the keyboard can't be done by dragging it. */
export function menuOfTab(dock: DockviewApi, { api }: IDockviewPanel): ContextMenuItem[] {
  const { group } = api;
  const others = group.panels.filter((panel) => panel.api !== api);
  const split = (title: string, position: 'right' | 'bottom') => ({
    title,
    disabled: others.length === 0,
    run: () => api.moveTo({ group, position }),
  });
  const neighbours = directions.flatMap((direction) => {
    const neighbour = dock.adjacentGroupInDirection(group, direction);
    if (!neighbour) return [];
    const run = () => api.moveTo({ group: neighbour as typeof group, position: 'center' });
    return [{ title: `Move ${direction}`, run }];
  });
  return [
    { title: 'Close', run: () => api.close() },
    {
      title: 'Close the others',
      disabled: others.length === 0,
      run: () => others.forEach((panel) => panel.api.close()),
    },
    split('Split to the right', 'right'),
    split('Split below', 'bottom'),
    ...neighbours,
  ];
}

const STEP_PIXELS = 32;

/** Shift with an arrow key makes the group of a tab larger or smaller, as dragging its border does. */
export function resizeByKey({ api }: IDockviewPanel, { key, shiftKey }: KeyboardEvent): boolean {
  if (!shiftKey) return false;
  const { width, height } = api.group;
  const sizes: Record<string, { width?: number; height?: number }> = {
    ArrowLeft: { width: width - STEP_PIXELS },
    ArrowRight: { width: width + STEP_PIXELS },
    ArrowUp: { height: height - STEP_PIXELS },
    ArrowDown: { height: height + STEP_PIXELS },
  };
  const size = sizes[key];
  if (size) api.setSize(size);
  return size !== undefined;
}
