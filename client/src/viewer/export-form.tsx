/*
 * Shows a dialog with an input for each given option and answers with the choices that differ from
 * the presets. One object in OptionsForm holds the state: Fields hands each Field its own value,
 * and a change comes back up as a whole new object. A choice that can be given by numbers nests
 * another Fields, for which that option's value is the object to edit. Submitting the form passes
 * the current object to the dialog's answer.
 */
import { isEqual, isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import { useEffect, useRef, useState } from 'preact/hooks';
import { ask, Buttons } from '../dialog/ask.tsx';
import type { Format } from '../model/offers.ts';
import { NumberInput } from '../parameters/number-input.tsx';
import { showNumber } from '../parameters/typed-number.ts';
import { chosenOptions, type OptionField } from './export-options.ts';

/** Has the person choose these options of an export. Gives nothing when they don't. */
export function askForOptions(
  format: Format,
  fields: readonly OptionField[],
): Promise<JsonObject | undefined> {
  return ask<JsonObject>((answer) => (
    <OptionsForm format={format} fields={fields} onAnswer={answer} />
  ));
}

interface OptionsFormProps {
  readonly format: Format;
  readonly fields: readonly OptionField[];
  readonly onAnswer: (options: JsonObject) => void;
}

function OptionsForm({ format, fields, onAnswer }: OptionsFormProps) {
  // Starts from the remembered options of the whole format, not just of the fields asked for.
  // Those without an input here stay in the object and go out with the answer.
  const [options, setOptions] = useState(() => chosenOptions(format));
  const form = useRef<HTMLFormElement>(null);
  // The empty list runs this once, after the first rendering. Run after each change, it would pull
  // the focus back to the first input while the person types in another.
  useEffect(() => form.current?.querySelector<HTMLElement>('select, input')?.focus(), []);
  return (
    <form ref={form} method="dialog" class="options" onSubmit={() => onAnswer(options)}>
      <h2>{format.title}</h2>
      <div class="fields">
        <Fields fields={fields} values={options} onChange={setOptions} />
      </div>
      <Buttons action="Export …" />
    </form>
  );
}

interface FieldsProps {
  readonly fields: readonly OptionField[];
  readonly values: JsonObject;
  readonly onChange: (values: JsonObject) => void;
}

function Fields({ fields, values, onChange }: FieldsProps) {
  return fields.map((field) => (
    <Field
      key={field.name}
      field={field}
      value={values[field.name]}
      onChange={(value) => {
        // Takes the old value out first, so that going back to the preset removes the option
        // instead of storing it. With a preset of 5, entering 6 stores 6, and entering 5 again
        // leaves no entry.
        const { [field.name]: _, ...others } = values;
        const isPreset = value === undefined || isEqual(value, field.preset);
        onChange(isPreset ? others : { ...others, [field.name]: value });
      }}
    />
  ));
}

/** Stands where the program that makes the file decides. */
const automatic = 'automatic';

interface FieldProps {
  readonly field: OptionField;
  /** What was chosen, if anything was. */
  readonly value: JsonValue | undefined;
  readonly onChange: (value: JsonValue | undefined) => void;
}

function Field({ field, value, onChange }: FieldProps) {
  const { caption, description, preset, input } = field;
  // A chosen false has to win over a preset of true, which `??` allows and `||` would not.
  const inForce = value ?? preset;
  const about = description && <small>{description}</small>;
  const empty = preset === undefined ? automatic : String(preset);
  switch (input.kind) {
    case 'tick':
      return (
        <label class="tick">
          <input
            type="checkbox"
            checked={inForce === true}
            onChange={({ currentTarget }) => onChange(currentTarget.checked)}
          />
          {caption}
          {about}
        </label>
      );
    // The input keeps its own text, since the state gets it trimmed. Written back at each key, "a
    // " would lose its space before the next word could follow. Blank text counts as not chosen.
    case 'text':
      return (
        <label>
          {caption}
          <input
            type="text"
            defaultValue={value === undefined ? '' : String(value)}
            placeholder={empty}
            pattern={input.pattern}
            onInput={({ currentTarget }) => onChange(currentTarget.value.trim() || undefined)}
          />
          {about}
        </label>
      );
    case 'number': {
      const { kind: _, ...limits } = input;
      return (
        <label>
          {caption}
          <NumberInput
            {...limits}
            initial={typeof value === 'number' ? value : undefined}
            placeholder={typeof preset === 'number' ? showNumber(preset) : empty}
            onInput={onChange}
          />
          {about}
        </label>
      );
    }
    case 'choice': {
      const { choices, details } = input;
      // Finding nothing gives -1, which is also the value of the "automatic" entry. Choosing that
      // entry looks up choices[-1], which is undefined, and so clears the option.
      const chosen = choices.findIndex((choice) => isEqual(choice.value, inForce));
      // Choosing "details" sends an empty object. It equals none of the listed values but is a
      // record, so the number fields appear before any number is entered.
      const isDetailed = chosen === -1 && isPlainRecord(inForce);
      return (
        <>
          <label>
            {caption}
            <select
              value={isDetailed ? 'details' : String(chosen)}
              onChange={({ currentTarget: { value: name } }) =>
                onChange(name === 'details' ? {} : choices[Number(name)]?.value)
              }
            >
              {preset === undefined && <option value="-1">{automatic}</option>}
              {choices.map(({ title }, index) => (
                <option key={title} value={index}>
                  {title}
                </option>
              ))}
              {details.length > 0 && <option value="details">By numbers …</option>}
            </select>
            {about}
          </label>
          {isDetailed && (
            <div class="details" role="group" aria-label={caption}>
              <Fields fields={details} values={inForce as JsonObject} onChange={onChange} />
            </div>
          )}
        </>
      );
    }
  }
}
