import { isOffered } from './controls.tsx';
import type { MachineProps } from './state.ts';

/** Has a person say that they stand at the machine, where some of its controls ask for it. */
export function Attendance({ entry, state }: MachineProps) {
  const { actions, holds } = entry.descriptor.capabilities;
  const isNeeded = [...actions, ...holds].some(
    (control) => isOffered(entry, control) && control.safety.attended,
  );
  if (!isNeeded) return null;
  return (
    <label class="attended">
      <input
        type="checkbox"
        checked={state.attended.value.has(entry.machineId)}
        onChange={({ currentTarget }) => state.attend(entry, currentTarget.checked)}
      />
      I’m at the machine and can see it
    </label>
  );
}
