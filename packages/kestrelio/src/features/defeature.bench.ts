// Aim: the rounded rims of 200 holes are taken out of a plate in at most 10 s.
import { fastestOf } from '@zorlen/core/testing';
import { Box, Cylinder, GridLocations } from '../index.ts';

const holes = GridLocations(10, 10, 20, 10).mul(Cylinder(3, 20));
const plate = Box(210, 110, 5).cut(holes);
const rims = plate.edges().filter((edge) => edge.geomType === 'circle' && edge.center().z > 0);
const rounded = plate.fillet(rims, 0.5);
const [removed] = await fastestOf(() => rounded.removeFillets(rounded.faces()).dispose());
console.log(`The rounded rims of 200 holes taken out: ${removed!.toFixed(0)} ms`);
