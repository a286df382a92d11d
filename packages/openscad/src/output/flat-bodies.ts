import type { CrossSection } from 'manifold-3d';
import type { GeometryBuilder } from '../geometry/builder.ts';
import { outlineOf, type Geometry } from '../geometry/kernel.ts';
import type { Color, Shape } from '../geometry/shapes.ts';
import type { Body } from './bodies.ts';

/** The flat parts of a model as surfaces at height 0. What comes later in the model covers what lies below it. */
export function flatBodies(
  builder: GeometryBuilder,
  root: Shape,
): { bodies: Body[]; area: number } {
  const pieces = colorPieces(builder, root, undefined);
  const { CrossSection } = builder.kernel;
  const keep = (outline: CrossSection) => outlineOf(builder.own({ dimension: 2, outline }));
  let covered = keep(CrossSection.union([]));
  const byColor = new Map<string, { color: Color | undefined; outlines: CrossSection[] }>();
  for (const { color, geometry } of pieces.toReversed()) {
    const outline = outlineOf(geometry);
    const entry = byColor.get(String(color)) ?? { color, outlines: [] };
    byColor.set(String(color), entry);
    entry.outlines.push(keep(outline.subtract(covered)));
    covered = keep(covered.add(outline));
  }
  const bodies = [...byColor.values()].flatMap(({ color, outlines }): Body[] => {
    const polygons = keep(CrossSection.union(outlines)).toPolygons();
    const points = polygons.flat();
    if (points.length === 0) return [];
    const indices = Uint32Array.from(builder.kernel.triangulate(polygons).flat());
    const positions = Float32Array.from(points.flatMap(([x, y]) => [x, y, 0]));
    const origin = { name: 'Outline', owner: undefined, color };
    return [{ owner: undefined, surfaces: [{ origin, positions, indices }] }];
  });
  return { bodies, area: covered.area() };
}

interface Piece {
  readonly color: Color | undefined;
  readonly geometry: Geometry;
}

/** Colours count where shapes lie beside each other; what is cut has that of what it is cut from. */
function colorPieces(builder: GeometryBuilder, shape: Shape, color: Color | undefined): Piece[] {
  if (shape.dimension === undefined) return [];
  if (shape.isUniform) return [{ color, geometry: builder.build(shape) }];
  switch (shape.kind) {
    case 'module':
      return colorPieces(builder, shape.child, color);
    case 'colored':
      return colorPieces(builder, shape.child, color ?? shape.color);
    case 'placed':
      return colorPieces(builder, shape.child, color).map((piece) => ({
        ...piece,
        geometry: builder.place(piece.geometry, shape.matrix),
      }));
    case 'union':
      return shape.children.flatMap((child) => colorPieces(builder, child, color));
    default:
      return [{ color: color ?? firstColorIn(shape), geometry: builder.build(shape) }];
  }
}

function firstColorIn(shape: Shape): Color | undefined {
  if (shape.isUniform) return undefined;
  if (shape.kind === 'colored') return shape.color;
  return 'child' in shape
    ? firstColorIn(shape.child)
    : shape.children[0] && firstColorIn(shape.children[0]);
}
