/*
 * Shows a button that opens and closes a form with the saved print settings. The form is open for
 * as long as `settings` holds something, and saving hands these same settings back together with
 * what was entered.
 */
import { useState } from 'preact/hooks';
import { reasonOf } from '../reason-of.ts';
import { ParameterForm } from './parameter-form.tsx';
import type { PrintSettings } from './print-settings.ts';
import type { MachineProps } from './state.ts';

/** How models are printed, unless somebody says otherwise. */
export function SavedSettings({ entry, state }: MachineProps) {
  const [settings, setSettings] = useState<PrintSettings>();
  const [problem, setProblem] = useState('');
  const look = async () => {
    try {
      setProblem('');
      // Each opening reads the settings anew, so the form starts from what is saved by then.
      setSettings(settings ? undefined : await state.readPrintSettings(entry));
    } catch (error) {
      setProblem(reasonOf(error));
    }
  };
  return (
    <div class="control">
      <button type="button" aria-expanded={settings !== undefined} onClick={() => void look()}>
        Print settings …
      </button>
      <p class="problem" role="alert">
        {problem}
      </p>
      {settings && (
        <ParameterForm
          fields={settings.fields}
          title="Save"
          onSubmit={(entered) => {
            // The form closes before the saving is done. If that fails, the reason goes to the
            // state's refusals and not to `problem`, which tells of failed readings.
            setSettings(undefined);
            void state.savePrintSettings(entry, settings, entered);
          }}
        >
          <p class="quiet">
            For this project and every {entry.descriptor.model}. Models are printed with them,
            unless you ask the agent for something else.
          </p>
        </ParameterForm>
      )}
    </div>
  );
}
