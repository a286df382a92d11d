/*
 * Shows the machines from a state that belongs to the page and outlives the panel. Mounting starts
 * the loading of that state; until it is there the container stays empty, and the signal then
 * renders it. While mounted, the panel lends its workspace to the jobs.
 */
import { useEffect } from 'preact/hooks';
import type { PanelProps } from '../panels.ts';
import { AddMachines } from './add-machines.tsx';
import { MachineCard } from './machine-card.tsx';
import { openMachines, pageMachines } from './page-machines.tsx';
import type { MachinesState } from './state.ts';

/** The person's machines: how they are, what they need, and what can be done with them now. */
export function Panel({ workspace, scope }: PanelProps) {
  const { value: state } = pageMachines;
  useEffect(() => {
    void openMachines();
    // The signal is read when the scope ends, as the state may not be loaded yet when this is
    // registered.
    scope.own(() => pageMachines.value?.holds.release()); // its button is gone
  }, [scope]);
  useEffect(() => {
    if (!state) return undefined;
    state.jobs.workspace.value = workspace;
    return () => {
      // Another panel may have set its own workspace by now, and that one has to stay.
      if (state.jobs.workspace.value === workspace) state.jobs.workspace.value = undefined;
    };
  }, [state, workspace]);
  return <div id="machines">{state && <Machines state={state} />}</div>;
}

function Machines({ state }: { readonly state: MachinesState }) {
  const { value: machines } = state.machines;
  const { value: problem } = state.problem;
  return (
    <>
      {problem !== undefined && (
        <p class="problem" role="alert">
          {problem}
        </p>
      )}
      <ul class="bound">
        {machines?.map((entry) => (
          <MachineCard
            key={entry.machineId}
            entry={entry}
            state={state}
            isOnly={machines.length === 1}
          />
        ))}
      </ul>
      {machines && <AddMachines state={state} />}
    </>
  );
}
