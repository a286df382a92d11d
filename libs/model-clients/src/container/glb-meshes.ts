import type { PlainRecord } from '@zorlen/core';
import { readGlbChunks, TRIANGLES, type GlbChunks, type MeshPart } from '@zorlen/gltf';
import { accessorReader, type AccessorReader } from './accessor-reader.ts';
import { recordAt, recordsIn } from './glb-records.ts';
import { identity, localMatrix, multiply, type Matrix } from './matrices.ts';
import { walkScene } from './walk-scene.ts';

/** The triangles of one glTF mesh or of one STL file. */
export type Mesh = readonly MeshPart[];

/** A mesh where the scene shows it. */
export interface PlacedMesh {
  /** What its node is called. */
  readonly name: string | undefined;
  readonly parts: Mesh;
  /** From the mesh's own coordinates to those of the scene. */
  readonly placement: Matrix;
}

/**
 * The meshes that have triangles, each in its own coordinates. Returns nothing when any of them can't be read: what is
 * known of the others says too little about the file.
 */
export function glbMeshes(glb: Uint8Array): Mesh[] | undefined {
  const chunks = readGlbChunks(glb);
  if (!chunks?.bin) return undefined;
  const meshes: Mesh[] = [];
  for (const mesh of recordsIn(chunks.json['meshes'])) {
    const parts = partsOf(chunks, mesh);
    if (!parts) return undefined;
    if (parts.length > 0) meshes.push(parts);
  }
  return meshes;
}

/** The meshes of the shown scene, each in its place. A mesh that several nodes have stands there several times. */
export function placedMeshes(chunks: GlbChunks): PlacedMesh[] | undefined {
  const meshes = new Map<unknown, Mesh | undefined>();
  const placed: PlacedMesh[] = [];
  walkScene(chunks, identity, (node, _, parent) => {
    const placement = multiply(parent, localMatrix(node));
    const mesh = node['mesh'];
    if (mesh !== undefined) {
      const parts = meshes.getOrInsertComputed(mesh, () =>
        partsOf(chunks, recordAt(chunks.json['meshes'], mesh)),
      );
      if (parts && parts.length > 0) placed.push({ name: textOf(node['name']), parts, placement });
    }
    return placement;
  });
  return meshes.values().every((parts) => parts !== undefined) ? placed : undefined;
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

function partsOf(chunks: GlbChunks, mesh: PlainRecord | undefined): Mesh | undefined {
  const parts = recordsIn(mesh?.['primitives']).map((primitive) =>
    primitive ? trianglesOf(chunks, primitive) : undefined,
  );
  return parts.every((part) => part !== undefined)
    ? parts.filter(({ indices }) => indices.length > 0)
    : undefined;
}

type Triangles = Required<MeshPart> & { readonly indices: Uint32Array };

/** Points and lines have no triangles. Strips and fans can't be read. */
function trianglesOf(chunks: GlbChunks, primitive: PlainRecord): Triangles | undefined {
  const { mode = TRIANGLES, attributes, indices } = primitive;
  if (typeof mode === 'number' && mode < TRIANGLES) {
    return { positions: new Float32Array(), indices: new Uint32Array() };
  }
  const position = (attributes as PlainRecord | undefined)?.['POSITION'];
  const vertices = accessorReader(chunks, position, 3);
  const corners = indices === undefined ? undefined : accessorReader(chunks, indices, 1);
  if (mode !== TRIANGLES || !vertices || (indices !== undefined && !corners)) return undefined;

  const drawn = wholeTriangles(corners?.count ?? vertices.count);
  const triangles = Uint32Array.from({ length: drawn }, (_, corner) =>
    corners ? corners.read(corner, 0) : corner,
  );
  const isComplete = triangles.every((vertex) => vertex < vertices.count);
  return isComplete ? { positions: vectorsOf(vertices), indices: triangles } : undefined;
}

function wholeTriangles(corners: number): number {
  return corners - (corners % 3);
}

function vectorsOf({ count, read }: AccessorReader): Float32Array {
  const vectors = new Float32Array(count * 3);
  for (let element = 0; element < count; element += 1) {
    for (let component = 0; component < 3; component += 1) {
      vectors[element * 3 + component] = read(element, component);
    }
  }
  return vectors;
}
