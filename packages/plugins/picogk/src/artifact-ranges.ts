/*
 * Cuts one mesh file into typed arrays for its meshes and images, without copying. For each mesh
 * the counts are checked first, then each array is checked against the file and its range noted.
 * When all views exist, the noted ranges are compared, so that no two arrays share bytes. Any
 * violation throws, and the caller gets no partial result.
 */
import type { MeshPrototype, MeshResult } from './worker-protocol.ts';

/** The arrays of one mesh, as views of the mesh file. */
export interface PrototypeArrays {
  readonly positions: Float32Array<ArrayBuffer>;
  readonly normals: Float32Array<ArrayBuffer>;
  readonly indices: Uint16Array<ArrayBuffer> | Uint32Array<ArrayBuffer>;
  readonly texCoords: Float32Array<ArrayBuffer>;
  readonly tangents: Float32Array<ArrayBuffer>;
}

interface ArtifactRange {
  readonly start: number;
  readonly end: number;
  readonly owner: string;
}

/** Finds the arrays of the meshes in the file, none of which may reach into another. */
export function viewPrototypes(
  file: Uint8Array<ArrayBuffer>,
  { prototypes, images = [] }: Pick<MeshResult, 'prototypes' | 'images'>,
) {
  const ranges: ArtifactRange[] = [];
  // A missing offset or count is 0, so an array that a mesh doesn't have becomes an empty view.
  const view = <Numbers extends Float32Array | Uint8Array | Uint16Array | Uint32Array>(
    Numbers: NumbersType<Numbers>,
    owner: string,
    start = 0,
    count = 0,
  ): Numbers => {
    // Counts are numbers, not points: 6 floats from byte 12 end at byte 36.
    const end = start + count * Numbers.BYTES_PER_ELEMENT;
    const isValid =
      Number.isSafeInteger(start) && Number.isSafeInteger(end) && start >= 0 && end >= start;
    // A typed array can only start at a multiple of its element size, so floats at byte 6 are
    // refused.
    const isReadable = end <= file.length && start % Numbers.BYTES_PER_ELEMENT === 0;
    if (!isValid || !isReadable) throw new Error('Invalid PicoGK artifact range.');
    // Empty arrays occupy no bytes, so they can't overlap anything.
    if (end > start) ranges.push({ start, end, owner });
    // Offsets count from the start of the file, which may itself be a part of a larger buffer.
    return new Numbers(file.buffer, file.byteOffset + start, count);
  };

  const arrays = new Map(
    prototypes.map((prototype): [string, PrototypeArrays] => {
      assertShape(prototype);
      const { id, positionOffset, positionCount, normalOffset, normalCount } = prototype;
      // 5123 is glTF's code for unsigned 16-bit integers. Any other value is read as 32-bit.
      const Indices = prototype.indexComponentType === 5123 ? Uint16Array : Uint32Array;
      const owner = `component "${id}"`;
      return [
        id,
        {
          positions: view(Float32Array, owner, positionOffset, positionCount),
          normals: view(Float32Array, owner, normalOffset, normalCount),
          indices: view<Uint16Array<ArrayBuffer> | Uint32Array<ArrayBuffer>>(
            Indices,
            owner,
            prototype.indexOffset,
            prototype.indexCount,
          ),
          texCoords: view(Float32Array, owner, prototype.texCoordOffset, prototype.texCoordCount),
          tangents: view(Float32Array, owner, prototype.tangentOffset, prototype.tangentCount),
        },
      ];
    }),
  );
  // Images go through the same check and the same list, so they can't overlap a mesh either.
  const pictures = images.map(({ mimeType, offset, byteLength }, index) => ({
    mimeType,
    data: view(Uint8Array, `image ${index}`, offset, byteLength),
  }));
  assertApart(ranges);
  return { arrays, images: pictures };
}

interface NumbersType<Numbers> {
  readonly BYTES_PER_ELEMENT: number;
  new (buffer: ArrayBuffer, offset: number, length: number): Numbers;
}

function assertShape({ id, kind, positionCount, normalCount, indexCount }: MeshPrototype): void {
  // Triangles need a normal for each position and three indices each. Other kinds need indices in
  // pairs and at least two points, which are 6 numbers.
  const isWhole =
    kind === 'triangles'
      ? normalCount === positionCount && indexCount % 3 === 0
      : indexCount % 2 === 0 && positionCount >= 6;
  if (positionCount % 3 === 0 && isWhole) return;
  throw new Error(`PicoGK component "${id}" has an invalid ${kind} shape.`);
}

function assertApart(ranges: readonly ArtifactRange[]): void {
  // Once sorted by start, any overlap shows between two neighbours. Ranges may touch: 0 to 12 and
  // 12 to 24 pass, 0 to 12 and 8 to 20 don't.
  const order = ranges.toSorted((one, other) => one.start - other.start);
  const overlapping = order.find(
    (range, index) => index > 0 && range.start < order[index - 1]!.end,
  );
  if (!overlapping) return;
  throw new Error(`PicoGK ${overlapping.owner} has overlapping artifact ranges.`);
}
