import { quantityKinds } from '@zorlen/units';

// The words by which the names of parameters tell what their numbers are. A number with a wrong unit makes a wrong
// part, and one without a unit does no harm: a word that isn't clear on its own belongs into no table but the last.

const tokens = (...lines: string[]): ReadonlySet<string> =>
  new Set(lines.flatMap((words) => words.split(' ')));

export const degreeTokens = tokens('deg degrees');
export const radianTokens = tokens('radian radians');
export const angleTokens = tokens('angle angular azimuth rotation tilt twist yaw');

const { depth, diameter, distance, height, radius, thickness, width } = quantityKinds;
export const specificLengthKinds: ReadonlyMap<string, string> = new Map(
  Object.entries({ depth, dia: diameter, diameter, distance, height, radius, thickness, width }),
);
export const genericLengthTokens = tokens(
  'clearance gap inset kerf length margin mm offset overhang overlap padding spacing tolerance',
  'bore chamfer corner counterbore fillet groove hole leg lift lip pitch recess rim standoff wall',
);

/** Things whose "size" is a length; that of a font or a grid may be anything. */
export const compoundSizeTokens = tokens('box cell cube hole nozzle tile voxel');

/** Things whose length nobody measures in millimetres, such as a list. */
export const nonGeometricLengthTokens = tokens(
  'area array color colour list nesting pixel pixels px recursion tree volume',
);

/** Words that make something else of a length or an angle, or tell another unit than those that are inferred. */
export const ambiguousTokens = tokens(
  'count divisions id index layers level levels num number samples seed segments steps subdivisions units',
  'exponent factor fraction mode multiplier pct per percent percentage power proportion ratio resolution scale type',
  'acceleration duration frequency rate rpm seconds speed time torque velocity',
  'cm feet ft in inch inches m meter meters metre metres micron microns mil mils thou um',
  'degree rad turns', // also the degree of a curve, and a radius
);
