import type { geometries } from '@jscad/modeling';
import { deepFreeze } from '@zorlen/core';

/** The library that models are written with. */
export type Modeling = typeof import('@jscad/modeling');

export type Solid = geometries.geom3.Geom3;
export type Outline = geometries.geom2.Geom2;
export type Path = geometries.path2.Path2;
export type Shape = Solid | Outline | Path;

/** The library's own names for its kinds of shapes. */
export type ShapeType = 'geom3' | 'geom2' | 'path2';

export async function loadModeling(): Promise<Modeling> {
  const module = await import('@jscad/modeling');
  const library: Partial<Modeling> = module.default ?? module;
  if (typeof library.geometries !== 'object') {
    throw new TypeError('"@jscad/modeling" must export an object with the namespace "geometries".');
  }
  // The kernel uses this copy itself. A model that changed it would change how all others are shown.
  return deepFreeze(library as Modeling);
}

/** Nothing for a value that can't be shown. */
export function shapeTypeOf({ geometries }: Modeling, value: unknown): ShapeType | undefined {
  return (['geom3', 'geom2', 'path2'] as const).find((type) => geometries[type].isA(value));
}
