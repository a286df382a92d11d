/*
 * Builds scenes of one shape with a single edge and checks the colour of the drawn line. A shape
 * without triangles passes its own colour on to its line, whereas the edges of a surface stay
 * black.
 */
import { expect, test } from 'vitest';
import { LINES } from '../glb-scene.ts';
import type { ShapeAppearance } from './shape-geometry.ts';
import { createShapeScene } from './shape-scene.ts';

const corners = Float32Array.of(0, 0, 0, 9, 0, 0, 0, 9, 0);
const noFaces = {
  vertices: new Float32Array(),
  normals: new Float32Array(),
  triangles: new Uint32Array(),
  faceGroups: [],
};
const triangle = {
  vertices: corners,
  normals: Float32Array.of(0, 0, 1, 0, 0, 1, 0, 0, 1),
  triangles: Uint32Array.of(0, 1, 2),
  faceGroups: [{ start: 0, count: 3, faceId: 0 }],
};
/**
 * The count is in numbers, not points: 6 make two points, which is one segment.
 */
const edges = {
  lines: corners.slice(0, 6),
  edgeGroups: [{ start: 0, count: 6, edgeId: 0 }],
};
const paint = { pbrMetallicRoughness: { baseColorFactor: [1, 0, 0, 1] } };
const [red, black] = [
  [1, 0, 0, 1],
  [0, 0, 0, 1],
];

// Opacity counts only together with a colour, so the uncoloured line at 0.5 is still fully opaque
// black.
test.each<[title: string, ShapeAppearance, faces: typeof triangle, color: number[]]>([
  ['a red line is red', { color: '#ff0000' }, noFaces, red],
  [
    'a see-through line is see-through',
    { color: '#ff0000', opacity: 0.5 },
    noFaces,
    [1, 0, 0, 0.5],
  ],
  ['a line with a red material is red', { material: paint }, noFaces, red],
  ['a line without a colour is black', { opacity: 0.5 }, noFaces, black],
  ['the edges of a red sheet are black', { color: '#ff0000' }, triangle, black],
])('%s', (name, appearance, faces, color) => {
  const scene = createShapeScene([{ name, ...appearance, faces, edges }], {
    kernelId: 'any',
    includeEdges: true,
    includeTopology: false,
    mechanism: undefined,
    onIssues: () => undefined,
    checkpoint: () => undefined,
  });
  // The sheet also has a surface primitive, so the line is picked by its mode and not by its
  // place.
  const line = scene.nodes[0]!.primitives.find(({ mode }) => mode === LINES);
  expect(line?.material?.pbrMetallicRoughness?.baseColorFactor).toEqual(color);
});
