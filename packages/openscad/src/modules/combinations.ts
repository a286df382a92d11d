/*
 * Defines the modules that make one shape out of their children. Union, difference and
 * intersection hand the children straight to `run.shapes.combined`. Hull and minkowski go through
 * `combineAll`, which picks the usable shapes and has the result made from them, flat or solid as
 * the first one is.
 */
import { closedOf, outlineOf, solidOf } from '../geometry/kernel.ts';
import { sumOutlines, sumSolids } from '../geometry/minkowski.ts';
import type { MakeGeometry, Shape } from '../geometry/shapes.ts';
import { combineSolids } from '../geometry/turned-solids.ts';
import type { BuiltInModule, ModuleRequest } from './module-request.ts';

const union: BuiltInModule = {
  parameters: [],
  make: ({ children, run }) => run.shapes.combined('union', children()),
};

export const combinationModules: Readonly<Record<string, BuiltInModule>> = {
  union,
  group: union,
  render: { ...union, parameters: ['convexity'] },
  difference: {
    parameters: [],
    make: ({ children, run }) => run.shapes.combined('difference', children()),
  },
  intersection: {
    parameters: [],
    make: ({ children, run }) => run.shapes.combined('intersection', children()),
  },

  hull: {
    parameters: [],
    // There is a first child to ask, because `combineAll` turns to an empty union when no shape is
    // left.
    make: (request) =>
      combineAll(
        request,
        'hull',
        (kernel, children) =>
          children[0]!.dimension === 2
            ? { dimension: 2, outline: kernel.CrossSection.hull(children.map(outlineOf)) }
            : combineSolids(kernel, 'hull', children.map(closedOf)),
        (child) => request.run.shapes.forHull(child),
      ),
  },

  minkowski: {
    parameters: ['convexity'],
    make: (request) =>
      combineAll(request, 'minkowski', (kernel, children) =>
        children[0]!.dimension === 2
          ? { dimension: 2, outline: sumOutlines(kernel, children.map(outlineOf)) }
          : { dimension: 3, solid: sumSolids(kernel, children.map(solidOf)) },
      ),
  },
};

/**
 * `partsOf` may replace a child by several shapes, as hull does. By default a child stands for
 * itself.
 */
function combineAll(
  { children, run }: ModuleRequest,
  name: string,
  make: MakeGeometry,
  partsOf = (shape: Shape): readonly Shape[] => [shape],
): Shape | undefined {
  // Children without a dimension are dropped here, so they cannot decide the dimension of the
  // result.
  const shapes = children().flatMap((child) =>
    child.dimension === undefined ? [] : partsOf(child),
  );
  const dimension = shapes[0]?.dimension;
  if (dimension === undefined) return run.shapes.combined('union', []);
  return run.shapes.made({ name, parameters: '', dimension }, make, shapes);
}
