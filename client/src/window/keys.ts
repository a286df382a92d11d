import type { Workspace } from '../workspace/workspace.ts';

/** The keys that do the same wherever the focus is. */
export function handleKeys(workspace: Workspace): void {
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'F6') return;
      event.preventDefault();
      workspace.dock.focusGroup(event.shiftKey ? -1 : 1);
    },
    { signal: workspace.scope.signal },
  );
}
