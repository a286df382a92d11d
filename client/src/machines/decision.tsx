/*
 * Shows what a person has to confirm before a job goes to its machine, and the buttons to send or
 * withdraw it. Ticks for the attestations live in the component, while presence at the machine is
 * kept in the shared state, where other controls read it as well. The main button waits for all of
 * these, then calls state.jobs; for a blocked job it has the checks made again instead.
 */
import { useState } from 'preact/hooks';
import { fffProcessOf } from '@zorlen/runtime/machines';
import type { JobProps, MachineProps } from './state.ts';

/** Before the first program on a machine: nobody could pause it otherwise, unless they knew where to look. */
function UntestedControls({ entry, state }: MachineProps) {
  const { machineId, testing = false, descriptor } = entry;
  // One job that got as far as started on this machine is enough to end the offer; jobs on other
  // machines don't count.
  const isFirst = !state.jobs.jobs.value.some(
    (job) => job.machineId === machineId && job.state === 'started',
  );
  // Looks at the actions for a running program, such as run.cancel, and asks whether one of them
  // is still just designed. Ticking the box sets testing through letTry, and isOffered then lets
  // such controls appear.
  const isUntested = descriptor.capabilities.actions.some(
    ({ id, qualification }) => id.startsWith('run.') && qualification.status === 'designed',
  );
  if (!isFirst || !isUntested) return null;
  return (
    <>
      <label class="confirmation">
        <input
          type="checkbox"
          checked={testing}
          onChange={({ currentTarget }) => void state.letTry(entry, currentTarget.checked)}
        />
        {fffProcessOf(descriptor.capabilities)
          ? 'Let me pause, cancel and load filament from here'
          : 'Let me pause and cancel from here'}
      </label>
      <p class="quiet">
        Nobody has tried Qiv’s controls on a real {descriptor.model} yet, so watch it when you use
        them. The agent may then use them, too, and asks you before anything moves or heats.
      </p>
    </>
  );
}

/** Only the person can see what has to be confirmed here. */
export function Decision({ job, entry, state }: JobProps) {
  const { jobs } = entry.descriptor.capabilities;
  const isBlocked = job.checks.some((check) => check.state === 'blocked');
  const [confirmed, setConfirmed] = useState<ReadonlySet<string>>(new Set());
  const [isBusy, setBusy] = useState(false);
  // Has to stay below the hooks, which must run in the same order on each render. It also narrows
  // the type, so that attestations, safety and start can be read from here on.
  if (jobs.type !== 'supported') return null;
  // Nothing has to be confirmed of what can't start.
  const attestations = isBlocked ? [] : jobs.attestations;
  const isAttended = jobs.safety.attended && !isBlocked;
  const verb = jobs.start === 'remote' ? 'Start on' : 'Send to';
  const isThere = state.attended.value.has(entry.machineId);
  // With no attestations, every() is true, so a blocked job has its button enabled at once for
  // checking again. With two attestations and one ticked, the button stays disabled.
  const isConfirmed = attestations.every(({ id }) => confirmed.has(id)) && (!isAttended || isThere);
  const confirm = (id: string, isSo: boolean) => {
    // A copy, because setting the same Set again would not cause a render.
    const now = new Set(confirmed);
    if (isSo) now.add(id);
    else now.delete(id);
    setConfirmed(now);
  };
  const accept = async () => {
    // Keeps the button disabled until the answer is there, so one decision isn't sent twice.
    setBusy(true);
    // A blocked job is just checked again here; if that clears it, the person still has to confirm
    // and press the button anew.
    if (isBlocked) await state.jobs.checkMended(entry, job);
    else await state.jobs.accept(job, { attestations: [...confirmed], attended: isThere });
    setBusy(false);
  };
  return (
    <>
      {attestations.map(({ id, label }) => (
        <label key={id} class="confirmation">
          <input
            type="checkbox"
            checked={confirmed.has(id)}
            onChange={({ currentTarget }) => confirm(id, currentTarget.checked)}
          />
          {label}
        </label>
      ))}
      {isAttended && (
        <label class="confirmation">
          <input
            type="checkbox"
            checked={isThere}
            onChange={({ currentTarget }) => state.attend(entry, currentTarget.checked)}
          />
          I’m at the machine and can see it
        </label>
      )}
      <UntestedControls entry={entry} state={state} />
      <footer>
        <button
          type="button"
          class="main"
          disabled={!isConfirmed || isBusy}
          onClick={() => void accept()}
        >
          {isBlocked ? 'Check again' : `${verb} ${entry.name}`}
        </button>
        <Withdraw job={job} state={state} />
      </footer>
    </>
  );
}

/**
 * The click's detail counts quick clicks in a row: 1 for a single one and 0 from the keyboard,
 * which both withdraw, while 2 or more does nothing.
 */
export function Withdraw({ job, state }: Pick<JobProps, 'job' | 'state'>) {
  return (
    <button
      type="button"
      // The second click of a double click meets the next program, which has moved up.
      onClick={({ detail }) => void (detail < 2 && state.jobs.withdraw(job))}
    >
      Withdraw
    </button>
  );
}
