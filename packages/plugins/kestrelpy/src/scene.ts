/*
 * Turns the shapes of a mesh bundle into a GLB or glTF file. Each shape is first fitted to its
 * material, then dropped if nothing of it would be seen, and only then named. The scene is built
 * from what is left, gets the pictures, textures and samplers of the bundle, and is written in the
 * format asked for.
 */
import {
  materialInUnit,
  needsSurfaceCoordinates,
  resolveShapeName,
  uniqueShapeName,
  writeGlb,
  writeGltfJson,
  type GlbScene,
  type VertexTransformOptions,
} from '@zorlen/gltf';
import {
  addSurfaceCoordinates,
  createShapeScene,
  visibleTrianglesOf,
  type ShapeGeometry,
} from '@zorlen/gltf/shape-scene';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { kernelId } from './identity.ts';
import type { KestrelpyGeometry, KestrelpyMeshBundle } from './mesh-bundle.ts';

export interface KestrelpyGltfOptions extends KestrelpyMeshBundle, VertexTransformOptions {
  readonly format?: 'glb' | 'gltf';
  /** Tells which parts, faces and edges there are, and how the parts move. */
  readonly includeQivTopology?: boolean;
  /**
   * Whether lines are drawn. The edge groups of the topology don't depend on it.
   */
  readonly includeEdges?: boolean;
  /** Takes what is wrong with the mechanism, which is then left out. */
  onIssues(issues: readonly KernelIssue[]): void;
}

/**
 * Told of each part in the topology: it can be had as a mesh, or exactly as STEP.
 */
const partExports = [
  { fidelity: 'mesh', formats: ['glb', 'gltf', 'stl'], available: true },
  { fidelity: 'brep', formats: ['step'], available: true },
] as const;

export function convertKestrelpyGeometriesToGltf({
  geometries,
  format = 'glb',
  includeQivTopology = true,
  includeEdges = true,
  images,
  textures,
  samplers,
  mechanism,
  onIssues,
  ...axes
}: KestrelpyGltfOptions): Uint8Array<ArrayBuffer> {
  // Names come last, so that a hidden shape neither takes a name from a visible one nor counts for
  // generated names.
  const shapes = nameShapes(
    geometries
      .map((geometry) => withCoordinates(geometry, axes))
      .filter(({ faces, edges }) => {
        // A shape of lines alone is kept only where lines are drawn. One with faces needs at least
        // one visible triangle.
        const hasLines = includeEdges && edges.lines.length > 0;
        return hasLines || visibleTrianglesOf(faces).indices.length > 0;
      }),
  );
  const scene = createShapeScene(shapes, {
    ...axes,
    kernelId,
    includeEdges,
    includeTopology: includeQivTopology,
    partExports,
    mechanism: includeQivTopology ? mechanism : undefined,
    onIssues,
    checkpoint: checkAbort,
  });
  // The scene is spread first, and the resources are added as they came, in their order, since
  // materials and textures refer to them by index.
  const complete = {
    ...(includeQivTopology ? scene : withoutExtras(scene)),
    ...(images && { images }),
    ...(textures && { textures }),
    ...(samplers && { samplers }),
  };
  return format === 'gltf' ? writeGltfJson(complete) : writeGlb(complete);
}

/** Prepares a shape for its material. */
function withCoordinates(
  geometry: KestrelpyGeometry,
  { unit }: VertexTransformOptions,
): KestrelpyGeometry {
  const { material, faces } = geometry;
  // Without a material there are no lengths to convert and no picture to lay on.
  if (!material) return geometry;
  // Coordinates are worked out only for a material that needs them, and not for a shape without
  // triangles.
  const isPictured = faces.triangles.length > 0 && needsSurfaceCoordinates(material);
  return {
    ...geometry,
    material: materialInUnit(material, unit),
    ...(isPictured && { faces: addSurfaceCoordinates(faces) }),
  };
}

function nameShapes(geometries: readonly KestrelpyGeometry[]): ShapeGeometry[] {
  // Shared by all shapes of one file, so that of two called "Tip" the second becomes "Tip 2".
  const used = new Map();
  return geometries.map((geometry, index) => {
    const name = resolveShapeName({ index, name: geometry.name, source: 'generated' });
    return { ...geometry, name: uniqueShapeName(name, used) };
  });
}

/** Only the parts of a topology are told by extras. */
function withoutExtras(scene: GlbScene): GlbScene {
  const nodes = scene.nodes.map((node) => ({
    ...node,
    primitives: node.primitives.map((primitive) => {
      // Copies the primitive without its extras, and leaves the one in the given scene as it was.
      const { extras: _, ...bare } = primitive;
      return bare;
    }),
  }));
  return { ...scene, nodes };
}
