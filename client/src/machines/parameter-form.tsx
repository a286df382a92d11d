/*
 * Builds a form from field descriptions and turns what was entered back into typed values. Choices
 * pass through the form as indexes into their list, because an option holds text while a choice
 * can be any JSON value. On submit the entries are read by field name, and valueOf undoes what
 * ParameterInput has rendered, so the two have to agree for each kind of input.
 */
import type { ComponentChildren } from 'preact';
import { isEqual } from '@zorlen/core';
import { NumberInput, readField } from '../parameters/number-input.tsx';
import type { ParameterField } from './parameter-fields.ts';
import type { MachineParameters } from './state.ts';

interface ParameterFormProps {
  readonly fields: readonly ParameterField[];
  /** The words on the button that submits the fields. */
  readonly title: string;
  /** Whether it can't be submitted now. */
  readonly isDisabled?: boolean;
  /** Stands above the fields. */
  readonly children?: ComponentChildren;
  readonly onSubmit: (parameters: MachineParameters) => void;
}

/** The host checks what was entered, and says what is wrong. */
export function ParameterForm({
  fields,
  title,
  isDisabled = false,
  children,
  onSubmit,
}: ParameterFormProps) {
  return (
    <form
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and leave the page.
        event.preventDefault();
        const data = new FormData(event.currentTarget);
        const values = fields.flatMap((field) => {
          // Boxes of one "several" field share a name, so all entries are needed: the first and
          // third ticked give "0" and "2".
          const value = valueOf(field, data.getAll(field.name));
          // A field left open is missing from the parameters. False and an empty list are answers
          // and stay in.
          return value === undefined ? [] : [[field.name, value] as const];
        });
        onSubmit(Object.fromEntries(values));
      }}
    >
      {children}
      {fields.map((field) => (
        <Field key={field.name} field={field} />
      ))}
      <button type="submit" class="main" disabled={isDisabled}>
        {title}
      </button>
    </form>
  );
}

function Field({ field }: { readonly field: ParameterField }) {
  const input = <ParameterInput field={field} />;
  // Each box of a "several" field has a label of its own, and labels can't be nested, so a
  // fieldset holds the group.
  if (field.input.kind !== 'several') {
    return (
      <>
        <label>
          {field.label}
          {input}
        </label>
        {field.hint !== undefined && <p class="quiet">{field.hint}</p>}
      </>
    );
  }
  return (
    <fieldset>
      <legend>{field.label}</legend>
      {input}
    </fieldset>
  );
}

function ParameterInput({
  field: { name, input, isRequired, initial },
}: {
  readonly field: ParameterField;
}) {
  switch (input.kind) {
    case 'tick':
      return <input type="checkbox" name={name} defaultChecked={initial === true} />;
    // An optional choice without an initial value gets an empty option, which valueOf reads as
    // undefined.
    case 'choice':
      return (
        <select name={name}>
          {!isRequired && initial === undefined && <option value="">–</option>}
          {input.choices.map(({ title, value }, index) => (
            <option key={index} value={index} selected={isEqual(value, initial)}>
              {title}
            </option>
          ))}
        </select>
      );
    case 'number':
      return (
        <NumberInput
          name={name}
          min={input.minimum}
          max={input.maximum}
          expectsThousands
          initial={typeof initial === 'number' ? initial : undefined}
          required={isRequired}
        />
      );
    case 'several': {
      // Anything but a list ticks nothing. Below, isEqual compares by content, since a value may
      // be a record such as a unit with its slot.
      const chosen: readonly unknown[] = Array.isArray(initial) ? initial : [];
      return (
        <>
          {input.choices.map(({ title, value }, index) => (
            <label key={index}>
              {title}
              <input
                type="checkbox"
                name={name}
                value={index}
                defaultChecked={chosen.some((one) => isEqual(one, value))}
              />
            </label>
          ))}
        </>
      );
    }
    case 'text':
      return (
        <input
          type="text"
          name={name}
          required={isRequired}
          defaultValue={typeof initial === 'string' ? initial : undefined}
        />
      );
  }
}

function valueOf({ input }: ParameterField, entered: readonly FormDataEntryValue[]) {
  const text = typeof entered[0] === 'string' ? entered[0] : '';
  switch (input.kind) {
    case 'tick':
      // An unticked checkbox sends no entry, so the presence of one is the answer.
      return entered.length > 0;
    case 'several':
      return entered.map((index) => input.choices[Number(index)]!.value);
    case 'choice':
      // Empty text has to be caught first: Number('') is 0 and would pick the first choice.
      return text === '' ? undefined : input.choices[Number(text)]?.value;
    case 'number':
      return readField(text).value;
    case 'text':
      return text === '' ? undefined : text;
  }
}
