import type { GeometryBuilder } from '../geometry/builder.ts';
import type { Geometry, TriangleMesh } from '../geometry/kernel.ts';
import type { Color, MarkedShape, Matrix, Shape } from '../geometry/shapes.ts';
import type { Body } from './bodies.ts';

const looks: Readonly<Record<MarkedShape['mark'], { name: string; color: Color }>> = {
  '#': { name: 'Highlighted', color: [1, 0.3, 0.3, 0.5] },
  '%': { name: 'Beside', color: [0.6, 0.6, 0.6, 0.35] },
};

export interface PlacedMark extends MarkedShape {
  /** The innermost one first. */
  readonly places: readonly Matrix[];
}

/** What the model marks by "#" and "%". Flat shapes are left out. */
export function findMarked(root: Shape): PlacedMark[] {
  const found: PlacedMark[] = [];
  const walk = (shape: Shape, places: readonly Matrix[]): void => {
    for (const marked of shape.marked ?? []) {
      if (marked.shape.dimension === 3) found.push({ ...marked, places });
      if (marked.mark === '%') walk(marked.shape, places); // the others are within the shape itself
    }
    if (shape.kind === 'placed') walk(shape.child, [shape.matrix, ...places]);
    else if ('child' in shape) walk(shape.child, places);
    // What is made from shapes, such as a hull, has other places than they have.
    else if (shape.kind !== 'made') for (const child of shape.children) walk(child, places);
  };
  walk(root, []);
  return found;
}

/** The whole shape where it stands, or nothing where it has no faces. */
export function markedBodies(
  { mark, shape, places }: PlacedMark,
  builder: GeometryBuilder,
): Body[] {
  const { positions, triangles, isOpen } = builder.freePlaced(() =>
    meshOf(
      places.reduce((geometry, place) => builder.place(geometry, place), builder.build(shape)),
    ),
  );
  if (triangles.length === 0) return [];
  const origin = { ...looks[mark], owner: undefined };
  return [{ owner: undefined, surfaces: [{ origin, positions, indices: triangles }], isOpen }];
}

function meshOf(geometry: Geometry): TriangleMesh & Required<Pick<Body, 'isOpen'>> {
  if (geometry.dimension === 2) throw new TypeError('Expected a solid.');
  if (geometry.open) return { ...geometry.open.mesh, isOpen: true };
  const { numProp, vertProperties, triVerts } = geometry.solid.getMesh();
  const positions =
    numProp === 3 ? vertProperties : vertProperties.filter((_value, at) => at % numProp < 3);
  return { positions, triangles: triVerts, isOpen: false };
}
