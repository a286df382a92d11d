import { showNotice } from '../notice/state.ts';
import type { MachinesState } from './state.ts';
import { stateOf } from './words.ts';

/** The machines that work, are on hold or were lost at work, each with its stop button, for the bar of every page. */
export function WorkingMachines({ state }: { readonly state: MachinesState }) {
  const working = (state.machines.value ?? [])
    .map((entry) => ({ entry, ...stateOf(entry, state.jobs.jobs.value) }))
    .filter(({ kind, isLost }) => kind === 'active' || kind === 'held' || isLost);
  if (working.length === 0) return null;
  return (
    <ul class="working-machines" aria-label="Machines at work">
      {working.map(({ entry, kind, words }) => (
        <li key={entry.machineId} data-state={kind} title={`${entry.name}: ${words}`}>
          <strong>{entry.name}</strong>
          <span role="status">{words}</span>
          <button
            type="button"
            class="stop"
            aria-label={`Stop ${entry.name}`}
            onClick={async () => {
              const refusal = await state.stop(entry);
              if (refusal !== undefined) showNotice(refusal);
            }}
          >
            Stop
          </button>
        </li>
      ))}
    </ul>
  );
}
