// Aim: a loft of 50 sections of 12 edges takes at most 1 s.
import { fastestOf } from '@zorlen/core/testing';
import { loft, RegularPolygon } from '../index.ts';

const sections = Array.from({ length: 50 }, (_, i) =>
  RegularPolygon(3 + Math.sin(i / 5), 12).translate([0, 0, i / 2]),
);
const [lofted] = await fastestOf(() => loft(sections).dispose());
console.log(`A loft of 50 sections of 12 edges: ${lofted!.toFixed(0)} ms`);
