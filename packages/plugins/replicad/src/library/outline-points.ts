import type { Vector, Wire } from 'replicad';

const ENDS = [0, 1];
const SHARES = Array.from({ length: 33 }, (_, index) => index / 32); // a circle is then 0.1 % too small

/** Points that reach as far as the outline does. Drawings of text or teeth have hundreds of lines. */
export const pointsOf = (outline: Wire): readonly Vector[] =>
  outline.edges.flatMap((edge) =>
    (edge.geomType === 'LINE' ? ENDS : SHARES).map((share) => edge.pointAt(share)),
  );
