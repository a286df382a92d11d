import {
  createVertexTransform,
  normalizeSignedZero,
  type VertexTransformOptions,
} from '@zorlen/gltf';
import type { TopoDS_Shape } from 'replicad-opencascadejs';
import { readLocationMatrix } from './location-matrix.ts';

/** Which of the model's axes each axis of a file is, and which way it points. */
const axesOf = {
  'z-up': [
    [0, 1],
    [1, 1],
    [2, 1],
  ],
  'y-up': [
    [0, 1],
    [2, 1],
    [1, -1],
  ],
} as const;

/** Where a shape's top-level location puts its node: column by column, in the axes and the unit of the file. */
export function placementMatrix(shape: TopoDS_Shape, options: VertexTransformOptions): number[] {
  const rows = readLocationMatrix(shape);
  const axes = axesOf[options.coordinateSystem === 'z-up' ? 'z-up' : 'y-up'];
  const columns = axes.flatMap(([column, direction]) => [
    ...axes.map(([row, sign]) => normalizeSignedZero(rows[row * 4 + column]! * sign * direction)),
    0,
  ]);
  const place = createVertexTransform(options);
  return [...columns, ...place(rows[3]!, rows[7]!, rows[11]!), 1];
}
