/*
 * Builds the form control for one model parameter from its JSON Schema and returns its element
 * with a method that puts a value into it. The kind is settled once, on creation: a list of
 * choices goes before the plain type, and a schema that matches nothing gets a read-only output.
 * What the person does comes in as DOM events and leaves through onEdit or onProblem. Values in
 * force come back through show, which only writes to the DOM; that fires no event, so showing a
 * value can't turn into an edit. Edits carry no pointer, so the caller has to add it.
 */
import { isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import type { FieldEdit, ParameterFieldProjection } from '@zorlen/parameters';
import { element } from '../element.ts';
import { readNumber, showNumber, showUnit } from './typed-number.ts';

/**
 * The condition holds for any type and is there to distribute: Omit is applied to each member of
 * the union by itself, so kind still tells which other fields an edit has. A bare Omit would keep
 * only the keys that all members share.
 */
type WithoutPlace<Edit> = Edit extends unknown ? Omit<Edit, 'pointer'> : never;

export interface ParameterInputOptions {
  readonly caption: string;
  /** In draft-07 JSON Schema. */
  readonly schema: JsonObject;
  readonly projection: ParameterFieldProjection;
  /** Passing values come while a slider moves. */
  onEdit(edit: WithoutPlace<FieldEdit>, isPassing?: boolean): void;
  onProblem(problem: string): void;
}

export interface ParameterInput {
  readonly element: HTMLElement;
  show(value: JsonValue): void;
}

/** Has a parameter chosen, ticked or typed, whichever its values ask for. */
export function createParameterInput(options: ParameterInputOptions): ParameterInput {
  const { type } = options.schema;
  const choices = choicesOf(options.schema);
  if (choices) return choiceInput(choices, options);
  if (type === 'boolean') return checkbox(options);
  if (type === 'string') return textInput(options);
  if (type === 'number' || type === 'integer') return numberInput(options);
  return fixedValue(options);
}

interface Choice {
  readonly value: JsonValue;
  readonly title: string;
}

function choicesOf({ enum: values, oneOf }: JsonObject): Choice[] | undefined {
  if (Array.isArray(values)) return values.map((value) => ({ value, title: String(value) }));
  if (!Array.isArray(oneOf)) return undefined;
  const choices = oneOf.filter(
    (choice) => isPlainRecord(choice) && 'const' in choice,
  ) as JsonObject[];
  // An alternative without a const can't be offered as a choice, so one of them is enough to give
  // up the whole list and let the schema's type decide.
  if (choices.length < oneOf.length) return undefined;
  return choices.map(({ const: value = null, title = value }) => ({ value, title: String(title) }));
}

function choiceInput(choices: readonly Choice[], { caption, onEdit }: ParameterInputOptions) {
  const select = element('select', {}, ...choices.map(({ title }) => element('option', {}, title)));
  select.addEventListener('change', () =>
    onEdit({ kind: 'native-value', value: choices[select.selectedIndex]!.value }),
  );
  return {
    element: element('label', {}, caption, select),
    show(shown: JsonValue) {
      // Strict equality finds a list or an object only if it is the very same one. No match gives
      // -1, which leaves the select blank instead of showing a choice that isn't in force.
      select.selectedIndex = choices.findIndex(({ value }) => value === shown);
    },
  };
}

function checkbox({ caption, onEdit }: ParameterInputOptions): ParameterInput {
  const box = element('input', { type: 'checkbox' });
  box.addEventListener('change', () => onEdit({ kind: 'native-value', value: box.checked }));
  return {
    element: element('label', { className: 'tick' }, box, caption),
    show(value) {
      box.checked = value === true;
    },
  };
}

function textInput({ caption, onEdit }: ParameterInputOptions): ParameterInput {
  const field = element('input', { type: 'text' });
  field.addEventListener('change', () => onEdit({ kind: 'native-value', value: field.value }));
  return {
    element: element('label', {}, caption, field),
    show(value) {
      field.value = String(value);
    },
  };
}

function numberInput(options: ParameterInputOptions): ParameterInput {
  const { caption, schema, projection, onEdit, onProblem } = options;
  const { nativeUnit: unit, constraints } = projection;
  const { minimum, maximum } = constraints;
  const field = element('input', { type: 'text', inputMode: 'decimal' });
  field.addEventListener('change', () => {
    // A parameter without a unit is read with '1', the same code the check further down expects
    // back; any other unit typed there becomes a problem and no edit.
    const typed = readNumber(field.value, unit ?? '1');
    if (!field.value.trim()) onProblem('There has to be a number here.');
    else if (!typed) onProblem(`Qiv can’t read “${field.value}” as a number.`);
    else if (unit)
      onEdit({ kind: 'unit-value', inputUnit: typed.unit, value: String(typed.value) });
    else if (typed.unit !== '1') onProblem('This number has no unit.');
    else onEdit({ kind: 'native-value', value: typed.value });
  });
  const slider =
    typeof minimum === 'number' && typeof maximum === 'number'
      ? createSlider(caption, { minimum, maximum, isWhole: schema.type === 'integer' })
      : undefined;
  // Runs only from the slider's own listeners, so the slider exists here. The browser sends input
  // while the handle moves and change once it is let go, so just the last edit isn't passing.
  const slide = (isPassing: boolean) => {
    const value = slider!.valueAsNumber;
    field.value = showNumber(value);
    onEdit({ kind: 'native-value', value }, isPassing);
  };
  slider?.addEventListener('input', () => slide(true));
  slider?.addEventListener('change', () => slide(false));
  const label = element(
    'label',
    {},
    caption,
    field,
    element('span', { className: 'unit' }, unit ? showUnit(unit) : ''),
  );
  return {
    element: slider ? element('div', {}, label, slider) : label,
    show(value) {
      field.value = showNumber(Number(value));
      if (slider) slider.value = String(value);
    },
  };
}

function createSlider(
  caption: string,
  { minimum, maximum, isWhole }: { minimum: number; maximum: number; isWhole: boolean },
): HTMLInputElement {
  // The power of ten nearest to a hundredth of the range: 20 to 300 gives 2.8, whose logarithm
  // 0.45 rounds to 0, so the step is 1. A whole number from 0 to 10 would get 0.1, which is raised
  // to 1 below.
  const step = 10 ** Math.round(Math.log10((maximum - minimum) / 100)); // 0.1, 1, 10 and so on
  return element('input', {
    type: 'range',
    ariaLabel: caption,
    min: String(minimum),
    max: String(maximum),
    step: String(isWhole ? Math.max(1, step) : step),
  });
}

/** What can't be chosen here is still shown. */
function fixedValue({ caption }: ParameterInputOptions): ParameterInput {
  const output = element('output');
  return {
    element: element('label', {}, caption, output),
    show(value) {
      output.textContent = JSON.stringify(value);
    },
  };
}
