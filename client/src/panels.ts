import type { ComponentType } from 'preact';
import type { Scope } from './scope.ts';
import type { Workspace } from './workspace/workspace.ts';

/** A part of the window with a room of its own: the folder that is named as its id. */
export interface PanelKind {
  readonly id: string;
  /** The words on the panel's tab. */
  readonly title: string;
  /** Where it opens: beside the model, below it, as suits what is wide, or over it. The person may move it. */
  readonly place?: 'beside' | 'below' | 'over';
  /** Nobody remembers what it showed, so the next window begins without it. */
  readonly endsWithWindow?: true;
  /** Whether there is nothing to show in it now, so that the menu "Panels" leaves it out. */
  isEmpty?(workspace: Workspace): boolean;
  /** Called when it is first opened. */
  load(): Promise<{ readonly Panel: ComponentType<PanelProps> }>;
}

export interface PanelProps {
  /** The project that is open. */
  readonly workspace: Workspace;
  /** Owns what this panel opens, and ends with it. It goes on while another tab hides the panel. */
  readonly scope: Scope;
}

export const panels: readonly PanelKind[] = [
  { id: 'files', title: 'Files', load: () => import('./files/panel.tsx') },
  { id: 'parameters', title: 'Parameters', load: () => import('./parameters/panel.tsx') },
  { id: 'history', title: 'History', load: () => import('./history/panel.tsx') },
  {
    id: 'earlier',
    title: 'Earlier point',
    place: 'over',
    endsWithWindow: true,
    isEmpty: ({ history }) => history.shown.value === undefined,
    load: () => import('./earlier/panel.tsx'),
  },
  { id: 'branches', title: 'Branches', load: () => import('./branches/panel.tsx') },
  {
    id: 'other-branch',
    title: 'Another branch',
    place: 'over',
    endsWithWindow: true,
    isEmpty: ({ history }) => history.otherBranch.value === undefined,
    load: () => import('./other-branch/panel.tsx'),
  },
  { id: 'backup', title: 'Backup', load: () => import('./backup/panel.tsx') },
  {
    id: 'decisions',
    title: 'Decisions',
    place: 'over',
    isEmpty: ({ history }) => !history.status.value?.conflicts.length,
    load: () => import('./decisions/panel.tsx'),
  },
  { id: 'chat', title: 'Chat', load: () => import('./chat/panel.tsx') },
  {
    id: 'terminal',
    title: 'Terminal',
    place: 'below',
    load: () => import('./terminal/panel.tsx'),
  },
  { id: 'machines', title: 'Machines', load: () => import('./machines/panel.tsx') },
  { id: 'browser', title: 'Web', place: 'over', load: () => import('./browser/panel.tsx') },
];
