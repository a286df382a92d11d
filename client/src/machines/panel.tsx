import { useMemo } from 'preact/hooks';
import type { PanelProps } from '../panels.ts';
import { AddMachines } from './add-machines.tsx';
import { MachineCard } from './machine-card.tsx';
import { MachinesState } from './state.ts';

/** The person's machines: how they are, what they need, and what can be done with them now. */
export function Panel({ workspace, scope }: PanelProps) {
  const state = useMemo(() => new MachinesState(scope, workspace.project), [scope, workspace]);
  const { value: entries } = state.entries;
  const { value: problem } = state.problem;
  return (
    <div id="machines">
      {problem !== undefined && (
        <p class="problem" role="alert">
          {problem}
        </p>
      )}
      <ul class="bound">
        {Array.from(entries?.values() ?? [], (entry) => (
          <MachineCard key={entry.machineId} entry={entry} state={state} />
        ))}
      </ul>
      {entries && <AddMachines state={state} />}
    </div>
  );
}
