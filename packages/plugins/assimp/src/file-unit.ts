import type { JsonObject } from '@zorlen/core';
import { createKernelParameterDeclaration } from '@zorlen/runtime/kernel-services';
import type { ParameterDeclaration } from '@zorlen/types';
import { metersPerUnitOf } from './reading/units.ts';

/** Formats whose files are mere numbers. Only a person can know what was meant. */
const formatsWithoutUnit = new Set(['3ds', 'obj', 'off', 'ply', 'stl', 'wrl']);

const usualUnit = 'millimeter';

const unitSchema: JsonObject = {
  type: 'string',
  title: 'Unit of the file',
  description: 'The file has numbers only. Choose another unit when the model has the wrong size.',
  default: usualUnit,
  oneOf: [
    { const: usualUnit, title: 'Millimetres' },
    { const: 'centimeter', title: 'Centimetres' },
    { const: 'meter', title: 'Metres' },
    { const: 'inch', title: 'Inches' },
    { const: 'foot', title: 'Feet' },
  ],
};

/** Files of other programs have no parameters but their unit, where they don't tell it themselves. */
export function describeFile(path: string): ParameterDeclaration {
  const hasUnit = !formatsWithoutUnit.has(formatOf(path));
  return createKernelParameterDeclaration(
    hasUnit ? {} : { unit: usualUnit },
    {
      type: 'object',
      properties: hasUnit ? {} : { unit: unitSchema },
      additionalProperties: false,
    },
    { id: 'urn:zorlen:assimp:parameters', name: 'AssimpParameters' },
  );
}

/** How much larger than in millimetres the person wants the file to be read. */
export function chosenScale(path: string, { unit }: JsonObject): number {
  const isChosen = typeof unit === 'string' && formatsWithoutUnit.has(formatOf(path));
  return isChosen ? metersPerUnitOf(unit) / metersPerUnitOf(usualUnit) : 1;
}

function formatOf(path: string): string {
  return path.slice(path.lastIndexOf('.') + 1).toLowerCase();
}
