/*
 * Checks the board from single shapes up to the finished model, and the scale that drawings carry.
 * Tables of cases cover colours, pads, holes and pours, while one small circuit runs the whole way
 * to a GLB that is read back. The shape tests share one instance of manifold-3d, which has to be
 * started before them. They draw their regions inside the test and compare rounded sizes and
 * areas. The board and the square serve several tests, which copy them when they need other
 * values.
 */
import { Document, getBounds } from '@gltf-transform/core';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import startManifold from 'manifold-3d';
import { expect, test } from 'vitest';
import type { CircuitElement, CircuitJson } from '../circuit-json.ts';
import { withPcbScale, withViewBox } from '../drawings.ts';
import { boardColorsOf, parseCssColor } from './colors.ts';
import { circuitJsonToGlb } from './conversion.ts';
import { brepPourShape, npthShape, platedHoleShapes, smtPadShape } from './pad-shapes.ts';
import { classifyComponentColor } from './part-materials.ts';
import { boardSlabTest } from './present.ts';
import { convexHull, createShapes, type Contour, type Region } from './shapes.ts';

const library = await startManifold();
// The library's classes can't be used before this call.
library.setup();
const shapes = createShapes(library);

// The cases fix the edges of the parser: spaces and case don't matter, a missing blue counts as 0,
// and alpha is dropped. The name toString must not be found through the prototype of the table of
// names.
test.for<[value: unknown, color: readonly number[] | undefined]>([
  [' #00FF00 ', [0, 1, 0]],
  ['#0f0', undefined],
  ['rgb(255, 128)', [1, 128 / 255, 0]],
  ['rgba(0,0,255,0.5)', [0, 0, 1]],
  ['Brown', [1, 0.5, 0]],
  ['toString', undefined],
  ['hsl(1, 1%, 1%)', undefined],
  [5, undefined],
])('reads %j as a colour', ([value, color]) => {
  expect(parseCssColor(value, { brown: [1, 0.5, 0] })).toEqual(color);
});

test('a board says its colours for both sides or for one, and gets a print that can be read', () => {
  const colorsOf = (fields: object) => boardColorsOf({ type: 'pcb_board', ...fields });
  const green = boardColorsOf(undefined);
  expect(green.silkColor[0]).toBeGreaterThan(0.9);
  // The print turns dark on a white mask, where the usual light one couldn't be read.
  const white = colorsOf({ solder_mask_color: '#ffffff' });
  expect(white).toMatchObject({ maskColor: [1, 1, 1], bottomMaskColor: [1, 1, 1] });
  expect(white.silkColor[0]).toBeLessThan(0.1);
  // A colour for one side that can't be read falls back to the default green, not to the colour
  // for both sides. The bottom names none of its own and so takes the red.
  const fields = { top_solder_mask_color: 'unknown', solder_mask_color: '#ff0000' };
  expect(colorsOf(fields)).toMatchObject({
    maskColor: green.maskColor,
    bottomMaskColor: [1, 0, 0],
  });
});

/** The width, the height and the area of a region, which it frees. */
function measure(region: Region | undefined): number[] | undefined {
  // Undefined stays distinct from an empty region: the first means that nothing was drawn, the
  // second has an area of 0.
  if (!region) return undefined;
  const { min, max } = region.bounds();
  const measures = [max[0] - min[0], max[1] - min[1], region.area()];
  region.delete();
  // Rounding to two places hides float noise, but not that circles are polygons: one of radius 1
  // measures 3.12 instead of 3.14.
  return measures.map((value) => Number(value.toFixed(2)));
}

/**
 * Runs clockwise with y upwards, so the polygon and pour cases also show that the direction of the
 * points doesn't matter.
 */
const square = [
  { x: 0, y: 0 },
  { x: 0, y: 2 },
  { x: 2, y: 2 },
  { x: 2, y: 0 },
];
/**
 * The place is off the origin, and fields come last so that a case can override any default.
 */
const element = (fields: object) => ({ type: 'pad', x: 1, y: 2, ...fields }) as CircuitElement;
const pad = (fields: object, grow = 0) => smtPadShape(shapes, element(fields), grow);
/**
 * The margin of 0.1 widens the pad but not the drill: an outer diameter of 1.8 measures 2, while a
 * slot of 2 by 1 keeps its size.
 */
const hole = (fields: object) => platedHoleShapes(shapes, element(fields), 0.1);
const slot = { hole_width: 2, hole_height: 1, ccw_rotation: 90 };

// Each region is a function, so that it is drawn when its test runs and not while the table is
// built. Areas can be worked out by hand: a pill of 3 by 1 is a middle of 2 by 1 and a circle of
// 0.78, which makes 2.78. A corner radius of 9 on the same pad is held to half its height and
// gives the same.
test.for<[what: string, region: () => Region | undefined, measures: number[] | undefined]>([
  ['a round pad', () => pad({ shape: 'circle', radius: 1 }), [2, 2, 3.12]],
  [
    'a turned pill',
    () => pad({ shape: 'pill', width: 3, height: 1, ccw_rotation: 90 }),
    [1, 3, 2.78],
  ],
  [
    'corners larger than the pad',
    () => pad({ width: 3, height: 1, corner_radius: 9 }),
    [3, 1, 2.78],
  ],
  ['a grown pad with round corners', () => pad({ width: 2, height: 1 }, 0.5), [3, 2, 5.78]],
  ['a clockwise polygon', () => pad({ shape: 'polygon', points: square }), [2, 2, 4]],
  ['a polygon never shrinks', () => pad({ shape: 'polygon', points: square }, -1), [2, 2, 4]],
  [
    'two points are no polygon',
    () => pad({ shape: 'polygon', points: square.slice(2) }),
    undefined,
  ],
  [
    'the pad around a drill',
    () => hole({ shape: 'circle', outer_diameter: 1.8 }).pad,
    [2, 2, 3.12],
  ],
  ['a drill that is a slot', () => hole({ shape: 'pill', ...slot }).drill, [1, 2, 1.78]],
  ['a pad without a drill', () => hole({ shape: 'circle' }).drill, undefined],
  [
    'a hole by its width',
    () => npthShape(shapes, element({ hole_width: 1, hole_shape: 'square' }), 0.1),
    [1.2, 1.2, 1.44],
  ],
  [
    'a pour with a hole',
    () =>
      brepPourShape(shapes, {
        outer_ring: { vertices: square },
        inner_rings: [{ vertices: square.map(({ x, y }) => ({ x: x / 2, y: y / 2 })) }, {}],
      }),
    [2, 2, 3],
  ],
  ['a pour without a ring', () => brepPourShape(shapes, {}), undefined],
  ['nothing', () => shapes.union([]), [Infinity, Infinity, 0]],
])('draws %s', ([, draw, measures]) => {
  expect(measure(draw())).toEqual(measures);
});

// The bent line covers 16.9 and the single point adds a dot of 3.12, together 20.02. The dot at x
// 9 stretches the width from -1 to 10, which is 11. The square has no width and must add nothing.
test('a line has round ends, and one without a width is none', () => {
  const contours: Contour[] = [];
  shapes.strokeContours(
    contours,
    [
      { x: 0, y: 0 },
      { x: 3, y: 0 },
      { x: 3, y: 4 },
    ],
    2,
  );
  shapes.strokeContours(contours, [{ x: 9, y: 0 }], 2);
  shapes.strokeContours(contours, square, 0);
  const { fill } = shapes;
  expect(measure(fill(contours))).toEqual([11, 6, 20.02]);
  // Of the two extra points, one lies on an edge and one inside, so the hull keeps the four
  // corners.
  expect(convexHull([...square, { x: 1, y: 0 }, { x: 1, y: 1 }])).toHaveLength(4);
});

/**
 * Spans x from -5 to 15 and y from -5 to 5. The centre is off the origin so that a board wrongly
 * moved to the middle would show.
 */
const board = { type: 'pcb_board', center: { x: 5, y: 0 }, width: 20, height: 10 };
const circuit: CircuitJson = [
  board,
  { type: 'pcb_smtpad', shape: 'rect', x: 9, y: 3, width: 2, height: 1, layer: 'top' },
  { type: 'pcb_hole', hole_shape: 'circle', hole_diameter: 2, x: 0, y: 0 },
  { type: 'pcb_silkscreen_text', text: 'A\\nB', layer: 'bottom', font_size: 1 },
];

test('a board lies where its coordinates say, in the axes and the unit that are asked for', async () => {
  const [, ...rest] = circuit;
  // With its centre at y 2 the board spans y from -3 to 7. With y up, the circuit's y becomes the
  // negative z, hence -0.007 to 0.003 metres.
  const aside = [{ ...board, center: { x: 5, y: 2 } }, ...rest];
  for (const [coordinateSystem, length, corners] of [
    ['y-up', 'meter', [-0.005, -0.001, -0.007, 0.015, 0.001, 0.003]],
    ['z-up', 'millimeter', [-5, -3, -0.8, 15, 7, 0.78]],
  ] as const) {
    const convention = { coordinateSystem, unit: { length } };
    // In millimetres the height is uneven, from -0.8 to 0.78: the print on the bottom stands 0.05
    // out from the core, while the highest layer on top is the pad's copper at 0.03.
    const { content } = await circuitJsonToGlb(aside, convention, { includeEdges: true });
    const root = (await readGltfDocument(content)).getRoot();
    const [wrapper, ...others] = root.listScenes()[0]!.listChildren();
    expect([wrapper!.getName(), others]).toEqual(['tscircuit', []]);
    const { min, max } = getBounds(wrapper!);
    expect([...min, ...max].map((end) => Math.round(end * 1000) / 1000)).toEqual(corners);
    const [node, ...slabs] = wrapper!.listChildren();
    expect([node!.getName(), slabs]).toEqual(['pcb', []]);
    const layers = node!.getMesh()!.listPrimitives();
    // Layers without area must leave no primitive: this circuit has no plated hole, no copper
    // under the mask and no print on top.
    expect(layers.map((layer) => layer.getMaterial()!.getName())).toEqual([
      'pcb-core',
      'pcb-mask-top',
      'pcb-finish',
      'pcb-mask-bottom',
      'pcb-silkscreen-bottom',
      'qiv-edge-material',
    ]);
  }
});

test('the slab is told by its size, unless it is a part', () => {
  // The second board has no size and must not disturb the match with the first.
  const isSlab = boardSlabTest([board, { type: 'pcb_board' }]);
  const document = new Document();
  const nodeOf = (x: number, y: number, z: number, extras = {}) => {
    // Two opposite corners are enough here, because the size is what tells a slab. The thickness
    // is y.
    const corners = new Float32Array([0, 0, 0, x, y, z]);
    const positions = document.createAccessor().setType('VEC3').setArray(corners);
    const primitive = document.createPrimitive().setAttribute('POSITION', positions);
    const mesh = document.createMesh().addPrimitive(primitive);
    return document.createNode().setMesh(mesh).setExtras(extras);
  };
  // A part can be as large as the board, so a node that names its component is refused even when
  // its size fits.
  const display = { tscircuit: { componentName: 'LCD1' } };
  expect(
    [
      nodeOf(20, 1.7, 10),
      nodeOf(20, 1.9, 10),
      nodeOf(20.5, 1.6, 10),
      nodeOf(20, 1.6, 10, display),
      document.createNode(),
    ].map(isSlab),
  ).toEqual([true, false, false, false, false]);
});

// Greys are sorted by how light they are into metal, white and black looks, and a yellow tone
// becomes gold. The strong blue keeps its own colour and only gets a roughness.
test.for<[color: readonly [number, number, number], look: readonly [object, number, number]]>([
  [
    [0.6, 0.6, 0.6],
    [[0.83, 0.84, 0.86], 1, 0.32],
  ],
  [
    [1, 1, 1],
    [[0.92, 0.92, 0.9], 0, 0.55],
  ],
  [
    [0.1, 0.1, 0.1],
    [[0.05, 0.05, 0.055], 0, 0.48],
  ],
  [
    [0.9, 0.7, 0.2],
    [[1, 0.8, 0.45], 1, 0.25],
  ],
  [
    [0.1, 0.2, 0.8],
    [[0.1, 0.2, 0.8], 0, 0.38],
  ],
])('a part of the colour %j looks like %j', ([color, [look, metallic, roughness]]) => {
  expect(classifyComponentColor(color)).toEqual({ color: look, metallic, roughness });
});

// In the first case 40 pixels for 20 mm make a scale of 2, and the shift of 10 puts the board's
// left edge, x -5, at 0. Its top edge, y 5, also lands at 0 because y is flipped. An outline wins
// over the width: the square is 2 wide, so the last scale is 20. Sizes with a unit are left alone,
// and a board without width gets no scale.
test.for<[svg: string, circuit: CircuitJson, expected: string]>([
  [
    '<svg width="40" height="20"><g/>',
    [board],
    '<svg data-real-to-screen-transform="matrix(2,0,0,-2,10,10)" viewBox="0 0 40 20" width="40" height="20"><g/>',
  ],
  ['<svg viewBox="0 0 1 1" width="40">', [], '<svg viewBox="0 0 1 1" width="40">'],
  ['<svg width="40mm" height="20">', [board], '<svg width="40mm" height="20">'],
  [
    '<svg width="40" height="20">',
    [{ ...board, width: 0 }],
    '<svg viewBox="0 0 40 20" width="40" height="20">',
  ],
  [
    '<svg width="40">',
    [{ ...board, outline: square }],
    '<svg data-real-to-screen-transform="matrix(20,0,0,-20,0,40)" width="40">',
  ],
])('a drawing tells its size and scale: %s', ([svg, circuit, expected]) => {
  expect(withPcbScale(withViewBox(svg), circuit)).toBe(expected);
});
