// Aim: a plate with 200 holes, told as loose faces, is read and closed in 1.5 s.
import { fastestOf } from '@zorlen/core/testing';
import { type Part, fromIges } from '../../index.ts';
import { igesText, type WrittenEntity } from './fixtures/iges-text.ts';

const [length, width, height, radius] = [210, 110, 5, 2];
const entities: WrittenEntity[] = [];
/** Gives the entity's DE number. */
const enter = (type: number, params: string, more: Partial<WrittenEntity> = {}): number =>
  2 * entities.push({ type, params, ...more }) - 1;

/**
 * Half a turn around x, taking (x, y, z) to (x, −y, −z). It is no mirror, but a counterclockwise
 * circle comes out clockwise.
 */
const upsideDown = enter(124, '1,0,0,0,0,-1,0,0,0,0,-1,0');
const boundary = (surface: number, curve: number) => enter(142, `0,${surface},0,${curve},2`);
const path = (points: readonly (readonly number[])[]) =>
  enter(106, `2,${points.length},${points.flat().join()}`, { form: 12 });
/**
 * A grid of 20 by 10, from (10, 10) to (200, 100). Centres are 10 apart and radii 2, so no hole
 * touches another or an edge, and the volume below can subtract them whole.
 */
const centres = Array.from({ length: 200 }, (_, at) => [
  10 + 10 * (at % 20),
  10 + 10 * Math.floor(at / 20),
]);

for (const z of [0, height]) {
  const plane = enter(108, `0,0,1,${z}`);
  const corners = [
    [0, 0, z],
    [length, 0, z],
    [length, width, z],
    [0, width, z],
    [0, 0, z],
  ];
  const outer = boundary(plane, path(corners));
  // An arc whose start and end are the same point is a full circle.
  const holes = centres.map(([x, y]) =>
    boundary(plane, enter(100, `${z},${x},${y},${x! + radius},${y},${x! + radius},${y}`)),
  );
  enter(144, `${plane},1,${holes.length},${outer},${holes.join()}`);
}
// Each pair is the axis that the side is square to and its place on it: [1, width] gives the plane
// y = 110.
for (const [axis, far] of [
  [0, 0],
  [0, length],
  [1, 0],
  [1, width],
] as const) {
  const across = axis === 0 ? width : length;
  const plane = enter(108, `${1 - axis},${axis},0,${far}`);
  const corners = [
    [0, 0],
    [across, 0],
    [across, height],
    [0, height],
    [0, 0],
  ];
  const points = corners.map(([along, z]) => (axis === 0 ? [far, along!, z!] : [along!, far, z!]));
  enter(144, `${plane},1,0,${boundary(plane, path(points))}`);
}
// The border of a wall goes up the seam, round the top, down the seam and back round the bottom.
// The bottom circle must run the other way, so it is written at −y and turned over.
for (const [x, y] of centres) {
  const start = `${x! + radius},${y}`;
  const bottom = enter(100, `0,${x},${y},${start},${start}`);
  const back = `${x! + radius},${-y!}`;
  const turned = enter(100, `0,${x},${-y!},${back},${back}`, { transform: upsideDown });
  const wall = enter(122, `${bottom},${start},${height}`);
  const up = enter(110, `${start},0,${start},${height}`);
  const top = enter(100, `${height},${x},${y},${start},${start}`);
  const down = enter(110, `${start},${height},${start},0`);
  enter(144, `${wall},1,0,${boundary(wall, enter(102, `4,${up},${top},${down},${turned}`))}`);
}

const file = igesText(entities);
const { volume } = fromIges(file) as Part;
const wanted = height * (length * width - centres.length * Math.PI * radius ** 2);
// Negated so that a volume of NaN fails too.
if (!(Math.abs(volume / wanted - 1) < 1e-6))
  throw new Error(`the volume is ${volume}, not ${wanted}`);

const [time] = await fastestOf(() => (fromIges(file) as Part).dispose());
console.log(
  `A plate with ${centres.length} holes, read from ${entities.length} IGES entities: ${time!.toFixed(0)} ms`,
);
