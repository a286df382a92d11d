/*
 * Builds the form control for one parameter from its JSON Schema: a checkbox for a boolean, a
 * number field for anything else. Where the schema gives both limits, a slider joins the field,
 * and each copies its value to the other. The slider reports passing values while it moves, and
 * both report a final one on `change`.
 */
import type { JsonObject, JsonValue } from '@zorlen/core';
import { element } from '../element.ts';

export interface ParameterInputOptions {
  /** The parameter's JSON Schema. */
  readonly schema: JsonObject;
  readonly value: JsonValue | undefined;
  /** `transient` while a slider moves. */
  onChange(value: JsonValue, transient: boolean): void;
}

/** A parameter with its name, for numbers and for what is either so or not. */
export function createParameterInput(name: string, options: ParameterInputOptions): HTMLElement {
  const { title, type } = options.schema;
  const caption = typeof title === 'string' ? title : name;
  return type === 'boolean' ? checkbox(caption, options) : numberInput(caption, options);
}

function checkbox(caption: string, { value, onChange }: ParameterInputOptions): HTMLElement {
  const box = element('input', { type: 'checkbox', checked: value === true });
  box.addEventListener('change', () => onChange(box.checked, false));
  return element('label', { className: 'choice' }, box, caption);
}

function numberInput(
  caption: string,
  { schema, value, onChange }: ParameterInputOptions,
): HTMLElement {
  const { minimum, maximum, type, 'x-qiv-unit': unit = '' } = schema;
  const limits = {
    ...(typeof minimum === 'number' && { min: String(minimum) }),
    ...(typeof maximum === 'number' && { max: String(maximum) }),
  };
  const field = element('input', {
    type: 'number',
    step: type === 'integer' ? '1' : 'any',
    ...limits,
    value: String(value),
  });
  const tell = (transient: boolean) => {
    // An empty field counts as valid unless it is required, yet its `valueAsNumber` is NaN, so it
    // is tested separately. Text outside the limits is not reported either.
    if (field.validity.valid && field.value !== '') onChange(field.valueAsNumber, transient);
  };
  field.addEventListener('change', () => tell(false));
  const labelled = element('label', {}, caption, field, element('span', {}, String(unit)));
  if (typeof minimum !== 'number' || typeof maximum !== 'number') return labelled;

  const slider = element('input', {
    type: 'range',
    ariaLabel: caption,
    step: String(type === 'integer' ? 1 : roundStep((maximum - minimum) / 100)),
    ...limits,
    value: String(value),
  });
  // Typing only moves the slider along. The value is reported once the field sends `change`, so
  // half-typed numbers set off nothing.
  field.addEventListener('input', () => {
    slider.value = field.value;
  });
  slider.addEventListener('input', () => {
    field.value = slider.value;
    tell(true);
  });
  slider.addEventListener('change', () => tell(false));
  return element('div', {}, labelled, slider);
}

/** The nearest of 0.1, 1, 10 and so on. */
function roundStep(step: number): number {
  // It rounds the exponent, not the number. A range of 0 to 250 has a hundredth of 2.5, whose
  // logarithm 0.4 rounds to 0 and gives a step of 1. From 0 to 500 it is 5, with 0.7 rounding to
  // 1, and the step is 10.
  return 10 ** Math.round(Math.log10(step));
}
