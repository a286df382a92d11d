import type { Vector, Wire } from 'replicad';

const POINTS = 32; // on each line: a circle is then 0.1 % too small

export const pointsOf = (outline: Wire): readonly Vector[] =>
  outline.edges.flatMap((edge) =>
    Array.from({ length: POINTS }, (_, index) => edge.pointAt(index / POINTS)),
  );
