import { getOwn, type JsonObject } from '@zorlen/core';
import { createKernelParameterDeclaration } from '@zorlen/runtime/kernel-services';
import type { ParameterDeclaration } from '@zorlen/types';
import type { Plate } from './reading/print-project.ts';
import { metersPerUnitOf } from './reading/units.ts';

/** Formats whose files are mere numbers. Only a person can know what was meant. */
const formatsWithoutUnit = new Set(['3ds', 'obj', 'off', 'ply', 'stl', 'wrl']);

const usualUnit = 'millimeter';

const whatItChanges =
  'Choose another unit when the model has the wrong size. Models that import the file take its numbers as millimetres.';

const unitSchema = {
  type: 'string',
  title: 'Unit of the file',
  description: `The file has numbers only. ${whatItChanges}`,
  default: usualUnit,
  oneOf: [
    { const: usualUnit, title: 'Millimetres' },
    { const: 'centimeter', title: 'Centimetres' },
    { const: 'meter', title: 'Metres' },
    { const: 'inch', title: 'Inches' },
    { const: 'foot', title: 'Feet' },
  ],
} as const;

const unitsOfSketchUp: Readonly<Record<string, string>> = {
  inches: 'inch',
  feet: 'foot',
  mm: usualUnit,
  cm: 'centimeter',
  m: 'meter',
  millimeters: usualUnit,
  centimeters: 'centimeter',
  meters: 'meter',
};

/** The unit that the comments at the beginning of an OBJ file name, as those of SketchUp do. */
export function unitInComments(path: string, bytes: Uint8Array | undefined): string | undefined {
  if (formatOf(path) !== 'obj' || !bytes) return undefined;
  const start = new TextDecoder().decode(bytes.subarray(0, 1000));
  const [, name = ''] = /^# File units = (\w+)/m.exec(start) ?? [];
  return getOwn(unitsOfSketchUp, name.toLowerCase());
}

function schemaOfUnit(told: string | undefined): JsonObject {
  const unit = unitSchema.oneOf.find(({ const: id }) => id === told);
  if (!unit) return unitSchema;
  const description = `The file says ${unit.title.toLowerCase()}. ${whatItChanges}`;
  return { ...unitSchema, description, default: unit.const };
}

const ALL_PLATES = 'all';

/**
 * Files of other programs have no parameters but their unit, where they don't tell it themselves, and the plate of a
 * print project that has several.
 */
export function describeFile(
  path: string,
  {
    plates = [],
    unit,
  }: { readonly plates?: readonly Plate[]; readonly unit?: string | undefined } = {},
): Promise<ParameterDeclaration> {
  const properties: JsonObject = {
    ...(formatsWithoutUnit.has(formatOf(path)) && { unit: schemaOfUnit(unit) }),
    ...(plates.length > 1 && { plate: schemaOfPlates(plates) }),
  };
  const defaults = Object.entries(properties).map(([name, schema]) => [
    name,
    (schema as JsonObject)['default']!,
  ]);
  return createKernelParameterDeclaration(
    Object.fromEntries(defaults) as JsonObject,
    { type: 'object', properties, additionalProperties: false },
    { id: 'urn:zorlen:assimp:parameters', name: 'AssimpParameters' },
  );
}

function schemaOfPlates(plates: readonly Plate[]): JsonObject {
  const choices = plates.map(({ id, name }) => ({
    const: id,
    title: name ? `Plate ${id}: ${name}` : `Plate ${id}`,
  }));
  return {
    type: 'string',
    title: 'Plate',
    description: 'The project has several, which lie side by side. A printer prints one at a time.',
    default: ALL_PLATES,
    oneOf: [{ const: ALL_PLATES, title: 'All plates' }, ...choices],
  };
}

/** The id of the plate that the person wants to see alone. */
export function chosenPlate({ plate }: JsonObject): string | undefined {
  return typeof plate === 'string' && plate !== ALL_PLATES ? plate : undefined;
}

/** How much larger than in millimetres the person wants the file to be read, or the file itself. */
export function chosenScale(
  path: string,
  { unit: chosen }: JsonObject,
  told: string | undefined,
): number {
  const unit = chosen ?? told;
  const isChosen = typeof unit === 'string' && formatsWithoutUnit.has(formatOf(path));
  return isChosen ? metersPerUnitOf(unit) / metersPerUnitOf(usualUnit) : 1;
}

function formatOf(path: string): string {
  return path.slice(path.lastIndexOf('.') + 1).toLowerCase();
}
