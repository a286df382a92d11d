/*
 * Feeds short source texts to tellUnitsOfSource and compares the descriptions that come back. One
 * schema serves the whole table: a helper passes it along with a text and flattens the result to
 * remarks by parameter name. The last test calls the function itself, as it needs a description
 * and a binding that the shared schema lacks. No file is opened, and a path counts just for its
 * ending.
 */
import type { JsonObject } from '@zorlen/core';
import { expect, test } from 'vitest';
import { tellUnitsOfSource } from './units-of-source.ts';

const number = { type: 'double' };
/**
 * Lists are looked for in a source as numbers are, so `size` can get a remark too.
 */
const lengths = { width: number, depth: number, size: { type: 'array', items: number } };
/**
 * The title already tells cm to what is inside, so "height = 4; // cm" is no news and adds
 * nothing.
 */
const box = { type: 'object', title: 'Box (cm)', properties: { height: number } };

/** What is said of the parameters after their source was read, by their names. "all" stands for the whole. */
async function remarks(source: string, path: string): Promise<Record<string, unknown>> {
  const schema = { type: 'object', properties: { ...lengths, box } };
  const read = async () => source;
  const told = await tellUnitsOfSource({ schema, defaults: {} }, path, read);
  const { properties, description: all } = told.schema as {
    properties: JsonObject;
    description?: string;
  };
  const { height } = (properties['box'] as { properties: JsonObject }).properties;
  // `height` is lifted out of `box`, and the description of the whole is wrapped like a property,
  // so that one filter serves them all. A name without a description drops out.
  const entries = Object.entries({ ...properties, height: height!, all: { description: all } });
  return Object.fromEntries(
    entries.flatMap(([name, node]) => {
      const { description } = node as { readonly description?: string };
      return description === undefined ? [] : [[name, description]];
    }),
  );
}

// Lengths are taken to be in mm unless told otherwise, so "All sizes in mm" adds nothing, yet
// "depth = 9; // mm" does where "Units: inches" holds for the whole. Two units for one name cancel
// out: `width` is in cm at the top and in inches within `lid`, so it gets none.
test.for<[told: object, source: string, path?: string]>([
  [{ depth: 'In inches' }, 'width = 4;\ndepth = 9.5; // inches'],
  [{ width: 'In cm' }, 'width = 4; // [1:20] cm\ndepth = 9; // [1:cm, 2:in]'],
  [{ width: 'In cm', size: 'In inches' }, 'width = 4; /* cm */ size = [1, 2]; // in'],
  [{ width: 'In cm' }, '// Outer width in cm\nwidth = 4;\ndepth = 9;'],
  [
    { width: 'In cm', depth: 'In cm' },
    '// Outer size in cm\nwidth = 4;\ndepth = 9;\n\nsize = [1];',
  ],
  [
    { all: 'In inches' },
    '/*\n  A shelf.\n  All sizes in inches, angles in degrees\n*/\n\nwidth = 4;',
  ],
  [{ all: 'In inches', depth: 'In mm' }, '// Units: inches\n\nwidth = 4;\ndepth = 9; // mm'],
  [{}, '// All sizes in mm\nwidth = 4;\n\n// for 3.5 inch drives\ndepth = 101.6; // 4 in'],
  [{}, 'width = 4; // cm\nmodule lid() { width = 3; // inches\n}'],
  [{}, 'height = 4; // cm'], // its group says so
  [{ width: 'In inches', depth: 'In inches' }, 'cube([width, depth, 3] * 25.4);'],
  [{ width: 'In inches' }, 'mms = 25.4;\ncube([width*mms, depth/25.4, 10*size[0]]);'],
  [{}, 'cube([1 / width * 25.4, 25.4/depth, size[0]]);'],
  [{}, 'dots = 30 / 25.4 * width;\npoints = depth * 25.4 / 72;'],
  [{}, 'pitch = 25.4;\ncube([width * pitch, depth, pitch]);'], // of that many holes
  [{ width: 'In cm' }, 'export const defaultParams = {\n  width: 4, // cm\n  depth: 9 };', 'a.ts'],
  [
    { width: 'In inches' },
    'const text = "// cm"; main = (p) => box(p.width * MM_PER_INCH)',
    'a.js',
  ],
  [{ all: 'In cm' }, '// in cm\nexport const defaultParams = {\n  width: 4, depth: 9 };', 'a.ts'],
  [{ all: 'In cm' }, 'export const defaultParams = { // cm\n  width: 4, depth: 9 };', 'a.ts'],
  [{}, '// Sizes in inches\nconst screws = [0.25, 0.5];\n\ndefaultParams = { width: 4 };', 'a.ts'],
  [{}, '// cube(width * 25.4);\ncube([width, depth, 3]); // or in *depth*'],
  [{}, 'export const defaultParams = { // the ways in\n  width: 4, depth: 9 };', 'a.ts'],
  [
    { width: 'In inches', depth: 'In cm' },
    'board({ w: `${p.width}in`, h: p.depth + "cm" })',
    'a.tsx',
  ],
  [{}, 'console.log(`${p.width} in each of ${p.depth} rows`)', 'a.ts'],
  [{}, 'def main(width=4, depth=9):\n  for side in (width, depth):\n    print(side)', 'a.py'],
  [{ width: 'In cm' }, 'interface Sizes {\n  /** Outer width (cm) */\n  width: number;\n}', 'a.ts'],
  [
    { width: 'In cm', depth: 'In inches' },
    'def main(width: float = 4,  # cm\n  depth=9):\n  """\n  depth: in inches\n  """',
    'a.py',
  ],
  [
    { width: 'In cm' },
    "[{ name: 'a', type: 'group', caption: 'Size (cm)' },\n{ name: 'width', type: 'float' }]",
    'a.jscad',
  ],
  [{}, 'width = 4; // cm', 'a.step'],
])('tells %j of the units in %j', async ([told, source, path = 'a.scad']) => {
  // All remarks are compared, so one too many fails as well. For "a.step", `read` isn't even
  // called.
  expect(await remarks(source, path)).toEqual(told);
});

// Both lines of the source tell cm. The binding at "/depth" has a unit, which leaves that node as
// it was.
test('a unit stands behind what the model says of a parameter, and beside no declared one', async () => {
  const properties = { width: { ...number, description: 'The outer one' }, depth: number };
  const { schema } = await tellUnitsOfSource(
    {
      schema: { type: 'object', properties },
      defaults: {},
      bindings: { '/depth': { unit: 'mm' } },
    },
    'a.scad',
    async () => 'width = 4; // cm\ndepth = 9; // cm',
  );
  expect(schema['properties']).toEqual({
    width: { ...number, description: 'The outer one (in cm)' },
    depth: number,
  });
});
