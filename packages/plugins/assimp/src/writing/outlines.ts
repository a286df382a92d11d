import type { Document, Material } from '@gltf-transform/core';
import {
  type CircleExtras,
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

export interface Circle {
  readonly center: Point2;
  readonly radius: number;
}

/** In millimetres. */
export interface Outline {
  readonly points: readonly Point2[];
  readonly isClosed: boolean;
  /** The circle that the points stand for. */
  readonly circle: Circle | undefined;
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
    ...parts.flatMap((surfaces) => {
      const circles = circlesOf(surfaces);
      const borders = bordersOf(surfaces).map((line) => ({
        ...line,
        circle: roundOf(line, circles),
      }));
      return colored(borders, surfaces[0]!.material);
    }),
    ...lines.flatMap((line) => colored(joinLines(line.positions), line.material)),
  ];
  const [right, up] = axesFor(normalOf(all.map(({ points }) => points)));
  const colors = distinctColors(all.map(({ color }) => color));
  const onPage = (point: Vector): Point2 => [rounded(dot(point, right)), rounded(dot(point, up))];
  return all.map(({ points, isClosed, circle }, index) => ({
    points: points.map(onPage),
    isClosed,
    circle: circle && { center: onPage(circle.center), radius: rounded(circle.radius) },
    color: colors[index],
  }));
}

/** A line, and the circle that its points stand for. */
interface Border extends JoinedLine {
  readonly circle?: RoundEdge | undefined;
}

interface RoundEdge {
  readonly center: Vector;
  readonly radius: number;
}

const colored = (lines: readonly Border[], material: Material | null) =>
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

/** What flat surfaces say of their whole circles. */
const circlesOf = (surfaces: readonly PartSurface[]): RoundEdge[] =>
  surfaces.flatMap(({ primitive, placement }) => {
    const { qivCircles = [] } = primitive.getExtras() as Partial<CircleExtras>;
    return qivCircles.map((circle) => {
      const [center, on] = pointsOf(transformPoints(Float32Array.from(circle), placement));
      return { center: center!, radius: Math.hypot(...from(center!, on!)) };
    });
  });

const NEAR = 1e-5; // a share of the size of the numbers, which have 32 bits

/** The circle that all points of a closed line lie on. */
function roundOf({ points }: JoinedLine, circles: readonly RoundEdge[]): RoundEdge | undefined {
  return circles.find(({ center, radius }) => {
    const near = NEAR * Math.max(radius, ...center.map(Math.abs));
    return points.every((point) => Math.abs(Math.hypot(...from(center, point)) - radius) <= near);
  });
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
