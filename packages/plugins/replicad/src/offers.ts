import type { EvaluationOffers } from '@zorlen/runtime';
import type { ReplicadHandle } from './handle.ts';
import { isClosedDrawing } from './interfaces/drawing-faces.ts';
import { nameAllDrawings, partitionRenderConfigs } from './shapes.ts';

/** What a handle can be looked at and exported as. */
export function offersFor({ shapes }: ReplicadHandle): EvaluationOffers {
  const { svgConfigs: drawings, meshConfigs: models } = partitionRenderConfigs(shapes);
  if (shapes.length === 0) return { views: ['model'], exports: ['glb', 'gltf'] };
  if (drawings.length === 0) return { views: ['model'] };
  const names = drawings.map(({ name }) => name);
  // The first one is what opens and what is exported, and a panel would lack its grooves.
  if (drawings.length > 1) names.unshift(nameAllDrawings(drawings));
  const instances = { drawing: names.map((name) => ({ id: name, title: name })) };
  if (models.length > 0) return { views: ['model', 'drawing'], instances };
  const isClosed = drawings.every(({ shape }) => isClosedDrawing(shape));
  return { views: ['drawing'], exports: isClosed ? ['step'] : [], instances };
}
