import { signal } from '@preact/signals';
import { requireShownProject } from '../project/shown-project.ts';
import { Scope } from '../scope.ts';
import type { MachinesState } from './state.ts';

/** The person's machines, for as long as the page is open: they go on working when a project is closed. */
export const pageMachines = signal<MachinesState | undefined>(undefined);

/** The id of the machine that a link leads to. Its card comes into sight and forgets it. */
export const linkedMachine = signal<string | undefined>(undefined);

let opening: Promise<void> | undefined;

/** Connects the page with the machines, once for all who ask. */
export function openMachines(): Promise<void> {
  opening ??= open();
  return opening;
}

// Loaded with the state, since the page's first picture needs neither.
let Working: typeof import('./working-machines.tsx').WorkingMachines | undefined;

async function open(): Promise<void> {
  const [{ MachinesState }, { WorkingMachines }] = await Promise.all([
    import('./state.ts'),
    import('./working-machines.tsx'),
  ]);
  Working = WorkingMachines;
  const scope = new Scope();
  addEventListener('pagehide', () => scope.close()); // ends what is held by a button
  pageMachines.value = new MachinesState(scope, requireShownProject);
}

/** What works now, for the bar of every page. One with room for it also tells the programs. */
export function MachinesInBar({ tellsPrograms = false }: { readonly tellsPrograms?: boolean }) {
  const { value: state } = pageMachines;
  return state && Working ? <Working state={state} tellsPrograms={tellsPrograms} /> : null;
}
