import { getOwn, isEqual, isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import type { Format } from '../model/offers.ts';
import { captionOf, type Choice } from '../parameters/form.ts';

/** An option of an export that a person can choose. */
export interface OptionField {
  readonly name: string;
  readonly caption: string;
  readonly description: string | undefined;
  /** What holds when nothing is chosen. Without it, the program decides. */
  readonly preset: JsonValue | undefined;
  readonly input: OptionInput;
}

export type OptionInput =
  | {
      readonly kind: 'choice';
      readonly choices: readonly Choice[];
      /** What can be given in place of the choices, as an object of such numbers. */
      readonly details: readonly OptionField[];
    }
  | {
      readonly kind: 'number';
      readonly isWhole: boolean;
      readonly min: number | undefined;
      readonly max: number | undefined;
      /** The number has to be greater than this one. */
      readonly above: number | undefined;
    }
  | { readonly kind: 'text'; readonly pattern: string | undefined }
  | { readonly kind: 'tick' };

/** The form for a format's options. Lists and larger objects, such as cameras, stay as they are. */
export function optionFields({ choices, options: settled = {} }: Format): OptionField[] {
  if (!choices) return [];
  const fields = fieldsOf(firstFormOf(choices.schema), choices.defaults);
  return fields.filter(({ name }) => !Object.hasOwn(settled, name));
}

/** What nobody but the person knows of their printer. */
const printerSize = ['bedWidth', 'bedDepth', 'buildHeight'];

/** What has to be asked before the first export. Whoever has chosen options, if only to leave them, isn't asked again. */
export function fieldsToAsk(format: Format): OptionField[] {
  if (Object.hasOwn(readChosen(), format.extension)) return [];
  return optionFields(format).filter(({ name }) => printerSize.includes(name));
}

/** Whether the format is a picture that is taken of the model. */
export function takesCamera({ choices }: Format): boolean {
  const { properties } = choices ? firstFormOf(choices.schema) : {};
  return isPlainRecord(properties) && Object.hasOwn(properties, 'camera');
}

/** Of several forms of options, the defaults are those of the first. */
function firstFormOf(schema: JsonObject): JsonObject {
  const { anyOf, oneOf = anyOf } = schema;
  const [first = schema] = Array.isArray(oneOf) ? oneOf : [];
  return first as JsonObject;
}

function fieldsOf(schema: JsonObject, defaults: JsonObject = {}): OptionField[] {
  const { properties } = schema;
  return Object.entries(isPlainRecord(properties) ? properties : {}).flatMap(([name, member]) => {
    const option = member as JsonObject;
    const input = inputOf(option);
    if (!input) return [];
    const { description } = option;
    return [
      {
        name,
        caption: captionOf(option, name),
        description: typeof description === 'string' ? description : undefined,
        preset: getOwn(defaults, name) ?? option['default'],
        input,
      },
    ];
  });
}

function inputOf(option: JsonObject): OptionInput | undefined {
  const choices = choicesOf(option);
  if (choices) return { kind: 'choice', choices, details: [] };
  const { anyOf } = option;
  if (Array.isArray(anyOf)) {
    const [named, details, ...others] = anyOf as JsonObject[];
    const values = named && choicesOf(named);
    if (!values || !details || others.length > 0) return undefined;
    return { kind: 'choice', choices: values, details: fieldsOf(details) };
  }
  const numberOf = (keyword: string) => {
    const { [keyword]: limit } = option;
    return typeof limit === 'number' && Math.abs(limit) < Number.MAX_SAFE_INTEGER
      ? limit
      : undefined;
  };
  switch (option['type']) {
    case 'boolean':
      return { kind: 'tick' };
    case 'string': {
      const { pattern } = option;
      return 'const' in option
        ? undefined
        : { kind: 'text', pattern: typeof pattern === 'string' ? pattern : undefined };
    }
    case 'number':
    case 'integer':
      return {
        kind: 'number',
        isWhole: option['type'] === 'integer',
        min: numberOf('minimum'),
        max: numberOf('maximum'),
        above: numberOf('exclusiveMinimum'),
      };
    default:
      return undefined;
  }
}

/** Of a list of values, or of an object that has one such member alone. */
function choicesOf({ enum: values, type, properties }: JsonObject): Choice[] | undefined {
  if (Array.isArray(values)) {
    return values.map((value) => ({ value, title: captionOf({}, String(value)) }));
  }
  if (type !== 'object' || !isPlainRecord(properties)) return undefined;
  const [[name, member] = [], ...others] = Object.entries(properties as JsonObject);
  if (name === undefined || others.length > 0) return undefined;
  const choices = choicesOf(member as JsonObject);
  return choices?.map(({ value, title }) => ({ value: { [name]: value }, title }));
}

const chosenKey = 'qiv.exports';

/** What was chosen last for the format, as far as the model's kernel knows it. */
export function chosenOptions(format: Format): JsonObject {
  const stored = getOwn(readChosen(), format.extension);
  return isPlainRecord(stored) ? acceptedBy(optionFields(format), stored as JsonObject) : {};
}

/** Options that are left to the program aren't among the chosen ones. */
export function rememberOptions({ extension }: Format, options: JsonObject): void {
  localStorage.setItem(chosenKey, JSON.stringify({ ...readChosen(), [extension]: options }));
}

function readChosen(): JsonObject {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(chosenKey) ?? '{}');
    return isPlainRecord(stored) ? (stored as JsonObject) : {};
  } catch {
    return {};
  }
}

function acceptedBy(fields: readonly OptionField[], values: JsonObject): JsonObject {
  return Object.fromEntries(
    fields.flatMap(({ name, input }) => {
      const value = getOwn(values, name);
      return value !== undefined && isOfKind(input, value) ? [[name, value]] : [];
    }),
  );
}

function isOfKind(input: OptionInput, value: JsonValue): boolean {
  switch (input.kind) {
    case 'choice':
      return (
        input.choices.some((choice) => isEqual(choice.value, value)) ||
        (isPlainRecord(value) && isEqual(acceptedBy(input.details, value as JsonObject), value))
      );
    case 'number':
      return typeof value === 'number';
    case 'text':
      return typeof value === 'string';
    case 'tick':
      return typeof value === 'boolean';
  }
}
