import { readNumber, showNumber } from './typed-number.ts';

export interface NumberLimits {
  readonly isWhole?: boolean | undefined;
  readonly min?: number | undefined;
  readonly max?: number | undefined;
  /** The number has to be greater than this one. */
  readonly above?: number | undefined;
  /** Thousands are likelier than decimals, as for turns a minute. */
  readonly expectsThousands?: boolean | undefined;
}

interface NumberInputProps extends NumberLimits {
  /** What stands there at first. Another number needs another `key`. */
  readonly initial?: number | undefined;
  readonly name?: string;
  readonly placeholder?: string;
  readonly required?: boolean;
  /** Nothing stands for an empty field, and for what can't be taken: its form isn't submitted then. */
  readonly onInput?: (value: number | undefined) => void;
}

/** A field for a number without a unit. The browser's own goes by the browser's language, which makes 2 of "0,2". */
export function NumberInput({
  initial,
  name,
  placeholder,
  required,
  onInput,
  ...limits
}: NumberInputProps) {
  return (
    <input
      type="text"
      inputMode="decimal"
      name={name}
      placeholder={placeholder}
      required={required}
      defaultValue={initial === undefined ? '' : showNumber(initial)}
      onInput={({ currentTarget }) => {
        const { value, problem = '' } = readField(currentTarget.value, limits);
        currentTarget.setCustomValidity(problem);
        onInput?.(value);
      }}
    />
  );
}

/** Gives neither a number nor a problem for an empty field. */
export function readField(
  text: string,
  { isWhole = false, min, max, above, expectsThousands = isWhole }: NumberLimits = {},
): { readonly value?: number; readonly problem?: string } {
  if (!text.trim()) return {};
  const typed = readNumber(text, '1', { expectsThousands });
  if ('problem' in typed) return typed;
  const { value, unit } = typed;
  if (unit !== '1') return { problem: 'Only the number, please.' };
  if (isWhole && !Number.isInteger(value)) return { problem: 'A whole number, please.' };
  if (min !== undefined && value < min) return { problem: `At least ${showNumber(min)}, please.` };
  if (max !== undefined && value > max) return { problem: `At most ${showNumber(max)}, please.` };
  if (above !== undefined && value <= above) {
    return { problem: `More than ${showNumber(above)}, please.` };
  }
  return { value };
}
