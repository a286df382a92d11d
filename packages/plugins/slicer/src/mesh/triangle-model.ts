import { colorOf, isPlain, toHex } from '@zorlen/assimp-plugin/colors';
import { withFaceMaterials } from '@zorlen/assimp-plugin/face-colors';
import type { PartSurface } from '@zorlen/assimp-plugin/parts';
import { solidPartsOf } from '@zorlen/assimp-plugin/solid-parts';
import { concatBytes } from '@zorlen/core';
import { measureSurface, weld } from '@zorlen/gltf';
import { readModel } from '@zorlen/gltf-plugin/read-model';

/** A mesh in millimetres with Z up; equal positions have one index. */
export interface TriangleMesh {
  readonly positions: Float32Array;
  /** Three indices for each triangle, seen counter-clockwise from outside. */
  readonly indices: Uint32Array;
}

export interface TrianglePart extends TriangleMesh {
  /** "#RRGGBB"; none where the model says nothing. */
  readonly color?: string;
}

/** A model by its coloured parts, and as one mesh. */
export interface TriangleModel extends TriangleMesh {
  readonly parts: readonly TrianglePart[];
  /** What the model is printed in when it has to be a single colour. */
  readonly color?: string;
  readonly isFromOpenscad: boolean;
}

/** Where nodes of OpenSCAD models say what they are, as @zorlen/openscad writes them. */
const openscadKey = 'openscad';

export async function readTriangleMesh(glb: Uint8Array): Promise<TriangleModel> {
  const { document } = await readModel({ from: 'glb', files: [{ name: 'model.glb', bytes: glb }] });
  const parts = solidPartsOf(document).flatMap(({ surfaces }) =>
    Array.from(Map.groupBy(surfaces, surfaceColor), ([color, ofColor]): TrianglePart => {
      return { ...joinSurfaces(ofColor), ...(color && { color }) };
    }),
  );
  const color = mainColorOf(parts);
  const isFromOpenscad = document
    .getRoot()
    .listNodes()
    .some((node) => openscadKey in node.getExtras());
  return { parts, ...joinMeshes(parts), ...(color && { color }), isFromOpenscad };
}

/** The colour of most of the surface: a spool is chosen by it, and a small mark or screw mustn't decide that. */
function mainColorOf(parts: readonly TrianglePart[]): string | undefined {
  const areas = new Map<string | undefined, number>();
  for (const { color, positions, indices } of parts) {
    const { area } = measureSurface({ positions, triangles: indices });
    areas.set(color, (areas.get(color) ?? 0) + area);
  }
  return [...areas].toSorted(([, one], [, other]) => other - one)[0]?.[0];
}

/** Where faces have colours of their own, that of most of the surface. */
function surfaceColor(surface: PartSurface): string {
  const [part] = withFaceMaterials([{ name: '', surfaces: [surface] }]);
  const { material } = part!.surfaces[0]!;
  return isPlain(material) ? '' : toHex(colorOf(material).slice(0, 3));
}

function joinSurfaces(surfaces: readonly PartSurface[]): TriangleMesh {
  return joinMeshes(
    surfaces.map(({ positions, triangles }) => ({ positions, indices: triangles })),
  );
}

function joinMeshes(meshes: readonly TriangleMesh[]): TriangleMesh {
  const { positions, ids } = weld(meshes.map((mesh) => mesh.positions));
  const joined = meshes.map(({ indices }, index) => indices.map((corner) => ids[index]![corner]!));
  return { positions, indices: concatIndices(joined) };
}

function concatIndices(lists: readonly Uint32Array[]): Uint32Array {
  const bytes = lists.map((list) => new Uint8Array(list.buffer, list.byteOffset, list.byteLength));
  return new Uint32Array(concatBytes(bytes).buffer);
}
