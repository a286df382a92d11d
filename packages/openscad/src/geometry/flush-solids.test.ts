/*
 * Random blocks, each made in one of several ways, are stacked flush or cut through one another.
 * The surface area of the result is compared with one worked out from the areas of the two blocks
 * rendered alone, so a sliver or gap where faces should coincide shows up as a difference.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { readGlbJson } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { OpenScadEngine } from '../engine.ts';
import { renderModel } from '../fixtures/render-model.ts';

type Size = readonly [width: number, depth: number, height: number];

/** Ways to make a block that stands in the middle of the floor. */
const blocks: readonly ((size: Size, file: string) => string)[] = [
  ([width, depth, height]) =>
    `translate([${-width / 2}, ${-depth / 2}, 0]) cube([${width}, ${depth}, ${height}]);`,
  ([width, depth, height]) =>
    `translate([0, 0, ${height / 2}]) cube([${width}, ${depth}, ${height}], center = true);`,
  (size) =>
    `polyhedron(${JSON.stringify(cornersOf(size))}, ${JSON.stringify(sides.map((side) => side.toReversed()))});`,
  ([width, depth, height]) => `linear_extrude(${height}) square([${width}, ${depth}], true);`,
  ([width, depth, height]) =>
    `linear_extrude(${height}, twist = 90) square([${width}, ${depth}], true);`,
  ([width, depth, height]) =>
    // with something else in it that is turned otherwise
    `intersection() { translate([${-width / 2}, ${-depth / 2}, 0]) cube([${width}, ${depth}, ${height}]); rotate(45) cube(200, center = true); }`,
  (_, file) => `import("${file}");`,
];

// Numbers such as 4.45 have no exact end, and each way to make a block may round them otherwise.
test.for(trialSeeds(1, 2, 3))(
  'what stands on a block is joined to it, and what is cut through it leaves a hole (seed %i)',
  async (seed) => {
    const random = createRandom(seed);
    // Steps of a hundredth, from `least` to just below `most`.
    const between = (least: number, most: number) =>
      (least * 100 + random((most - least) * 100)) / 100;
    // One engine serves all steps although the same file names hold other bytes each time, so
    // imports must follow the content.
    const engine = new OpenScadEngine();
    for (let step = 0; step < 30; step += 1) {
      const height = between(1, 20);
      const isHole = random(2) === 1;
      const lower: Size = [between(20, 40), between(20, 40), height];
      // Even 8 by 8 turned by 45 degrees and moved by 2 reaches only about 7.7 from the middle,
      // less than the 10 that the narrowest lower block has. The foot therefore never crosses an
      // edge.
      const upper: Size = [between(2, 8), between(2, 8), isHole ? height : between(1, 20)];
      const binaryFiles = new Map([
        ['lower.stl', stlOf(lower)],
        ['upper.stl', stlOf(upper)],
      ]);
      const turn = ['', 'rotate([12, 34, 56])'][random(2)]!; // each by itself
      const [a, b] = [
        `${turn} ${blocks[random(blocks.length)]!(lower, 'lower.stl')}`,
        `${['', 'rotate(45)'][random(2)]!} ${blocks[random(blocks.length)]!(upper, 'upper.stl')}`,
      ];
      // A hole starts at the floor and has the block's own height, so both of its ends are flush.
      const place = [between(-2, 2), between(-2, 2), isHole ? 0 : height];
      const source = isHole
        ? `difference() { ${a} ${turn} translate([${place.join()}]) ${b} }`
        : `union() { ${a} ${turn} translate([${place.join()}]) ${b} }`;
      const areaOf = async (text: string) =>
        (await renderModel(text, { binaryFiles }, engine)).area;
      const foot = upper[0] * upper[1];
      // Joining hides the foot on both blocks. A hole takes it from the block's two ends, and the
      // cutter's own two ends don't appear either: 20 × 20 × 10 with a 2 × 2 × 10 hole gives 1600
      // + 88 - 4 × 4 = 1672.
      const expected = (await areaOf(a)) + (await areaOf(b)) - (isHole ? 4 : 2) * foot;
      const { area, bytes } = await renderModel(source, { binaryFiles }, engine);
      // The source stands on both sides so that a failure prints the model.
      expect([source, readGlbJson(bytes).nodes?.length, area.toFixed(3)]).toEqual([
        source,
        1,
        expected.toFixed(3),
      ]);
    }
  },
);

/**
 * The floor's corners come first, then those above them in the same order; `sides` relies on these
 * numbers.
 */
function cornersOf([width, depth, height]: Size): number[][] {
  const [x, y] = [width / 2, depth / 2];
  return [0, height].flatMap((z) => [
    [-x, -y, z],
    [x, -y, z],
    [x, y, z],
    [-x, y, z],
  ]);
}

/** Counter-clockwise as seen from outside. */
const sides = [
  [3, 2, 1, 0],
  [4, 5, 6, 7],
  [0, 1, 5, 4],
  [1, 2, 6, 5],
  [2, 3, 7, 6],
  [3, 0, 4, 7],
];

function stlOf(size: Size): Uint8Array {
  const corners = cornersOf(size);
  const triangles = sides.flatMap(([a, b, c, d]) => [
    [a!, b!, c!],
    [a!, c!, d!],
  ]);
  // Binary STL: 84 bytes up to the first triangle, then 50 for each, whose first 12 are the
  // normal, left at zero. Twelve triangles make 684 bytes.
  const view = new DataView(new ArrayBuffer(84 + triangles.length * 50));
  view.setUint32(80, triangles.length, true);
  for (const [index, triangle] of triangles.entries()) {
    for (const [at, value] of triangle.flatMap((corner) => corners[corner]!).entries()) {
      view.setFloat32(84 + index * 50 + 12 + at * 4, value, true);
    }
  }
  return new Uint8Array(view.buffer);
}
