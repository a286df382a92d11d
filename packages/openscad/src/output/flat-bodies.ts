/*
 * Turns a flat model into coloured surfaces that don't overlap. The tree of shapes is first split
 * into pieces of one colour, and pieces of the same colour are united into a layer. The layers are
 * then gone through from the last to the first, and each keeps only what those after it leave
 * visible.
 */
import type { CrossSection, SimplePolygon } from 'manifold-3d';
import type { GeometryBuilder } from '../geometry/builder.ts';
import { outlineOf, type Geometry } from '../geometry/kernel.ts';
import type { Color, Shape } from '../geometry/shapes.ts';
import type { Body } from './bodies.ts';

/** The flat parts of a model as surfaces at height 0. Colours that come later in the model cover those before them. */
export function flatBodies(
  builder: GeometryBuilder,
  root: Shape,
): { bodies: Body[]; area: number } {
  const { CrossSection } = builder.kernel;
  // Outlines live in the memory of the WebAssembly library, so each new one made here is handed to
  // the builder.
  const keep = (outline: CrossSection) => outlineOf(builder.own({ dimension: 2, outline }));
  const pieces = colorPieces(builder, root, undefined);
  // Colours are compared as text, since a Map would tell equal lists apart. Layers keep the order
  // in which their colours first appear.
  const layers = [...Map.groupBy(pieces, ({ color }) => String(color)).values()].map((alike) => ({
    color: alike[0]!.color,
    outline: keep(CrossSection.union(alike.map(({ geometry }) => outlineOf(geometry)))),
  }));
  let covered = keep(CrossSection.union([]));
  const bodies = layers.toReversed().flatMap(({ color, outline }) => {
    const visible = keep(outline.subtract(covered));
    const isWhole = keep(outline.intersect(covered)).isEmpty();
    // Must come after the two steps above: a layer that was already in `covered` would hide
    // itself.
    covered = keep(covered.add(outline));
    if (visible.isEmpty()) return [];
    const body = bodyOf(builder, visible, color);
    return isWhole ? [body] : [withOutlines(body, outline)];
  });
  // Overlaps count once: a letter of 16 mm² on a plate of 100 mm² leaves the area at 100.
  return { bodies: bodies.toReversed(), area: covered.area() };
}

function bodyOf(builder: GeometryBuilder, outline: CrossSection, color: Color | undefined): Body {
  const polygons = outline.toPolygons();
  const origin = { name: 'Outline', owner: undefined, color };
  const positions = toPositions(polygons.flat());
  // The triangles number the points through all polygons in turn, which is the order of
  // `positions`.
  const indices = Uint32Array.from(builder.kernel.triangulate(polygons).flat());
  return { owner: undefined, surfaces: [{ origin, positions, indices }], isOpen: true };
}

/** Letters on a plate are engraved, and the plate is cut out as one piece. */
function withOutlines(body: Body, outline: CrossSection): Body {
  const outlines = outline.toPolygons().map(toPositions);
  return { ...body, surfaces: body.surfaces.map((surface) => ({ ...surface, outlines })) };
}

const toPositions = (polygon: SimplePolygon) =>
  Float32Array.from(polygon.flatMap(([x, y]) => [x, y, 0]));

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
      // The outermost colour wins: red around blue gives red.
      return colorPieces(builder, shape.child, color ?? shape.color);
    case 'placed':
      // The pieces are built without the placement, so each has to be moved by itself.
      return colorPieces(builder, shape.child, color).map((piece) => ({
        ...piece,
        geometry: builder.place(piece.geometry, shape.matrix),
      }));
    case 'union':
      return shape.children.flatMap((child) => colorPieces(builder, child, color));
    default:
      // A difference, for example, can't be split by colour, so it is built whole with the first
      // colour found along its first children.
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
