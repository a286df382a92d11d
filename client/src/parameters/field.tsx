import type { FormField, SliderRange } from './form.ts';
import type { Draft, ParameterState } from './state.ts';
import { showNumber, showUnit } from './typed-number.ts';

interface FieldProps {
  readonly field: FormField;
  readonly state: ParameterState;
}

/** A parameter with its input, and what is wrong with the value that was given last. */
export function Field({ field, state }: FieldProps) {
  const draft = state.drafts.value.get(field.pointer) ?? {};
  return (
    <div class="parameter">
      <Input field={field} state={state} draft={draft} />
      <p class="problem" role="alert">
        {draft.problem}
      </p>
    </div>
  );
}

function Input({ field, state, draft }: FieldProps & { readonly draft: Draft }) {
  const { caption, value, input } = field;
  switch (input.kind) {
    case 'choice': {
      const { choices } = input;
      return (
        <label>
          {caption}
          <select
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
          <TypedText field={field} state={state} draft={draft} shown={String(value)} />
        </label>
      );
    case 'number': {
      const number = draft.passing ?? Number(value);
      return (
        <>
          <label>
            {caption}
            <TypedText
              field={field}
              state={state}
              draft={draft}
              shown={showNumber(number)}
              inputMode="decimal"
            />
            <span class="unit">{input.unit && showUnit(input.unit)}</span>
          </label>
          {input.slider && (
            <Slider field={field} state={state} range={input.slider} value={number} />
          )}
        </>
      );
    }
  }
}

interface TypedTextProps extends FieldProps {
  readonly draft: Draft;
  /** The value that is in force. */
  readonly shown: string;
  readonly inputMode?: 'decimal';
}

function TypedText({ field, state, draft, shown, inputMode = undefined }: TypedTextProps) {
  return (
    <input
      type="text"
      inputMode={inputMode}
      value={draft.text ?? shown}
      aria-invalid={draft.problem !== undefined}
      onInput={({ currentTarget }) => state.type(field, currentTarget.value)}
      onChange={({ currentTarget }) => void state.submit(field, currentTarget.value)}
      onBlur={({ currentTarget }) => {
        if (currentTarget !== document.activeElement) state.leave(field); // else only the window was left
      }}
    />
  );
}

interface SliderProps extends FieldProps {
  readonly range: SliderRange;
  readonly value: number;
}

function Slider({ field, state, range, value }: SliderProps) {
  return (
    <input
      type="range"
      aria-label={field.caption}
      min={range.min}
      max={range.max}
      step={range.step}
      value={value}
      onInput={({ currentTarget }) => state.preview(field, currentTarget.valueAsNumber)}
      onChange={({ currentTarget }) => void state.choose(field, currentTarget.valueAsNumber)}
    />
  );
}
