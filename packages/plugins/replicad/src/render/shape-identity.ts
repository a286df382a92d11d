/*
 * Reads the identity of a shape through a native inspector and passes it on, with the matrix
 * renamed to locationMatrix.
 */
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { AnyShape } from 'replicad';
import type { ShapeIdentity } from '../handle.ts';

export function inspectReplicadShapeIdentity(
  openCascade: OpenCascadeInstance,
  { wrapped }: AnyShape,
): ShapeIdentity {
  const { matrix, ...identity } = openCascade.ReplicadShapeIdentity.Inspect(wrapped);
  return { ...identity, locationMatrix: matrix };
}
