/*
 * Unfolds the project's programs for a machine and a form for how to run the chosen one.
 * Submitting hands both to state.jobs, which checks the program; until that ends, the button is
 * disabled.
 */
import { useState } from 'preact/hooks';
import { fffProcessOf } from '@zorlen/runtime/machines';
import { reasonOf } from '../reason-of.ts';
import { submissionFieldsOf } from './parameter-fields.ts';
import { ParameterForm } from './parameter-form.tsx';
import { withSaved, type PrintSettings } from './print-settings.ts';
import { hasProgramToTry, type Program } from './programs.ts';
import type { MachineProps } from './state.ts';

/** Lets the person choose a program of the project, and how it runs. */
export function NewJob({ entry, state }: MachineProps) {
  // Undefined means folded, an empty list means that the search found nothing. Only the latter
  // brings up the hint and the offer to add one.
  const [programs, setPrograms] = useState<readonly Program[]>();
  const [problem, setProblem] = useState('');
  const [chosen, setChosen] = useState(0);
  const [saved, setSaved] = useState<PrintSettings['saved']>({});
  const { capabilities } = entry.descriptor;
  const { jobs } = capabilities;
  // Stands after the hooks, which must run on each render, and lets the code below read what the
  // jobs accept.
  if (jobs.type !== 'supported') return null;
  const look = async () => {
    try {
      setProblem('');
      setChosen(0);
      // Read before the programs are set, so that the form already has the saved values when it
      // first appears. If reading fails, it starts without them and the search goes on.
      if (!programs && fffProcessOf(capabilities)) {
        // Unreadable settings are told of where they are changed.
        setSaved((await state.readPrintSettings(entry).catch(() => undefined))?.saved ?? {});
      }
      // The same button folds the list again, without a new search.
      setPrograms(programs ? undefined : await state.jobs.findPrograms(entry));
    } catch (error) {
      setProblem(reasonOf(error));
    }
  };
  const addOne = async () => {
    try {
      await state.jobs.addProgramToTry(entry);
      // Searched anew, so that the added program comes into the list and the form opens with it.
      setPrograms(await state.jobs.findPrograms(entry));
    } catch (error) {
      setProblem(reasonOf(error));
    }
  };
  const program = programs?.[chosen];
  const isPreparing = state.jobs.preparing.value.has(entry.machineId);
  const endings = jobs.accepts.flatMap(({ extensions = [] }) => extensions);
  return (
    <div class="control">
      <button
        type="button"
        disabled={isPreparing}
        aria-expanded={programs !== undefined}
        onClick={() => void look()}
      >
        {isPreparing ? 'Checking the program …' : 'Run a program …'}
      </button>
      <p class="problem" role="alert">
        {problem}
      </p>
      {programs?.length === 0 && (
        <span class="quiet">
          The project has no program for this machine. Save one in its folder ({endings.join(', ')}
          ).
        </span>
      )}
      {programs?.length === 0 && hasProgramToTry(entry) && (
        <button type="button" onClick={() => void addOne()}>
          Add one to try
        </button>
      )}
      {program && (
        <ParameterForm
          fields={withSaved(submissionFieldsOf(capabilities), saved)}
          title="Check"
          onSubmit={(configuration) => {
            // The form closes at once; the program and the saved slot are still those of this
            // render.
            setPrograms(undefined);
            const savedSlot = saved.material?.defaultSlot;
            void state.jobs.prepare(entry, program, { configuration, savedSlot });
          }}
        >
          <label>
            Program
            <select
              value={chosen}
              onChange={({ currentTarget }) => setChosen(Number(currentTarget.value))}
            >
              {programs.map(({ path }, index) => (
                <option key={path} value={index}>
                  {path}
                </option>
              ))}
            </select>
          </label>
        </ParameterForm>
      )}
    </div>
  );
}
