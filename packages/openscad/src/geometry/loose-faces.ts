import type { GeometryBuilder } from './builder.ts';
import type { Point3, TriangleMesh } from './kernel.ts';
import { boxOf, placeMesh } from './open-meshes.ts';
import type { Color, Matrix, Shape, ShapeTable } from './shapes.ts';

/** Faces that enclose no solid, where they stand in the model. */
export interface LooseFaces extends TriangleMesh {
  readonly color: Color | undefined;
}

/**
 * Takes faces that enclose no solid out of the model, unless an operation needs a solid there: what merely stands beside
 * other shapes can be shown and exported as it is. Gives the rest of the model.
 */
export function takeLooseFaces(
  root: Shape,
  builder: GeometryBuilder,
  shapes: ShapeTable,
): { readonly rest: Shape; readonly loose: readonly LooseFaces[] } {
  const loose: LooseFaces[] = [];
  const walk = (shape: Shape, places: readonly Matrix[], color: Color | undefined): Shape => {
    switch (shape.kind) {
      case 'made': {
        if (!shape.openFaults) return shape;
        const geometry = builder.build(shape);
        if (geometry.dimension === 2 || !geometry.open) return shape;
        loose.push({ color, ...places.reduce(placeMesh, geometry.open.mesh) });
        return shapes.combined('union', []);
      }
      case 'placed': {
        const child = walk(shape.child, [shape.matrix, ...places], color);
        return child === shape.child ? shape : shapes.placed(child, shape.matrix);
      }
      case 'colored': {
        const child = walk(shape.child, places, color ?? shape.color); // the outermost colour counts
        return child === shape.child ? shape : shapes.colored(child, shape.color, shape.at);
      }
      case 'module': {
        const child = walk(shape.child, places, color);
        return child === shape.child ? shape : shapes.module(child, shape.name, shape.at);
      }
      case 'union': {
        const children = shape.children.map((child) => walk(child, places, color));
        const isSame = children.every((child, index) => child === shape.children[index]);
        return isSame ? shape : shapes.combined('union', children);
      }
      default:
        return shape;
    }
  };
  return { rest: walk(root, [], undefined), loose };
}

/** The volume holds as far as the faces nearly enclose one. It is the same wherever they stand. */
export function measureFaces({ positions, triangles }: TriangleMesh): {
  readonly area: number;
  readonly volume: number;
} {
  let [area, volume] = [0, 0];
  const { min, max } = boxOf({ positions });
  const middle = min.map((least, axis) => (least + max[axis]!) / 2);
  const cornerAt = (corner: number) => {
    const at = triangles[corner]! * 3;
    return middle.map((middleAt, axis) => positions[at + axis]! - middleAt) as Point3;
  };
  for (let corner = 0; corner < triangles.length; corner += 3) {
    const [a, b, c] = [cornerAt(corner), cornerAt(corner + 1), cornerAt(corner + 2)];
    const [ux, uy, uz] = [b[0] - a[0], b[1] - a[1], b[2] - a[2]];
    const [vx, vy, vz] = [c[0] - a[0], c[1] - a[1], c[2] - a[2]];
    const normal = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx] as const;
    area += Math.hypot(...normal) / 2;
    volume += (a[0] * normal[0] + a[1] * normal[1] + a[2] * normal[2]) / 6;
  }
  return { area, volume };
}
