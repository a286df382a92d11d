import { isJsonObject, isPlainRecord, type JsonObject, type JsonValue } from '@zorlen/core';
import type {
  MachineAction,
  MachineComponent,
  MachineDirectoryEntry,
} from '@zorlen/runtime/machines';

/** One value that a control takes. */
export interface ParameterField {
  /** The name of the parameter that the control takes. */
  readonly name: string;
  readonly label: string;
  /** What people have to know to fill it in. */
  readonly hint?: string;
  readonly input:
    | { readonly kind: 'number'; readonly minimum?: number; readonly maximum?: number }
    | { readonly kind: 'tick' }
    | { readonly kind: 'text' }
    | { readonly kind: 'choice'; readonly choices: readonly Choice[] }
    /** Any number of them, also none. */
    | { readonly kind: 'several'; readonly choices: readonly Choice[] };
  readonly isRequired: boolean;
  /** The value that holds unless the person says otherwise. */
  readonly initial?: JsonValue;
}

export interface Choice {
  readonly title: string;
  readonly value: JsonValue;
}

/** What a person has to say before a control is used; nothing when a press is enough. */
export function parameterFieldsOf(
  { configuration }: Pick<MachineAction, 'configuration'>,
  components: readonly MachineComponent[],
): readonly ParameterField[] {
  const schema = configuration.legacyProjection.inputSchema;
  const required: readonly unknown[] = Array.isArray(schema['required']) ? schema['required'] : [];
  const properties = isPlainRecord(schema['properties']) ? schema['properties'] : {};
  return Object.entries(properties as Record<string, JsonObject>).flatMap(([name, property]) => {
    const input = inputOf(property, components);
    if (!input) return [];
    const label = typeof property['title'] === 'string' ? property['title'] : labelOf(name);
    const { default: initial, description: hint } = property;
    return {
      name,
      label,
      input,
      isRequired: required.includes(name),
      ...(typeof hint === 'string' && { hint }),
      ...(initial !== undefined && { initial }),
    };
  });
}

/** What a person may say of how a program runs. Lists and records follow from the program itself. */
export function submissionFieldsOf({
  jobs,
  components,
}: MachineDirectoryEntry['descriptor']['capabilities']): readonly ParameterField[] {
  if (jobs.type !== 'supported') return [];
  return parameterFieldsOf({ configuration: jobs.submission }, components);
}

/** Returns undefined for records and for lists of what can't be chosen, which nobody types in. */
function inputOf(
  property: JsonObject,
  components: readonly MachineComponent[],
): ParameterField['input'] | undefined {
  const choices = choicesOf(property, components);
  if (choices) return { kind: 'choice', choices };
  const { type, minimum, maximum, items } = property;
  if (type === 'boolean') return { kind: 'tick' };
  if (type === 'array' && isJsonObject(items)) {
    const several = choicesOf(items, components);
    return several && { kind: 'several', choices: several };
  }
  if (type === 'array' || type === 'object') return undefined;
  if (type !== 'number' && type !== 'integer') return { kind: 'text' };
  return {
    kind: 'number',
    ...(typeof minimum === 'number' && { minimum }),
    ...(typeof maximum === 'number' && { maximum }),
  };
}

function choicesOf(
  property: JsonObject,
  components: readonly MachineComponent[],
): readonly Choice[] | undefined {
  const { enum: values, anyOf, oneOf, properties } = property;
  const variants = anyOf ?? oneOf;
  if (Array.isArray(variants) && variants.every((one) => isPlainRecord(one) && 'const' in one)) {
    return (variants as JsonObject[]).map((one) => {
      const value = one['const']!;
      return { title: typeof one['title'] === 'string' ? one['title'] : String(value), value };
    });
  }
  if (Array.isArray(values)) {
    return values.map((value: JsonValue) => ({ title: String(value), value }));
  }
  const isSlot = isPlainRecord(properties) && 'unitId' in properties && 'slotId' in properties;
  if (!isSlot) return undefined;
  return components.flatMap(({ units = [] }) =>
    units.flatMap(({ id: unitId, slots }) =>
      slots.map(({ id: slotId, label }) => ({ title: label, value: { unitId, slotId } })),
    ),
  );
}

/** "workOffset" as "Work offset". */
export function labelOf(name: string): string {
  const words = name.replaceAll(/(?<=[a-z])[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
  return words.charAt(0).toUpperCase() + words.slice(1);
}
