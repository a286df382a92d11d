import type { ShapeIdentity } from '../handle.ts';
import type { ReplicadMeshMemo } from '../reuse/mesh-memo.ts';
import type { SolidConfig } from '../shapes.ts';
import type { MeshRequest } from './meshes.ts';

export interface MeshableInstance {
  readonly config: SolidConfig;
  readonly info: ShapeIdentity;
}

/** The copies of one solid. Most groups have one member. */
export interface InstancingGroup {
  readonly prototype: MeshableInstance;
  /** The prototype is the first of them. */
  readonly instances: readonly MeshableInstance[];
}

export interface DetectedInstances {
  readonly groups: readonly InstancingGroup[];
  /** Shapes that have to be meshed where they stand. */
  readonly others: readonly MeshableInstance[];
}

/** Finds the shapes that are one solid in several places. */
export function detectInstancingGroups(
  configs: readonly SolidConfig[],
  meshMemo: ReplicadMeshMemo,
  { tracer, tessellation, collectBrepEdges }: MeshRequest,
): DetectedInstances {
  const span = tracer.startSpan('replicad.tessellation-instancing.detect', {
    shapeCount: configs.length,
    linearTolerance: tessellation.linearTolerance,
    angularToleranceDeg: tessellation.angularTolerance,
    collectBrepEdges,
  });
  try {
    const instances = configs.map((config) => ({
      config,
      info: meshMemo.readOccurrence(config.shape),
    }));
    const eligible = instances.filter(({ info }) => info.canPrototypeMesh);
    const others = instances.filter(({ info }) => !info.canPrototypeMesh);
    // A solid that is turned inside out has other triangles.
    const byKey = Map.groupBy(eligible, ({ info }) => `${info.partnerKey} ${info.orientation}`);
    span.end({
      meshableShapeCount: instances.length,
      prototypeCount: byKey.size,
      instanceCount: eligible.length,
      eligibleInstanceCount: eligible.length,
      renderMode:
        eligible.length === 0 ? 'flat' : others.length === 0 ? 'tessellation-instanced' : 'mixed',
    });
    return {
      groups: [...byKey.values()].map((instances) => ({ prototype: instances[0]!, instances })),
      others,
    };
  } catch (error) {
    span.end({ failed: true });
    throw error;
  }
}
