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
    run: () => splitOff(dock, api, position),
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

/** Views that share a row or a column evenly go on doing so, as where variants of a model are compared. */
function splitOff(
  dock: DockviewApi,
  api: IDockviewPanel['api'],
  position: 'right' | 'bottom',
): void {
  const { group } = api;
  const [size, edge] =
    position === 'right' ? (['width', 'top'] as const) : (['height', 'left'] as const);
  const edgeOf = ({ element }: typeof group) => element.getBoundingClientRect()[edge];
  const splitOf = ({ element }: typeof group) => element.closest('.dv-view-container');
  const kindOf = ({ activePanel }: typeof group) => activePanel?.id.split(':', 1)[0];
  const alike = dock.groups.filter(
    (other) =>
      kindOf(other) === kindOf(group) &&
      splitOf(other) === splitOf(group) &&
      edgeOf(other) === edgeOf(group) &&
      Math.abs(other[size] - group[size]) <= ROUNDING_PIXELS,
  );
  // The others give room before it is cut in half: a narrow half would take some from what else is in the row.
  const share = alike.reduce((sum, one) => sum + one[size], 0) / (alike.length + 1);
  for (const one of [...alike.filter((other) => other !== group), group]) {
    // Whatever the groups before it get, the last one of a row has the rest.
    const isLast = one.element.closest('.dv-view')!.nextElementSibling === null;
    if (!isLast) one.api.setSize({ [size]: one === group ? 2 * share : share });
  }
  api.moveTo({ group, position });
}

const ROUNDING_PIXELS = 3; // sizes are whole, and the last group has what remains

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
