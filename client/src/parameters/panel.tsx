import { parsePointer } from '@zorlen/core';
import type { ComponentChildren } from 'preact';
import { useRef } from 'preact/hooks';
import type { PanelProps } from '../panels.ts';
import { Field, FollowModel } from './field.tsx';
import type { FormEntry } from './form.ts';
import { GroupMenu } from './group-menu.tsx';
import type { ParameterState } from './state.ts';

export function Panel({ workspace }: PanelProps) {
  const { value: model } = workspace.model;
  return (
    model && (
      <Parameters
        key={model.path}
        {...workspace.nameOfModel(model.path)}
        state={model.parameters}
        onChange={() => workspace.uncoverView({ alsoFromProgram: true })}
        hasGroups
      >
        <ChangedParts paths={model.changedParts} />
      </Parameters>
    )
  );
}

export interface ParametersProps {
  readonly title: string;
  /** Tells the model from others of the same name. */
  readonly folder?: string;
  readonly state: ParameterState;
  readonly onChange?: () => void;
  /** The values are saved, so there can be several groups of them. */
  readonly hasGroups?: boolean;
  /** What else there is to say of the values. */
  readonly children?: ComponentChildren;
}

/** Lets the person change a model's parameters. */
export function Parameters({
  title,
  folder,
  state,
  onChange,
  hasGroups = false,
  children,
}: ParametersProps) {
  const form = useRef<HTMLFormElement>(null);
  const { value: entries } = state.form;
  const hasUnused = Object.keys(state.unused.value).length > 0;
  return (
    <form
      id="parameters"
      ref={form}
      tabIndex={-1}
      aria-label="Parameters"
      onSubmit={(event) => event.preventDefault()}
      onChange={onChange}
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
      {(entries.length > 0 || hasUnused) && (
        <div class="heading">
          <h2 title={folder ? `${folder}/${title}` : title}>
            {title}
            {folder && <small> {folder}</small>}
          </h2>
          {state.isChanged.value && (
            <button
              type="button"
              onClick={() => {
                void state.reset();
                onChange?.();
                form.current!.focus(); // the button goes
              }}
            >
              Reset
            </button>
          )}
          {hasGroups && <GroupMenu state={state} />}
        </div>
      )}
      {state.groups.value.length > 1 && (
        <label class="group">
          Values
          <select
            value={state.activeGroup.value}
            onChange={({ currentTarget }) => void state.selectGroup(currentTarget.value)}
          >
            {state.groups.value.map((group) => (
              <option key={group} value={group}>
                {group}
              </option>
            ))}
          </select>
        </label>
      )}
      {entries.map((entry) => (
        // Other fields for other values: what somebody goes on typing when others choose a group isn't for that one.
        <Entry key={`${state.activeGroup.value} ${entry.pointer}`} entry={entry} state={state} />
      ))}
      {hasUnused && <Unused state={state} />}
      {children}
      {hasGroups && state.isEmpty.value && (
        <p class="hint">This model has no parameters.{wayToParameters(title)}</p>
      )}
    </form>
  );
}

/** Whoever gives a parameter another name, or puts it into another group, loses its value here. */
function Unused({ state }: { readonly state: ParameterState }) {
  const values = Object.entries(state.unused.value).map(
    ([pointer, value]) =>
      `${parsePointer(pointer)!.join(' / ')} = ${typeof value === 'string' ? value : JSON.stringify(value)}`,
  );
  return (
    <p class="about">
      No longer used: {values.join(', ')}. If a parameter has got another name or heading, set the
      value there.
    </p>
  );
}

function ChangedParts({ paths }: { readonly paths: readonly string[] }) {
  if (paths.length === 0) return null;
  return (
    <p class="about">Values that were set beside {paths.join(', ')} hold there alone, not here.</p>
  );
}

/** New models in other languages begin with a parameter, which shows how one is written. */
function wayToParameters(name: string): string {
  if (!name.toLowerCase().endsWith('.py')) return '';
  return ' With a function main(width=60) that returns its shape, the width can be changed here.';
}

function Entry({ entry, state }: { readonly entry: FormEntry; readonly state: ParameterState }) {
  if (!('entries' in entry)) return <Field field={entry} state={state} />;
  return (
    <fieldset>
      <legend>
        {entry.caption}
        {entry.isOtherList && (
          <span class="model-value">
            <FollowModel entry={entry} state={state}>
              The model has another list
            </FollowModel>
          </span>
        )}
      </legend>
      {entry.description && <p class="about">{entry.description}</p>}
      {entry.entries.map((inner) => (
        <Entry key={inner.pointer} entry={inner} state={state} />
      ))}
    </fieldset>
  );
}
