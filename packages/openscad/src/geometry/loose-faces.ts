import type { GeometryBuilder } from './builder.ts';
import type { TriangleMesh } from './kernel.ts';
import { placeMesh } from './open-meshes.ts';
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
