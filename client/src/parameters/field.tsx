/*
 * Draws one parameter with the input that suits its kind, and beneath it the description, the
 * problem and what the model itself says. Whatever the person does goes to the `ParameterState`;
 * what is shown comes from the field and from the draft kept under the field's pointer. Typed text
 * is told by `type` at each change and by `submit` at the end, a slider by `preview` and then
 * `choose`, while ticks and choices go straight to `choose`.
 */
import type { ComponentChildren } from 'preact';
import { useId, useRef } from 'preact/hooks';
import type { JsonValue } from '@zorlen/core';
import type { FieldInput, FormEntry, FormField, SliderRange } from './form.ts';
import type { Draft, ParameterState } from './state.ts';
import { showNumber, showUnit } from './typed-number.ts';

interface FieldProps {
  readonly field: FormField;
  readonly state: ParameterState;
}

/** A parameter with its input, and what is wrong with the value that was given last. */
export function Field({ field, state }: FieldProps) {
  // Without a draft, the empty object leaves text, problem and passing value undefined, and the
  // value in force is shown.
  const draft = state.drafts.value.get(field.pointer) ?? {};
  const { description } = field;
  const about = useId();
  const problem = useId();
  // Only ids of paragraphs that have something to say are joined. With neither, this is an empty
  // string, which becomes `undefined` below, so that the input gets no attribute at all.
  const told = [description && about, draft.problem && problem].filter(Boolean).join(' ');
  // The paragraph for the problem is drawn even while it is empty: screen readers announce an
  // alert most dependably when text appears in an element that is already there.
  return (
    <div class="parameter">
      <Input field={field} state={state} draft={draft} about={told || undefined} />
      {description && (
        <p class="about" id={about}>
          {description}
        </p>
      )}
      <div class="told">
        <p id={problem} class="problem" role="alert">
          {draft.problem}
        </p>
        <div class="model-value">
          {field.modelValue !== undefined && (
            <FollowModel entry={field} state={state}>
              The model says {inWords(field.modelValue, field.input)}
            </FollowModel>
          )}
        </div>
      </div>
    </div>
  );
}

interface FollowModelProps {
  readonly entry: FormEntry;
  readonly state: ParameterState;
  readonly children: ComponentChildren;
}

/** Tells what the model itself says, where another value is in force. A click has the model decide again. */
export function FollowModel({ entry, state, children }: FollowModelProps) {
  const follow = ({ currentTarget }: MouseEvent) => {
    // Looked up before the state changes, since the button may then leave the page and would have
    // no such ancestor any more. Within a parameter this finds the parameter, even if a fieldset
    // surrounds it; a button that belongs to a whole group finds the fieldset.
    const place = (currentTarget as HTMLElement).closest('.parameter, fieldset')!;
    void state.followModel(entry);
    place.querySelector<HTMLElement>('input, select')?.focus(); // the button goes
  };
  return (
    <button
      type="button"
      title="Take this value, and follow the model from now on"
      onClick={follow}
    >
      {children}
    </button>
  );
}

/** Tells a value as its field shows it. */
function inWords(value: JsonValue, input: FieldInput): string {
  // There is no default case, so a new kind of input makes the compiler report a missing return.
  switch (input.kind) {
    case 'choice':
      // A value that is not among the choices has no title and is told as plain text.
      return input.choices.find((choice) => choice.value === value)?.title ?? String(value);
    case 'tick':
      return value === true ? 'on' : 'off';
    case 'number': {
      // The unit that the person types in goes before the model's own. A number with neither is
      // told bare.
      const { unit, inputUnit = unit } = input;
      const number = showNumber(Number(value), input);
      return inputUnit ? `${number} ${showUnit(inputUnit)}` : number;
    }
    case 'text':
      return `“${String(value)}”`;
    case 'fixed':
      return JSON.stringify(value);
  }
}

interface InputProps extends FieldProps {
  readonly draft: Draft;
  /** The ids of the description and of what is wrong, if there are any. */
  readonly about: string | undefined;
}

function Input({ field, state, draft, about }: InputProps) {
  const { caption, value, input } = field;
  switch (input.kind) {
    case 'choice': {
      // The options are known by their index, because an option's value is always text and the
      // number 1 would look like the text "1". A value that matches no choice gives -1, and
      // nothing is selected. `selectedIndex` leads back into `choices` only as long as no other
      // option is put among them.
      const { choices } = input;
      return (
        <label>
          {caption}
          <select
            aria-describedby={about}
            value={choices.findIndex((choice) => choice.value === value)}
            onChange={({ currentTarget: { selectedIndex } }) =>
              void state.choose(field, choices[selectedIndex]!.value)
            }
          >
            {choices.map(({ title }, index) => (
              <option key={index} value={index}>
                {title}
              </option>
            ))}
          </select>
        </label>
      );
    }
    case 'tick':
      return (
        <label class="tick">
          <input
            type="checkbox"
            aria-describedby={about}
            checked={value === true}
            onChange={({ currentTarget }) => void state.choose(field, currentTarget.checked)}
          />
          {caption}
        </label>
      );
    case 'fixed':
      return (
        <label>
          {caption}
          <output>{JSON.stringify(value)}</output>
        </label>
      );
    case 'text':
      return (
        <label>
          {caption}
          <TypedText
            field={field}
            state={state}
            draft={draft}
            about={about}
            shown={String(value)}
          />
        </label>
      );
    case 'number': {
      // The text box and the slider are both fed from this number, so they move together, except
      // that a text being typed goes first in the box. With `??`, a passing 0 counts as a value.
      const number = draft.passing ?? Number(value);
      return (
        <>
          <label>
            {caption}
            <TypedText
              field={field}
              state={state}
              draft={draft}
              about={about}
              shown={showNumber(number, input)}
              inputMode="decimal"
            />
            {!input.units && <span class="unit">{input.unit && showUnit(input.unit)}</span>}
            {input.units && (
              <select
                class="unit"
                aria-label={`Unit of ${caption}`}
                title={
                  state.showsLengthsIn(input.units)
                    ? 'The unit in which you see and type this length. The model gets it in mm. Where the code has it in cm, give it a name like “widthCm”.'
                    : 'The model doesn’t say which unit this number is in'
                }
                value={input.inputUnit ?? input.unit}
                onChange={({ currentTarget }) => void state.chooseUnit(field, currentTarget.value)}
              >
                {input.units.map((unit) => (
                  <option key={unit} value={unit}>
                    {showUnit(unit)}
                  </option>
                ))}
              </select>
            )}
          </label>
          {input.slider && (
            <Slider field={field} state={state} range={input.slider} value={number} />
          )}
        </>
      );
    }
  }
}

interface TypedTextProps extends InputProps {
  /** The value that is in force. */
  readonly shown: string;
  readonly inputMode?: 'decimal';
}

/**
 * The draft's text goes before the value in force, so drawing the field again doesn't replace what
 * somebody is typing.
 */
function TypedText({ field, state, draft, about, shown, inputMode = undefined }: TypedTextProps) {
  /** The text that was refused, until the person has given it up. */
  const refused = useRef<string>(undefined);
  // A problem notes the text it belongs to, and a draft without text clears the note. Text without
  // a problem leaves it alone: after "abc" was refused, typing on to "abcd" and then going back to
  // "abc" still matches it.
  if (draft.problem !== undefined || draft.text === undefined) refused.current = draft.text;
  /** Browsers send no `change` for a text that they have sent before, though the disk or the model may take it now. */
  const submitAgain = () => {
    // Read from the state when the event comes, as `draft` is only as new as the last drawing.
    const text = state.drafts.value.get(field.pointer)?.text;
    // Any other text has a `change` event of its own to submit it, and would be sent twice if it
    // passed here.
    if (text !== undefined && text === refused.current) void state.submit(field, text);
  };
  return (
    <input
      type="text"
      aria-describedby={about}
      inputMode={inputMode}
      value={draft.text ?? shown}
      aria-invalid={draft.problem !== undefined}
      onInput={({ currentTarget }) => state.type(field, currentTarget.value)}
      onChange={({ currentTarget }) => void state.submit(field, currentTarget.value)}
      onKeyDown={({ key }) => {
        if (key === 'Enter') submitAgain();
      }}
      onBlur={({ currentTarget }) => {
        if (currentTarget === document.activeElement) return; // only the window was left
        // This must come before `leave`, as it still needs the text in the draft, which `leave`
        // may take away.
        submitAgain();
        state.leave(field);
      }}
    />
  );
}

interface SliderProps extends FieldProps {
  readonly range: SliderRange;
  readonly value: number;
}

function Slider({ field, state, range, value }: SliderProps) {
  // The initial value only serves until the first press. Each press notes the value anew, so a
  // cancelled gesture goes back to where that gesture began.
  const before = useRef(value);
  return (
    <input
      type="range"
      aria-label={field.caption}
      min={range.min}
      max={range.max}
      step={range.step}
      value={value}
      onPointerDown={() => (before.current = value)}
      // A finger that scrolls the panel from here has moved the slider before the browser knows what it does.
      onPointerCancel={({ currentTarget }) => {
        // If a press at 20 has dragged the knob to 35 before the browser takes it for scrolling,
        // the knob and the preview both return to 20. The field is then left without `choose`, so
        // scrolling past settles no new value.
        currentTarget.valueAsNumber = before.current;
        state.preview(field, before.current);
        state.leave(field);
      }}
      onInput={({ currentTarget }) => state.preview(field, currentTarget.valueAsNumber)}
      onChange={({ currentTarget }) => void state.choose(field, currentTarget.valueAsNumber)}
    />
  );
}
