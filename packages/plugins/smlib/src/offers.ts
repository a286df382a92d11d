/*
 * Derives the views, export formats and drawing instances on offer from the kinds of shapes and
 * the names of drawings in a handle.
 */
import type { EvaluationOffers } from '@zorlen/runtime';
import type { SmlibHandle } from './handle.ts';
import type { KestrelioLibrary } from './library.ts';

/** What a handle can be looked at and exported as. */
export function offersFor(
  { shapes, drawings }: Pick<SmlibHandle, 'shapes' | 'drawings'>,
  { Mesh }: Pick<KestrelioLibrary, 'Mesh'>,
): EvaluationOffers {
  const hasModel = shapes.length > 0;
  // One shape that isn't a mesh is enough to leave the export list unrestricted.
  const isExact = shapes.some(({ shape }) => !(shape instanceof Mesh));
  const exports = isExact ? {} : { exports: ['glb', 'gltf'] }; // the others take no triangles
  if (drawings.length === 0) return { views: ['model'], ...exports };
  const byName = Map.groupBy(drawings, ({ name }) => name);
  // An instance is found by its name, so a shared name gets none: a, a and b offer only b.
  const titles = [...byName].flatMap(([name, { length }]) => (length === 1 ? [name] : []));
  const instances = { drawing: titles.map((name) => ({ id: name, title: name })) };
  return hasModel
    ? { views: ['model', 'drawing'], ...exports, instances }
    : { views: ['drawing'], exports: [], instances };
}
