// The file in which the worker hands over a meshed model: a magic text, the length of the header, the header as JSON, and
// behind it the arrays and pictures, which the header names by their place. Arrays at multiples of 4 bytes aren't copied.

import type { EdgeGroup, FaceGroup, GlbScene, GlbSceneImage } from '@zorlen/gltf';
import type { EdgeLines, FaceMesh, ShapeAppearance } from '@zorlen/gltf/shape-scene';
import { z } from 'zod';

export const bundleMagic = 'KPYMESH1';
const headerStart = 12;

/** One shape, Z up and in millimetres. */
export interface KestrelpyGeometry extends ShapeAppearance {
  readonly name?: string;
  readonly faces: FaceMesh;
  readonly edges: EdgeLines;
}

export interface KestrelpyMeshBundle extends Pick<GlbScene, 'images' | 'textures' | 'samplers'> {
  readonly geometries: readonly KestrelpyGeometry[];
  /** How the shapes move, naming them. */
  readonly mechanism?: unknown;
}

const count = z.int().min(0);
/** Bytes behind the header: where they start, and how many. */
const slice = z.tuple([count, count]);
type Slice = z.output<typeof slice>;

const gltfRecord = z.record(z.string(), z.unknown());

const headerSchema = z.object({
  shapes: z.array(
    z.looseObject({
      name: z.string().optional(),
      color: z.string().optional(),
      opacity: z.number().min(0).max(1).optional(),
      metalness: z.number().min(0).max(1).optional(),
      roughness: z.number().min(0).max(1).optional(),
      material: gltfRecord.optional(),
      faces: z.object({
        vertices: slice,
        normals: slice,
        triangles: slice,
        faceGroups: z.array(z.object({ start: count, count, faceId: count })),
      }),
      edges: z.object({
        lines: slice,
        edgeGroups: z.array(z.object({ start: count, count, edgeId: count })),
      }),
    }),
  ),
  images: z.array(z.looseObject({ mimeType: z.string(), data: slice })).optional(),
  textures: z.array(gltfRecord).optional(),
  samplers: z.array(gltfRecord).optional(),
  mechanism: z.unknown().optional(),
});

/** Reads a bundle. Arrays are views of its bytes wherever these lie so that they can be. */
export function readKestrelpyMeshBundle(bytes: Uint8Array<ArrayBuffer>): KestrelpyMeshBundle {
  const { text, bodyStart } = readFrame(bytes);
  const { shapes, images, mechanism, ...resources } = headerSchema.parse(JSON.parse(text));

  const bytesOf = ([start, length]: Slice): Uint8Array<ArrayBuffer> => {
    const from = bodyStart + start;
    if (from + length > bytes.length) {
      throw new Error('Kestrelpy mesh bundle slice exceeds the bundle.');
    }
    return bytes.subarray(from, from + length);
  };
  const floatsOf = (place: Slice) => viewAs(Float32Array, bytesOf(place));

  const geometries = shapes.map(({ faces, edges, ...appearance }) => {
    const triangles = viewAs(Uint32Array, bytesOf(faces.triangles));
    const lines = floatsOf(edges.lines);
    assertWithin<FaceGroup>(faces.faceGroups, triangles.length, 3);
    assertWithin<EdgeGroup>(edges.edgeGroups, lines.length, 6);
    return {
      ...(appearance as Omit<KestrelpyGeometry, 'faces' | 'edges'>),
      faces: {
        vertices: floatsOf(faces.vertices),
        normals: floatsOf(faces.normals),
        triangles,
        faceGroups: faces.faceGroups,
      },
      edges: { lines, edgeGroups: edges.edgeGroups },
    };
  });
  return {
    ...(resources as Pick<GlbScene, 'textures' | 'samplers'>),
    geometries,
    ...(images && {
      images: images.map((image): GlbSceneImage => ({ ...image, data: bytesOf(image.data) })),
    }),
    ...(mechanism !== undefined && { mechanism }),
  };
}

function readFrame(bytes: Uint8Array): { readonly text: string; readonly bodyStart: number } {
  const decoder = new TextDecoder();
  if (bytes.length < headerStart || decoder.decode(bytes.subarray(0, 8)) !== bundleMagic) {
    throw new Error('Kestrelpy worker wrote a mesh bundle without its header.');
  }
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const bodyStart = headerStart + view.getUint32(8, true);
  if (bodyStart > bytes.length) {
    throw new Error('Kestrelpy mesh bundle header exceeds the bundle.');
  }
  return { text: decoder.decode(bytes.subarray(headerStart, bodyStart)), bodyStart };
}

/** Numbers can be read in place only where they begin at a multiple of their size. */
function viewAs<Numbers>(
  Numbers: new (buffer: ArrayBuffer, offset: number, length: number) => Numbers,
  bytes: Uint8Array<ArrayBuffer>,
): Numbers {
  if (bytes.length % 4 !== 0) {
    throw new Error('Kestrelpy mesh bundle slice holds no whole numbers.');
  }
  const { buffer, byteOffset } = bytes.byteOffset % 4 === 0 ? bytes : bytes.slice();
  return new Numbers(buffer, byteOffset, bytes.length / 4);
}

function assertWithin<Group extends { readonly start: number; readonly count: number }>(
  groups: readonly Group[],
  length: number,
  step: number,
): void {
  const areWithin = groups.every(
    ({ start, count }) => start % step === 0 && count % step === 0 && start + count <= length,
  );
  if (!areWithin) throw new Error('Kestrelpy mesh bundle group exceeds its shape.');
}
