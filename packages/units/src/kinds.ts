/*
 * Decides which quantity kinds belong together and which kind an operation gives. Kinds are looked
 * up by URI to find their family, and the rules for products, quotients, powers and roots are
 * keyed by family instead of by single kinds. Comparing and adding is stricter than deriving:
 * there a shared family is not enough. An unknown kind yields undefined or an indeterminate
 * refusal, never a guess.
 */
import type { Quantity, QuantityResult } from '@zorlen/types';
import { invalid, refusal, success } from './results.ts';

/**
 * The quantity kinds whose meaning the system knows, by their names in the QUDT vocabulary. A family
 * groups the kinds that measure the same thing; its first one is its general kind.
 */
const families = {
  length: [
    'Length',
    'Width',
    'Height',
    'Depth',
    'Thickness',
    'Distance',
    'Diameter',
    'Radius',
    'RadiusOfCurvature',
  ],
  area: ['Area', 'CrossSectionalArea'],
  volume: ['Volume'],
  angle: ['PlaneAngle'],
  ratio: ['DimensionlessRatio'],
  time: ['Time'],
  frequency: ['Frequency'],
  velocity: ['Velocity'],
  acceleration: ['Acceleration'],
  angularVelocity: ['AngularVelocity'],
  mass: ['Mass'],
  density: ['Density'],
  force: ['Force'],
  torque: ['Torque'],
  pressure: ['Pressure', 'Stress', 'ModulusOfElasticity'],
  energy: ['Energy'],
  power: ['Power'],
  temperature: ['Temperature', 'ThermodynamicTemperature'],
  electricCurrent: ['ElectricCurrent'],
  voltage: ['Voltage'],
} as const;

export type KindFamily = keyof typeof families;
type KindName = (typeof families)[KindFamily][number];

export interface KindRule {
  readonly family: KindFamily;
}

const uriOf = (name: KindName) => `http://qudt.org/vocab/quantitykind/${name}`;
const kindNames = Object.values(families).flat();
const familyNames = Object.keys(families) as KindFamily[];

/** Each known kind's URI by its name, such as `quantityKinds.diameter`. */
export const quantityKinds = Object.freeze(
  Object.fromEntries(
    kindNames.map((name) => [name.charAt(0).toLowerCase() + name.slice(1), uriOf(name)]),
  ) as Record<Uncapitalize<KindName>, string>,
);

/**
 * Inverts `families`, so that a kind's URI leads straight to its family.
 */
const rules = new Map<string, KindRule>(
  familyNames.flatMap((family) => families[family].map((name) => [uriOf(name), { family }])),
);

const { length, area, volume, time, velocity, mass, density, force, pressure } = quantityKinds;

/**
 * Keys are "left operator right" in family names, and order counts, so a product of two different
 * families needs an entry each way. Combinations without an entry get no kind: force times length
 * could be a torque or an energy.
 */
const binaryDerivedKinds: Readonly<Record<string, string>> = {
  'length multiply length': area,
  'length multiply area': volume,
  'area multiply length': volume,
  'area divide length': length,
  'volume divide length': area,
  'volume divide area': length,
  'length divide time': velocity,
  'length divide velocity': time,
  'velocity multiply time': length,
  'time multiply velocity': length,
  'velocity divide time': quantityKinds.acceleration,
  'angle divide time': quantityKinds.angularVelocity,
  'mass divide volume': density,
  'mass divide density': volume,
  'density multiply volume': mass,
  'volume multiply density': mass,
  'force divide area': pressure,
  'pressure multiply area': force,
  'area multiply pressure': force,
};

/**
 * The number is part of the key, so only these exact exponents match.
 */
const exponentDerivedKinds: Readonly<Record<string, string>> = {
  'length power 2': area,
  'length power 3': volume,
  'area root 2': length,
  'volume root 3': length,
};

export function getKindRule(kind: unknown): KindRule | undefined {
  return typeof kind === 'string' ? rules.get(kind) : undefined;
}

/** The kind of a product, quotient, power or root, where it is known. */
export function derivedKind(
  operator: string,
  left: string,
  right: string | number,
): string | undefined {
  // Width times length becomes "length multiply length" and gives an area, since both kinds are in
  // the length family. The result is the kind named in the table, however specific the operands
  // were.
  const family = getKindRule(left)?.family;
  if (family === undefined) return undefined;
  // A numeric `right` is the exponent of a power or root; a string is the kind of a second
  // operand.
  if (typeof right === 'number') return exponentDerivedKinds[`${family} ${operator} ${right}`];
  const rightFamily = getKindRule(right)?.family;
  if (rightFamily === undefined) return undefined;
  const kind = binaryDerivedKinds[`${family} ${operator} ${rightFamily}`];
  // The table comes first; only a quotient it lacks, within one family, becomes a ratio. A
  // diameter divided by a radius is therefore a ratio, although the two cannot be compared.
  if (kind === undefined && operator === 'divide' && family === rightFamily) {
    return quantityKinds.dimensionlessRatio;
  }
  return kind;
}

/** The kind that two quantities share, so that they can be compared or added. */
export function knownCompatibleKind(
  left: Pick<Quantity, 'kind'>,
  right: Pick<Quantity, 'kind'>,
): QuantityResult<string> {
  const [leftRule, rightRule] = [getKindRule(left.kind), getKindRule(right.kind)];
  // An undefined kind has no rule and is already caught by `!leftRule`; the last condition narrows
  // the type for the returns below.
  if (!leftRule || !rightRule || left.kind === undefined) {
    return refusal(
      'indeterminate',
      'SEMANTICS_UNRESOLVED',
      'Known quantity kinds are required for this operation.',
    );
  }
  if (left.kind === right.kind) return success(left.kind);
  // A diameter compares with a length, but not with a radius.
  const general = uriOf(families[leftRule.family][0]);
  // One side must be the family's general kind, and the result takes that kind: a width and a
  // length give a length, a width and a diameter are refused.
  if (leftRule.family === rightRule.family && (left.kind === general || right.kind === general)) {
    return success(general);
  }
  return invalid('KIND_MISMATCH', 'Kinds are not a reviewed compatible pair.');
}
