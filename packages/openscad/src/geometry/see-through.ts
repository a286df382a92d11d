import type { Manifold } from 'manifold-3d';
import type { Position } from '../language/syntax.ts';
import type { GeometryBuilder } from './builder.ts';
import { solidOf } from './kernel.ts';
import type { Shape, ShapeTable } from './shapes.ts';

type Colored = Extract<Shape, { kind: 'colored' }>;

/**
 * Finds the see-through colours whose parts have opaque ones inside. The model is one solid, which is cut, printed and
 * measured as such: it has no faces where one part lies in another.
 */
export function findHidingColors(
  root: Shape,
  builder: GeometryBuilder,
  shapes: ShapeTable,
): Position[] {
  const places = new Set(seeThroughColorsIn(root).map(({ at }) => at));
  if (places.size === 0) return [];
  const opaque = partIn(root, shapes, (color) => !isSeeThrough(color));
  return [...places].filter((at) => {
    const clear = partIn(root, shapes, (color) => isSeeThrough(color) && color?.at === at);
    const [inner, outer] = [opaque, clear].map((part) => solidOf(builder.build(part)));
    const common = inner!.intersect(outer!);
    const isHiding = hasThickPart(common);
    common.delete();
    return isHiding;
  });
}

function seeThroughColorsIn(shape: Shape): Colored[] {
  if (shape.isUniform || shape.kind === 'made') return [];
  if (shape.kind === 'colored') return isSeeThrough(shape) ? [shape] : []; // the outermost colour counts
  return 'child' in shape
    ? seeThroughColorsIn(shape.child)
    : shape.children.flatMap(seeThroughColorsIn);
}

function isSeeThrough(color: Colored | undefined): boolean {
  return color !== undefined && color.color[3] < 1;
}

/** The part of a shape that has such a colour. What is cut has that of what it's cut from. */
function partIn(
  root: Shape,
  shapes: ShapeTable,
  isWanted: (color: Colored | undefined) => boolean,
): Shape {
  const nothing = shapes.combined('union', []);
  const walk = (shape: Shape, color: Colored | undefined): Shape => {
    if (shape.isUniform || shape.kind === 'made') return isWanted(color) ? shape : nothing;
    switch (shape.kind) {
      case 'colored':
        return walk(shape.child, color ?? shape);
      case 'module':
        return walk(shape.child, color);
      case 'placed':
        return shapes.placed(walk(shape.child, color), shape.matrix);
      case 'union':
        return shapes.combined(
          'union',
          shape.children.map((child) => walk(child, color)),
        );
      default: {
        const [first = nothing, ...others] = shape.children;
        return shapes.combined(shape.kind, [walk(first, color), ...others]);
      }
    }
  };
  return walk(root, undefined);
}

const THIN = 0.2; // millimetres: parts that stand on glass are often sunk into it by a hair, so that they hold

function hasThickPart(common: Manifold): boolean {
  if (common.isEmpty()) return false;
  if (isThick(common)) return true;
  const pieces = common.decompose(); // takes as long as all else
  const hasThick = pieces.some(isThick);
  for (const piece of pieces) piece.delete();
  return hasThick;
}

function isThick(piece: Manifold): boolean {
  return (2 * piece.volume()) / piece.surfaceArea() > THIN;
}
