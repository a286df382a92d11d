/*
 * Meshes the solids and writes them as a glTF scene with one node for each, then adds their
 * topology to the finished JSON. Nodes, meshes and topologies are matched by position in one
 * filtered list, so that list must keep its order throughout. Solids found broken while meshing
 * are still written, and their ids are returned beside the contents.
 */
import {
  createLineMaterial,
  createSurfaceMaterial,
  LINES,
  readGlbJson,
  srgbToLinear,
  TRIANGLES,
  writeGlb,
  writeGlbJson,
  writeGltfJson,
  type GlbScene,
  type GlbScenePrimitive,
  type LinearColor,
} from '@zorlen/gltf';
import { placementMatrix } from '@zorlen/opencascade';
import type { TessellationRequest } from '@zorlen/runtime';
import type { SceneFile } from '../../wire/engine-connection.ts';
import type { SurfaceLook } from '../entities.ts';
import type { ShapeTopology } from '../native-helpers.ts';
import type { OpenCascadeInstance, Shape } from '../native-types.ts';
import { ShapeMap } from '../shape-map.ts';
import { appendTopology } from './brep-payload.ts';
import type { ExportSolid } from './coordinates.ts';
import { meshSolid, type SolidMesh } from './solid-mesh.ts';
import { meshTolerances } from './tolerances.ts';

/** Writes solids as one GLB or, with all that it holds, as one glTF text. Names of nodes are ids of solids. */
export function exportGltf(
  oc: OpenCascadeInstance,
  solids: readonly ExportSolid[],
  isBinary: boolean,
  tessellation?: TessellationRequest,
): Pick<SceneFile, 'contents' | 'brokenSolids'> {
  // Null shapes go first, since the indices used below count only what is left.
  const shown = solids.filter(({ shape }) => !shape.IsNull());
  const tolerances = meshTolerances(oc, shown, 'preview', tessellation);
  // Copies of a solid have its mesh, wherever they are placed.
  const nowhere = new oc.TopLoc_Location();
  // The first key is the shape without its location, the second its orientation. A reversed copy
  // therefore doesn't take the mesh of an unreversed one.
  const originals = new ShapeMap<Shape, Map<string, Shape>>(oc);
  const meshes = shown.map(({ shape }) => {
    const copies = originals.getOrInsertComputed(shape.Located(nowhere), () => new Map());
    // The first shape of its kind is kept, and later copies hand that same one to meshSolid. Two
    // equal boxes at different places are both meshed from the first, and each node's matrix comes
    // from its own shape.
    const original = copies.getOrInsertComputed(shape.Orientation(), () => shape);
    return meshSolid(oc, original, tolerances);
  });
  const scene: GlbScene = {
    nodes: shown.map(({ id, shape, look }, index) => ({
      name: id,
      matrix: placementMatrix(shape, {}),
      primitives: primitivesOf(meshes[index]!, look),
    })),
  };
  // The index is also that of the node, because the nodes were made from the same list.
  const topologies = new Map(meshes.map(({ topology }, index) => [index, topology]));
  return {
    contents: isBinary
      ? withTopologyInGlb(writeGlb(scene), topologies)
      : withTopologyInText(writeGltfJson(scene), topologies),
    brokenSolids: shown.filter((_, index) => meshes[index]!.isBroken).map(({ id }) => id),
  };
}

/** The triangles of each face, then the lines of all edges. */
function primitivesOf(
  { positions, normals, faces, isClosed, boundsExtras, lines }: SolidMesh,
  look: SurfaceLook | undefined,
): GlbScenePrimitive[] {
  const material = materialOf(look, isClosed);
  // Faces must come before the lines and keep their order, as the topology finds a face by the
  // position of its primitive.
  const primitives: GlbScenePrimitive[] = faces.map((indices, index) => ({
    mode: TRIANGLES,
    positions,
    normals,
    indices,
    material,
    ...(index === 0 && { extras: boundsExtras }), // the box of the body is that around all boxes
  }));
  if (lines.length > 0) {
    primitives.push({ mode: LINES, positions: lines, material: createLineMaterial() });
  }
  return primitives;
}

function materialOf(
  look: SurfaceLook | undefined,
  isClosed: boolean,
): GlbScenePrimitive['material'] {
  if (!look) return createSurfaceMaterial({ isClosed });
  const { metalness, roughness } = look;
  const material = createSurfaceMaterial({ color: linearColorOf(look), isClosed });
  // Both levels are spread so that the colour and whatever else the material holds survive; only
  // the two factors are replaced.
  return {
    ...material,
    pbrMetallicRoughness: {
      ...material.pbrMetallicRoughness,
      metallicFactor: metalness,
      roughnessFactor: roughness,
    },
  };
}

/**
 * Only the colour channels follow the sRGB curve: 0.5 becomes about 0.21, while an opacity of 0.5
 * stays 0.5.
 */
export function linearColorOf({ color: { r, g, b }, opacity }: SurfaceLook): LinearColor {
  return [srgbToLinear(r), srgbToLinear(g), srgbToLinear(b), opacity];
}

type Topologies = ReadonlyMap<number, ShapeTopology>;

function withTopologyInGlb(glb: Uint8Array, topologies: Topologies): Uint8Array {
  const json = readGlbJson(glb);
  appendTopology(json, topologies);
  return writeGlbJson(glb, json);
}

/**
 * The text is parsed and serialized again, because the topology can only be added to an object.
 */
function withTopologyInText(text: Uint8Array, topologies: Topologies): Uint8Array {
  const json = JSON.parse(new TextDecoder().decode(text)) as ReturnType<typeof readGlbJson>;
  appendTopology(json, topologies);
  return new TextEncoder().encode(JSON.stringify(json));
}
