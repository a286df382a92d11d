import type { EvaluationOffers } from '@zorlen/runtime';
import type { SmlibHandle } from './handle.ts';

/** What a handle can be looked at and exported as. */
export function offersFor({
  shapes,
  drawings,
}: Pick<SmlibHandle, 'shapes' | 'drawings'>): EvaluationOffers {
  const hasModel = shapes.length > 0;
  if (drawings.length === 0) {
    return hasModel ? { views: ['model'] } : { views: ['model'], exports: ['glb', 'gltf'] };
  }
  const byName = Map.groupBy(drawings, ({ name }) => name);
  const titles = [...byName].flatMap(([name, { length }]) => (length === 1 ? [name] : []));
  const instances = { drawing: titles.map((name) => ({ id: name, title: name })) };
  return hasModel
    ? { views: ['model', 'drawing'], instances }
    : { views: ['drawing'], exports: [], instances };
}
