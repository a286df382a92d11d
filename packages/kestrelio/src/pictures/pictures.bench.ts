// Aims: a picture of 1200 × 900 of a plate with 200 holes takes 2 s and less than 500 MB.
import { fastestOf } from '@zorlen/core/testing';
import { Box, Cylinder, GridLocations, render } from '../index.ts';

const plate = Box(210, 110, 10).cut(GridLocations(10, 10, 20, 10).mul(Cylinder(3, 20)));
const megabytes = () => process.resourceUsage().maxRSS / 1e3;
const before = megabytes();
const start = performance.now();
render(plate);
const first = performance.now() - start;
const [again] = await fastestOf(() => render(plate));
console.log(`first picture, with its triangles: ${first.toFixed(0)} ms`);
console.log(`another one: ${again!.toFixed(0)} ms`);
console.log(`memory beyond that of the model: ${(megabytes() - before).toFixed(0)} MB`);
