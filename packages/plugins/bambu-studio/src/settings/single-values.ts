/*
 * Turns the texts of preset files into typed values and back. Types are inferred from sample
 * texts; decoding and encoding then both follow the descriptor's type, and share one pattern for
 * percent texts and one word for unset values. Decoding answers undefined for a text that doesn't
 * fit, whereas encoding ends in an error that names the setting. Shaping comes last on the way
 * out: it encodes, then gives one text or a list, whichever the preset already has.
 */
import type {
  BambuSettingDescriptor,
  RawSetting,
  SettingChoice,
  SettingType,
} from './descriptors.ts';

/** What preset files have in place of an unset value. */
export const nil = 'nil';

/**
 * Takes "50%", "-.5%" and "5.%", but no plus sign, exponent or space. The anchors matter, since
 * decoding cuts off the last character and trusts the rest to be a number.
 */
export const percentPattern = /^-?(?:\d+\.?\d*|\.\d+)%$/;
const numberPattern = /^-?(?:\d+\.?\d*|\.\d+)$/;
/** Settings that are switched on or off; others may be 0 or 1 by chance. */
const flagPattern =
  /^(?:enable|is|has|use|reduce|detect|only|support_on|full_fan|no_)_|_(?:enable|enabled|only|mode|first)$/;

export type SettingValue = string | number | boolean | null;

/**
 * Tries the narrow types before the wide ones: "0" and "1" under a flag-like key give bool, "0.2"
 * and "15" give float, "0.2" with "15%" gives float-or-percent, and a mix with other text gives
 * string. It never answers int or enum, which samples alone don't settle.
 */
export function inferType(
  key: string,
  samples: readonly string[],
): { readonly type: SettingType; readonly nullable?: true; readonly unit?: '%' } {
  const set = samples.filter((sample) => sample !== nil);
  const nullable = set.length < samples.length ? ({ nullable: true } as const) : {};
  const isNumber = (sample: string) => numberPattern.test(sample);
  const isPercent = (sample: string) => percentPattern.test(sample);
  // Must come before the checks with every, which hold for an empty list and would make a number
  // or flag of a key that has no set sample.
  if (set.length === 0) return { type: 'string', ...nullable };
  if (set.every(isNumber)) {
    // Key and samples must agree: a key such as "enable_x" with a sample "2" stays a float.
    const isFlag = flagPattern.test(key) && set.every((sample) => sample === '0' || sample === '1');
    return { type: isFlag ? 'bool' : 'float', ...nullable };
  }
  if (set.every(isPercent)) return { type: 'percent', unit: '%', ...nullable };
  const isEither = set.every((sample) => isNumber(sample) || isPercent(sample));
  return { type: isEither ? 'float-or-percent' : 'string', ...nullable };
}

/** Gives nothing where the text doesn't fit the type. */
export function decodeScalar(
  { type, nullable }: Pick<BambuSettingDescriptor, 'type' | 'nullable'>,
  text: string,
): SettingValue | undefined {
  // Without nullable, the word is read like other text: a string setting gives it back as it is, a
  // float gives undefined.
  if (text === nil && nullable) return null;
  const number = numberPattern.test(text) ? Number(text) : undefined;
  switch (type) {
    case 'float':
      return number;
    case 'int':
      return /^-?\d+$/.test(text) ? Number(text) : undefined;
    case 'percent':
      // Drops the sign, so "15%" becomes 15; encodeNumber puts it back.
      return percentPattern.test(text) ? Number(text.slice(0, -1)) : undefined;
    case 'float-or-percent':
      // A percent stays text here, because 50 and "50%" mean different things to such a setting.
      return number ?? (percentPattern.test(text) ? text : undefined);
    case 'bool':
      return text === '1' ? true : text === '0' ? false : undefined;
    case 'enum':
    case 'string':
      return text;
  }
}

/** What a preset has is always one of the choices. */
export function withChoice(
  descriptor: BambuSettingDescriptor,
  current: string,
): BambuSettingDescriptor {
  const { type, choices = [], nullable } = descriptor;
  const isKnown = choices.some(({ value }) => value === current) || (nullable && current === nil);
  // Adds to a copy, so the descriptor that was passed in keeps its own choices.
  if (type !== 'enum' || isKnown) return descriptor;
  const added: SettingChoice = { value: current, title: current };
  return { ...descriptor, choices: [...choices, added] };
}

const numericTypes: readonly SettingType[] = ['float', 'int', 'percent', 'float-or-percent'];

/** Gives nothing for what is no such number. */
export function encodeNumber(
  { key, type, minimum = -Infinity, maximum = Infinity }: BambuSettingDescriptor,
  value: number,
): string | undefined {
  const fits = numericTypes.includes(type) && Number.isFinite(value);
  // A misfit in type gives undefined, so that encodeScalar can word the error; a number out of
  // range throws here, where the limits are known.
  if (!fits || (type === 'int' && !Number.isInteger(value))) return undefined;
  if (value < minimum || value > maximum) {
    throw new RangeError(
      `Bambu Studio setting "${key}" must be between ${minimum} and ${maximum}; received ${value}.`,
    );
  }
  return type === 'percent' ? `${value}%` : String(value);
}

const expectation: Readonly<Record<SettingType, string>> = {
  float: 'a number',
  int: 'a whole number',
  percent: 'a number of percent',
  'float-or-percent': 'a number, or a text such as "50%"',
  bool: 'true or false',
  enum: 'one of its choices',
  string: 'a text of one line',
};

export function encodeScalar(descriptor: BambuSettingDescriptor, value: unknown): string {
  const encoded = encodeFitting(descriptor, value);
  if (encoded !== undefined) return encoded;
  const { key, type, nullable } = descriptor;
  const orNull = nullable ? ', or null for the printer value' : '';
  throw new TypeError(
    `Bambu Studio setting "${key}" expects ${expectation[type]}${orNull}; received ${JSON.stringify(value)}.`,
  );
}

/**
 * Undefined stands for a misfit. Numbers must come as numbers: the text "0.2" is refused for a
 * float, and also for float-or-percent, which takes text just for percents.
 */
function encodeFitting(descriptor: BambuSettingDescriptor, value: unknown): string | undefined {
  const { type, nullable, choices = [] } = descriptor;
  if (value === null) return nullable ? nil : undefined;
  if (typeof value === 'number') return encodeNumber(descriptor, value);
  // Writes true as "1" and false as "0", the two texts that decodeScalar reads as bool.
  if (typeof value === 'boolean') return type === 'bool' ? String(Number(value)) : undefined;
  if (typeof value !== 'string') return undefined;
  const fits =
    (type === 'string' && !/[\r\n]/.test(value)) ||
    (type === 'enum' && choices.some((choice) => choice.value === value)) ||
    (type === 'float-or-percent' && percentPattern.test(value));
  return fits ? value : undefined;
}

/** Puts a value into the form in which the preset has the setting. */
export function shapeLike(
  raw: RawSetting,
  descriptor: BambuSettingDescriptor,
  value: unknown,
): string | string[] {
  const isListed = typeof raw !== 'string';
  if (Array.isArray(value)) {
    if (isListed) return value.map((entry) => encodeScalar(descriptor, entry));
    throw new TypeError(
      `Bambu Studio setting "${descriptor.key}" takes a single value, not a list.`,
    );
  }
  const text = encodeScalar(descriptor, value);
  // One value fills each place of the list: 3 over ["1", "2"] gives ["3", "3"]. An empty list
  // still gets one entry, or the value would be lost.
  return isListed ? Array.from({ length: Math.max(1, raw.length) }, () => text) : text;
}
