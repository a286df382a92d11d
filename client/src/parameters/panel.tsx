import { useRef } from 'preact/hooks';
import type { PanelProps } from '../panels.ts';
import { Field } from './field.tsx';
import type { FormEntry } from './form.ts';
import type { ParameterState } from './state.ts';

export function Panel({ workspace }: PanelProps) {
  return <Parameters state={workspace.parameters} />;
}

/** Lets the person change a model's parameters. */
export function Parameters({ state }: { readonly state: ParameterState }) {
  const form = useRef<HTMLFormElement>(null);
  const { value: entries } = state.form;
  return (
    <form
      id="parameters"
      ref={form}
      tabIndex={-1}
      aria-label="Parameters"
      onSubmit={(event) => event.preventDefault()}
      onKeyDown={(event) => {
        const { key, ctrlKey, metaKey, altKey, shiftKey } = event;
        if (key === 'Escape') state.giveUpTyping();
        if (key !== 'z' || !(ctrlKey || metaKey) || altKey || shiftKey) return;
        event.preventDefault();
        void state.undo();
      }}
      onBeforeInput={(event) => {
        if (!event.inputType.startsWith('history')) return;
        event.preventDefault(); // the browser would mix what was typed with what has taken its place since
        if (event.inputType === 'historyUndo') void state.undo();
      }}
    >
      {entries.length > 0 && (
        <div class="heading">
          <h2>Parameters</h2>
          {state.isChanged.value && (
            <button
              type="button"
              onClick={() => {
                void state.reset();
                form.current!.focus(); // the button goes
              }}
            >
              Reset
            </button>
          )}
        </div>
      )}
      {entries.map((entry) => (
        <Entry key={entry.pointer} entry={entry} state={state} />
      ))}
    </form>
  );
}

function Entry({ entry, state }: { readonly entry: FormEntry; readonly state: ParameterState }) {
  if (!('entries' in entry)) return <Field field={entry} state={state} />;
  return (
    <fieldset>
      <legend>{entry.caption}</legend>
      {entry.entries.map((inner) => (
        <Entry key={inner.pointer} entry={inner} state={state} />
      ))}
    </fieldset>
  );
}
