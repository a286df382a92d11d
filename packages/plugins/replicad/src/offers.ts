import type { EvaluationOffers } from '@zorlen/runtime';
import type { ReplicadHandle } from './handle.ts';
import { partitionRenderConfigs } from './shapes.ts';

/** What a handle can be looked at and exported as. */
export function offersFor({ shapes }: ReplicadHandle): EvaluationOffers {
  const { svgConfigs: drawings, meshConfigs: models } = partitionRenderConfigs(shapes);
  if (shapes.length === 0) return { views: ['model'], exports: ['glb', 'gltf'] };
  if (drawings.length === 0) return { views: ['model'] };
  const instances = { drawing: drawings.map(({ name }) => ({ id: name, title: name })) };
  return models.length === 0
    ? { views: ['drawing'], exports: [], instances }
    : { views: ['model', 'drawing'], instances };
}
