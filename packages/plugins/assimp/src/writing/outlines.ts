import type { Document, Material } from '@gltf-transform/core';
import {
  isFlatMesh,
  joinLines,
  openBordersOf,
  type JoinedLine,
  type OutlineExtras,
} from '@zorlen/gltf';
import { cross, dot, normalize, type Vector } from '@zorlen/kinematics/vectors';
import { transformPoints } from '../reading/matrices.ts';
import { colorOf, isPlain, toHex } from './colors.ts';
import { distinctColors } from './line-colors.ts';
import { findLines, findParts, type PartSurface } from './parts.ts';

export type Point2 = readonly [x: number, y: number];

/** In millimetres. */
export interface Outline {
  readonly points: readonly Point2[];
  readonly isClosed: boolean;
  /** As "#RRGGBB"; without one it is black. */
  readonly color: string | undefined;
}

/** The outlines of a flat model as it is seen from above or, when it stands, from its front. */
export function outlinesOf(document: Document): Outline[] {
  const parts = findParts(document).map(({ surfaces }) => surfaces);
  const lines = findLines(document);
  const positions = [...parts.flat(), ...lines].map((shape) => shape.positions);
  if (positions.length === 0) throw new Error('The model has nothing to draw.');
  if (!isFlatMesh(positions)) {
    throw new Error('This model has a thickness. Only flat models can be exported as SVG or DXF.');
  }
  const all = [
    ...parts.flatMap((surfaces) => colored(bordersOf(surfaces), surfaces[0]!.material)),
    ...lines.flatMap((line) => colored(joinLines(line.positions), line.material)),
  ];
  const [right, up] = axesFor(normalOf(all.map(({ points }) => points)));
  const colors = distinctColors(all.map(({ color }) => color));
  return all.map(({ points, isClosed }, index) => ({
    points: points.map((point): Point2 => [rounded(dot(point, right)), rounded(dot(point, up))]),
    isClosed,
    color: colors[index],
  }));
}

const colored = (lines: readonly JoinedLine[], material: Material | null) =>
  lines.map((line) => ({
    ...line,
    color: isPlain(material) ? undefined : toHex(colorOf(material).slice(0, 3)),
  }));

/** A surface that others cover in part says what its whole outlines are. */
function bordersOf(surfaces: readonly PartSurface[]): JoinedLine[] {
  const whole = surfaces.flatMap(({ primitive, placement }) => {
    const { qivOutlines = [] } = primitive.getExtras() as Partial<OutlineExtras>;
    return qivOutlines.map((line) => pointsOf(transformPoints(Float32Array.from(line), placement)));
  });
  const meshes = surfaces.map(({ positions, triangles }) => ({ positions, indices: triangles }));
  const lines = whole.length > 0 ? whole : openBordersOf(meshes);
  return lines.map((points) => ({ points, isClosed: true }));
}

const pointsOf = (line: Float32Array) =>
  Array.from({ length: line.length / 3 }, (_, at): Vector => [
    line[3 * at]!,
    line[3 * at + 1]!,
    line[3 * at + 2]!,
  ]);

/** Models have 32-bit numbers, whose further digits mean nothing. */
const rounded = (length: number) => Number(length.toFixed(4));

/** The direction that the largest outline faces. */
function normalOf(borders: readonly (readonly Vector[])[]): Vector {
  let largest: Vector = [0, 0, 0];
  for (const border of borders) {
    const [start] = border;
    const area: [number, number, number] = [0, 0, 0];
    for (const [index, point] of border.entries()) {
      const next = border[(index + 1) % border.length]!;
      const part = cross(from(start!, point), from(start!, next));
      for (const axis of [0, 1, 2] as const) area[axis] += part[axis];
    }
    if (dot(area, area) > dot(largest, largest)) largest = area;
  }
  return normalize(largest);
}

const from = (start: Vector, end: Vector): Vector => [
  end[0] - start[0],
  end[1] - start[1],
  end[2] - start[2],
];

/** What lies is drawn as it was designed, whichever side its triangles show. */
function axesFor(normal: Vector): readonly [right: Vector, up: Vector] {
  const isLying = Math.hypot(normal[0], normal[1]) < 1e-5;
  if (isLying) {
    return [
      [1, 0, 0],
      [0, 1, 0],
    ];
  }
  const right = normalize(cross([0, 0, 1], normal));
  return [right, cross(normal, right)];
}
