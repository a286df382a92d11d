/*
 * Turns solids into meshes of their faces and, where wanted, their edges. A prototype is meshed in
 * its own frame for the copies in its group, a single shape where it stands. Both ways hand a pair
 * of callbacks to one extractor, which runs each in a tracing span, and the mesh then gets its
 * exact bounds where these can be had.
 */
import type { FaceMesh } from '@zorlen/gltf/shape-scene';
import { needsSurfaceCoordinates } from '@zorlen/gltf';
import {
  exactBoundsOf,
  extractPlacedEdges,
  extractPlacedFaces,
  meshEachFace,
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
  /**
   * False does not rule edges out: a shape without triangles gets them all the same.
   */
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
  // A new location is the identity, so the solid stands here without its place. Both native
  // objects are freed when the function returns, which is after the bounds have been taken.
  using origin = new openCascade.TopLoc_Location();
  using unplaced = wrapped.Located(origin);
  // One copy whose material needs surface coordinates is enough to give them to the mesh that all
  // share. The reduction offers each material in turn, and once the mesh has coordinates it is
  // handed on as it is, so they are computed at most once.
  const mesh = extractMesh(request, attributes, {
    faces: () =>
      instances.reduce(
        (faces, { config }) => addSurfaceCoordinates(openCascade, unplaced, faces, config.material),
        instances.some(({ config }) => needsSurfaceCoordinates(config.material))
          ? meshEachFace(openCascade, unplaced, { linearTolerance, angularTolerance })
          : (ExtractFaces(wrapped, linearTolerance, angularTolerance) as FaceMesh),
      ),
    edges: () => ExtractEdges(wrapped, linearTolerance, angularTolerance),
  });
  return withExactBounds(openCascade, unplaced, mesh);
}

/** Meshes a shape where it stands. */
export function meshShape({ shape, name, material }: SolidConfig, request: MeshRequest): ShapeMesh {
  const { openCascade } = request;
  const { wrapped } = shape;
  const tolerances = toMeshTolerances(request.tessellation);
  const mesh = extractMesh(
    request,
    { shapeName: name },
    {
      // Surface coordinates are found by walking the faces of the shape and their nodes, while the
      // normals are read from the mesh in the same order. The mesh must therefore be laid out face
      // by face.
      faces: () =>
        needsSurfaceCoordinates(material)
          ? addSurfaceCoordinates(
              openCascade,
              wrapped,
              meshEachFace(openCascade, wrapped, tolerances),
              material,
            )
          : extractPlacedFaces(openCascade, wrapped, tolerances),
      edges() {
        const { lines, edgeGroups } = extractPlacedEdges(openCascade, wrapped, tolerances);
        // The groups count numbers, three to a point, but the result counts points: a group that
        // starts at 12 with 6 numbers becomes one that starts at 4 with 2.
        const inPoints = edgeGroups.map((group) => ({
          ...group,
          start: group.start / 3,
          count: group.count / 3,
        }));
        return { lines, edgeGroups: inPoints };
      },
    },
  );
  return withExactBounds(openCascade, wrapped, mesh);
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
  // The span records the tolerances as they were asked for, not as toMeshTolerances gives them.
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
  // Edges that were not extracted are left out, not given as an empty list: the memo takes the
  // missing member as a sign that this mesh cannot serve a render with edges.
  return collectBrepEdges || isWire ? { faces, edges: extractInSpan('edges') } : { faces };
}

export function withSpan<Result>(
  tracer: KernelRuntime['tracer'],
  name: string,
  attributes: SpanAttributes,
  work: () => Result,
): Result {
  // The work must be synchronous, since the span would end before a promise settled. If the work
  // throws, the span still ends and the error goes on to the caller.
  const span = tracer.startSpan(name, attributes);
  try {
    return work();
  } finally {
    span.end();
  }
}
