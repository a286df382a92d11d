import {
  escapeSegment,
  getOwn,
  isEqual,
  isPlainRecord,
  memberAt,
  type JsonObject,
  type JsonValue,
  type PlainRecord,
} from '@zorlen/core';
import {
  projectParameterField,
  remarkOn,
  resolveLocalSchema,
  resolveParameterBinding,
  ruleOutUnit,
  shownParameterValues,
  unitWordsOf,
  type ParameterFieldProjection,
  type UnitWords,
} from '@zorlen/parameters';
import type { ParameterManifest, ParameterRecord } from '@zorlen/types';
import { groupInForce } from './groups.ts';
import { nearestMultiple } from './typed-number.ts';

/** What stands in the form at one place: a field, or several under a caption. */
export type FormEntry = FormField | FormSection;

export interface FormField {
  readonly caption: string;
  /** What the model says about it. */
  readonly description?: string | undefined;
  readonly pointer: string;
  /** The group of values that it belongs to. */
  readonly group: string;
  /** The value that is in force. */
  readonly value: JsonValue;
  /** What the model itself says, where that is another value. For an item of a list it says nothing by itself. */
  readonly modelValue?: JsonValue | undefined;
  readonly input: FieldInput;
}

export interface FormSection {
  readonly caption: string;
  readonly description?: string | undefined;
  readonly pointer: string;
  /** A list that was changed beside the model, which has another one by itself. */
  readonly isOtherList?: boolean;
  readonly entries: readonly FormEntry[];
}

/** How a value is given, whichever its schema asks for. */
export type FieldInput =
  | { readonly kind: 'choice'; readonly choices: readonly Choice[] }
  | { readonly kind: 'tick' | 'text' }
  | {
      readonly kind: 'number';
      /** The unit in which the model takes the number. */
      readonly unit: string | undefined;
      /** What the model says of its unit, where that isn't the one above. */
      readonly toldUnit?: UnitWords['unit'] | undefined;
      /** The unit in which the number is shown and typed, where that is another one. */
      readonly inputUnit?: string | undefined;
      /** What the person can choose from, where the model doesn't say the unit. */
      readonly units?: readonly string[] | undefined;
      /** The number is a multiple of it. */
      readonly step?: number | undefined;
      readonly slider?: SliderRange | undefined;
    }
  /** What can't be chosen here is still shown. */
  | { readonly kind: 'fixed' };

type NumberInput = Extract<FieldInput, { readonly kind: 'number' }>;

export interface Choice {
  readonly value: JsonValue;
  readonly title: string;
}

export interface SliderRange {
  readonly min: number;
  readonly max: number;
  readonly step: number;
}

/**
 * Arranges the fields as the values are nested. What the schema doesn't know is left out. The input units are those that
 * the person has chosen, by pointer.
 */
export function arrangeForm(
  manifest: ParameterManifest,
  record: ParameterRecord,
  inputUnits: ReadonlyMap<string, string>,
): FormEntry[] {
  const group = groupInForce(record);
  const root = manifest.legacyProjection;
  const shownValues = shownParameterValues(manifest, record);
  const wordsOn = unitWordsOf(manifest, shownValues);
  /** What is said of all lengths at once stands beside none of them, and a unit that is shown need not be told again. */
  const withUnit = (description: string | undefined, { unit }: NumberInput, pointer: string) => {
    const words = wordsOn(pointer);
    if (!words || words.unit === 'some') return description;
    if (unit) return description === remarkOn(words.unit) ? undefined : description;
    const isLength = resolveParameterBinding(manifest, pointer)?.quantityKind !== undefined;
    return words.place === 'model' && isLength ? remarkOn(words.unit, description) : description;
  };
  const arrange = (
    schema: PlainRecord,
    values: object,
    modelValues: unknown,
    place: string,
  ): FormEntry[] => {
    const isList = Array.isArray(values);
    // Saved values are sorted by name, which must not move the fields.
    const names = Object.keys(isList ? values : (schema['properties'] ?? {}));
    return names.flatMap((name): FormEntry[] => {
      const member = isList ? schema['items'] : memberAt(schema['properties'], name);
      const value = memberAt(values, name) as JsonValue | undefined;
      if (!isPlainRecord(member) || value === undefined) return [];
      const caption = isList ? String(Number(name) + 1) : captionOf(member, name);
      const pointer = `${place}/${escapeSegment(name)}`;
      const itsSchema = resolveLocalSchema(root, member) as JsonObject;
      const description = textOf(member['description']) ?? textOf(itsSchema['description']);
      const entry = { caption, description, pointer };
      const modelValue = isList
        ? undefined
        : (memberAt(modelValues, name) as JsonValue | undefined);
      if (typeof value === 'object' && value !== null) {
        const isOtherList =
          Array.isArray(value) && modelValue !== undefined && !isEqual(value, modelValue);
        const entries = arrange(itsSchema, value, modelValue, pointer);
        return [{ ...entry, isOtherList, entries }];
      }
      const input = inputFor(itsSchema, () => {
        const field = projectParameterField(manifest, pointer, group);
        const claimed = getOwn(group.units ?? {}, pointer);
        // Radians are never a mere guess: a name such as "twistRadians" or a value such as Math.PI / 6 tells them.
        const ownUnit = resolveParameterBinding(manifest, pointer)?.unit;
        const isInRadians = ownUnit === 'rad' && field.nativeUnit === 'rad';
        const isUnitOpen =
          !isInRadians && (claimed !== undefined || field.inferredFields.includes('unit'));
        const chosenUnit = inputUnits.get(pointer);
        // A claim of millimetres is left when the person takes another one back.
        const isChosen = claimed !== undefined && claimed !== 'mm';
        const words = isChosen ? undefined : wordsOn(pointer);
        return { ...field, isUnitOpen, chosenUnit, words };
      });
      const about = input.kind === 'number' ? withUnit(description, input, pointer) : description;
      const field = { ...entry, description: about, group: record.activeGroup, value, input };
      return [{ ...field, modelValue: modelValue === value ? undefined : modelValue }];
    });
  };
  const modelRecord = { ...record, groups: { [record.activeGroup]: { ...group, values: {} } } };
  const modelValues = shownParameterValues(manifest, modelRecord);
  return arrange(root, shownValues, modelValues, '');
}

/** "holeDiameter" is read as "Hole diameter". */
export function captionOf({ title }: PlainRecord, name: string): string {
  if (typeof title === 'string') return title;
  const words = name.replaceAll('_', ' ').replace(/(?<=[a-z\d])[A-Z](?![A-Z])/g, ' $&');
  return words.charAt(0).toUpperCase() + words.slice(1).toLowerCase();
}

/** Of the kinds that are guessed from names, by their codes. */
const guessedUnits: readonly (readonly string[])[] = [
  ['mm', 'cm', 'm', '[in_i]', '[ft_i]'],
  ['deg', 'rad'],
];

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value.trim() : undefined;
}

interface ProjectedField extends ParameterFieldProjection {
  /** Whether the unit is only a guess, or the person's word. */
  readonly isUnitOpen: boolean;
  /** The unit in which the person wants to see and type it. */
  readonly chosenUnit: string | undefined;
  readonly words: UnitWords | undefined;
}

function inputFor(schema: JsonObject, project: () => ProjectedField): FieldInput {
  const choices = choicesOf(schema);
  const { type } = schema;
  if (choices) return { kind: 'choice', choices };
  if (type === 'boolean') return { kind: 'tick' };
  if (type === 'string') return { kind: 'text' };
  if (type !== 'number' && type !== 'integer') return { kind: 'fixed' };
  const { nativeUnit, constraints, isUnitOpen, chosenUnit, words } = project();
  const isGuessWrong = isUnitOpen && words && nativeUnit && ruleOutUnit(words, nativeUnit);
  const unit = isGuessWrong ? undefined : nativeUnit;
  const toldUnit = unit ? undefined : words?.unit;
  const units = isUnitOpen ? guessedUnits.find((kind) => kind.includes(unit!)) : undefined;
  // The model may have become another one since the person chose.
  const inputUnit = units?.find((offered) => offered === chosenUnit);
  const { minimum: min, maximum: max, multipleOf } = constraints;
  const ownStep = typeof multipleOf === 'number' ? multipleOf : undefined;
  const step = ownStep ?? (type === 'integer' ? 1 : undefined);
  const number = { kind: 'number', unit, toldUnit, inputUnit, units, step } as const;
  if (typeof min !== 'number' || typeof max !== 'number') return number;
  if (ownStep)
    return { ...number, slider: { min: firstMultiple(min, ownStep), max, step: ownStep } };
  const fineStep = 10 ** Math.round(Math.log10((max - min) / 100)); // 0.1, 1, 10 and so on
  // Whole numbers without a unit mostly count something, such as teeth: a slider offers no 16.3 of them.
  const { default: initial, examples = [] } = schema;
  const known = [min, max, initial, examples].flat();
  const isCount = !unit && !toldUnit && max - min > 1 && known.every(Number.isInteger);
  const leastStep = step ?? (isCount ? 1 : 0);
  return { ...number, slider: { min, max, step: Math.max(leastStep, fineStep) } };
}

/** Sliders count their steps from the lower limit, and models count them from 0. */
function firstMultiple(min: number, step: number): number {
  return nearestMultiple(min + step * (0.5 - 1e-9), step);
}

function choicesOf({ enum: values, oneOf }: JsonObject): Choice[] | undefined {
  if (Array.isArray(values)) return values.map((value) => ({ value, title: String(value) }));
  if (!Array.isArray(oneOf)) return undefined;
  const choices = oneOf.filter(
    (choice) => isPlainRecord(choice) && 'const' in choice,
  ) as JsonObject[];
  if (choices.length < oneOf.length) return undefined;
  return choices.map(({ const: value = null, title = value }) => ({ value, title: String(title) }));
}
