import type { FaceMesh } from '@zorlen/gltf/shape-scene';
import {
  exactBoundsOf,
  toMeshTolerances,
  type OcctTessellation,
  type OpenCascadeInstance,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import type { KernelRuntime, SpanAttributes } from '@zorlen/runtime';
import type { EdgeMesh, ShapeMesh } from '../handle.ts';
import type { SolidConfig } from '../shapes.ts';
import type { InstancingGroup } from './instancing.ts';
import { addSurfaceCoordinates } from './surface-coordinates.ts';

/** What the meshes of one render have in common. */
export interface MeshRequest {
  readonly openCascade: OpenCascadeInstance;
  readonly tracer: KernelRuntime['tracer'];
  readonly tessellation: OcctTessellation;
  readonly collectBrepEdges: boolean;
}

/** Meshes a solid in its own frame, for all its copies. */
export function meshPrototype(
  { prototype, instances }: InstancingGroup,
  request: MeshRequest,
): ShapeMesh {
  const { openCascade, tessellation } = request;
  const { wrapped } = prototype.config.shape;
  const { linearTolerance, angularTolerance } = toMeshTolerances(tessellation);
  const { ExtractFaces, ExtractEdges } = openCascade.ReplicadPrototypeMeshExtractor;
  const names = instances.map(({ config }) => config.name);
  const attributes = {
    ...(names.length === 1 && { shapeName: names[0]! }),
    partnerKey: prototype.info.partnerKey,
    instanceCount: names.length,
    shapeNames: names.join(','),
  };
  using origin = new openCascade.TopLoc_Location();
  using unplaced = wrapped.Located(origin);
  const mesh = extractMesh(request, attributes, {
    faces: () =>
      instances.reduce(
        (faces, { config }) => addSurfaceCoordinates(openCascade, unplaced, faces, config.material),
        ExtractFaces(wrapped, linearTolerance, angularTolerance) as FaceMesh,
      ),
    edges: () => ExtractEdges(wrapped, linearTolerance, angularTolerance),
  });
  return withExactBounds(openCascade, unplaced, mesh);
}

/** Meshes a shape where it stands. */
export function meshShape({ shape, name, material }: SolidConfig, request: MeshRequest): ShapeMesh {
  const { linearTolerance: tolerance, angularTolerance } = toMeshTolerances(request.tessellation);
  const mesh = extractMesh(
    request,
    { shapeName: name },
    {
      faces() {
        const { vertices, normals, triangles, faceGroups } = shape.mesh({
          tolerance,
          angularTolerance,
        });
        const faces = {
          vertices: Float32Array.from(vertices),
          normals: Float32Array.from(normals),
          triangles: Uint32Array.from(triangles),
          faceGroups,
        };
        return addSurfaceCoordinates(request.openCascade, shape.wrapped, faces, material);
      },
      edges() {
        const { lines, edgeGroups } = shape.meshEdges({ tolerance, angularTolerance });
        return { lines: Float32Array.from(lines), edgeGroups };
      },
    },
  );
  return withExactBounds(request.openCascade, shape.wrapped, mesh);
}

export function withExactBounds(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  mesh: ShapeMesh,
): ShapeMesh {
  const bounds = exactBoundsOf(oc, shape, mesh.faces.vertices);
  return bounds ? { ...mesh, bounds } : mesh;
}

/** The edges come second: they lie on the mesh that the faces have left on the shape. */
function extractMesh(
  { tracer, collectBrepEdges, tessellation }: MeshRequest,
  attributes: SpanAttributes,
  extract: { faces(): FaceMesh; edges(): EdgeMesh },
): ShapeMesh {
  const extractInSpan = <Output extends 'faces' | 'edges'>(output: Output) =>
    withSpan(
      tracer,
      `replicad.tessellate.${output}`,
      {
        ...attributes,
        linearTolerance: tessellation.linearTolerance,
        angularToleranceDeg: tessellation.angularTolerance,
        collectBrepEdges,
        output,
      },
      () => extract[output]() as ReturnType<(typeof extract)[Output]>,
    );
  const faces = extractInSpan('faces');
  const isWire = faces.triangles.length === 0; // and has nothing else to show
  return collectBrepEdges || isWire ? { faces, edges: extractInSpan('edges') } : { faces };
}

export function withSpan<Result>(
  tracer: KernelRuntime['tracer'],
  name: string,
  attributes: SpanAttributes,
  work: () => Result,
): Result {
  const span = tracer.startSpan(name, attributes);
  try {
    return work();
  } finally {
    span.end();
  }
}
