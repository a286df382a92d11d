/*
 * Adds line primitives for detected edges to the meshes of a GLB by editing its JSON and appending
 * to its binary chunk. A reader lays typed arrays over the positions and indices of a surface,
 * edge detection turns them into line ends, and the overlay enters a view, an accessor and a
 * primitive for these. The overlay first gathers the arrays and the final length; the new GLB is
 * assembled only after the last mesh. Without any lines the input array itself is returned.
 */
import type { GLTF } from '@gltf-transform/core';
import { detectEdges } from './feature-edges.ts';
import { assembleGlb, readGlbChunks, type GlbChunks } from './glb-chunks.ts';
import { LINES, TRIANGLES } from './glb-scene.ts';
import { createLineMaterial } from './material-defaults.ts';
import { computeMinMax } from './primitive-checks.ts';

const FLOAT = 5126;
const ARRAY_BUFFER = 34962;

/** What an accessor's numbers are, as glTF numbers it. */
const arrayTypes = new Map<number | undefined, ArrayType>([
  [5121, Uint8Array],
  [5123, Uint16Array],
  [5125, Uint32Array],
  [FLOAT, Float32Array],
]);

type ArrayType =
  | Uint8ArrayConstructor
  | Uint16ArrayConstructor
  | Uint32ArrayConstructor
  | Float32ArrayConstructor;

/**
 * Draws the creases and borders of a GLB's surfaces as lines. The model's own data is copied as it stands, without a
 * document made of it. Surfaces whose positions are packed in some way get no lines.
 */
export function drawFeatureEdges(glb: Uint8Array, thresholdDegrees?: number): Uint8Array {
  const chunks = readGlbChunks(glb);
  if (!chunks?.bin) return glb;
  // The lines are entered into a copy, while the reader goes on looking up accessors in the JSON
  // as it was read.
  const json = structuredClone(chunks.json) as unknown as GLTF.IGLTF;
  const overlay = new EdgeOverlay(json, chunks.bin.length);
  const reader = new ArrayReader(chunks);
  const linesOf = (primitive: GLTF.IMeshPrimitive): GLTF.IMeshPrimitive[] => {
    const surface = reader.surfaceOf(primitive);
    const edges = surface && detectEdges(surface.positions, surface.indices, thresholdDegrees);
    return edges && edges.positions.length > 0 ? [overlay.add(edges.positions)] : [];
  };
  const known = new Map<string, GLTF.IMeshPrimitive[]>(); // copies of a shape have the same lines
  for (const { primitives } of json.meshes ?? []) {
    const lines = primitives.flatMap((primitive) => {
      const key = `${primitive.attributes['POSITION']} ${primitive.indices}`;
      return known.getOrInsertComputed(key, () => linesOf(primitive));
    });
    // The lines are appended after the mesh's primitives were gone through, so they are not
    // searched for edges themselves and the surfaces keep their indices.
    primitives.push(...lines);
  }
  if (overlay.lines.length === 0) return glb;
  const { bin } = chunks;
  // Buffer 0 is the one in the binary chunk; its length must cover the padding and the lines too.
  json.buffers![0]!.byteLength = overlay.byteLength;
  return assembleGlb(json, overlay.byteLength, (target, offset) => {
    target.set(bin, offset);
    for (const { at, positions } of overlay.lines) {
      target.set(
        new Uint8Array(positions.buffer, positions.byteOffset, positions.byteLength),
        offset + at,
      );
    }
  });
}

/** Enters lines into a glTF behind the data that it has. */
class EdgeOverlay {
  readonly lines: { readonly at: number; readonly positions: Float32Array }[] = [];
  byteLength: number;
  readonly #json: GLTF.IGLTF;
  #material: number | undefined;

  constructor(json: GLTF.IGLTF, byteLength: number) {
    this.#json = json;
    // Floats must start at a multiple of four, so 41 bytes are rounded up to 44. Adding lines
    // keeps this true, as the byte length of a Float32Array is a multiple of four.
    this.byteLength = Math.ceil(byteLength / 4) * 4;
  }

  add(positions: Float32Array): GLTF.IMeshPrimitive {
    const { bufferViews = [], accessors = [], materials = [] } = this.#json;
    // Lists that the JSON lacked are hooked into it here, or the pushes below would be lost.
    Object.assign(this.#json, { bufferViews, accessors, materials });
    // One material serves all lines; it is entered with the first of them.
    if (this.#material === undefined) {
      this.#material = materials.push(createLineMaterial()) - 1;
      const used = new Set([...(this.#json.extensionsUsed ?? []), 'KHR_materials_unlit']);
      this.#json.extensionsUsed = [...used];
    }
    const { byteLength } = positions;
    const view = { buffer: 0, byteOffset: this.byteLength, byteLength, target: ARRAY_BUFFER };
    const accessor: GLTF.IAccessor = {
      bufferView: bufferViews.push(view) - 1,
      componentType: FLOAT,
      count: positions.length / 3,
      type: 'VEC3',
      ...computeMinMax(positions),
    };
    this.lines.push({ at: this.byteLength, positions });
    this.byteLength += byteLength;
    const POSITION = accessors.push(accessor) - 1;
    return { mode: LINES, attributes: { POSITION }, material: this.#material };
  }
}

/** Gives the arrays of surfaces as they lie in the binary data. */
class ArrayReader {
  readonly #json: GLTF.IGLTF;
  readonly #bin: Uint8Array;

  constructor({ json, bin = new Uint8Array() }: GlbChunks) {
    this.#json = json as unknown as GLTF.IGLTF;
    this.#bin = bin;
  }

  surfaceOf({ mode = TRIANGLES, attributes, indices }: GLTF.IMeshPrimitive) {
    const positions = this.#arrayOf(attributes['POSITION']);
    const corners = indices === undefined ? undefined : this.#arrayOf(indices);
    // Indices that are given but cannot be read rule the surface out; taking it as unindexed would
    // join the wrong corners.
    const isPacked = !(positions instanceof Float32Array) || (indices !== undefined && !corners);
    return mode !== TRIANGLES || isPacked ? undefined : { positions, indices: corners };
  }

  #arrayOf(index = -1) {
    const accessor = this.#json.accessors?.[index];
    const view = this.#json.bufferViews?.[accessor?.bufferView ?? -1];
    const Type = arrayTypes.get(accessor?.componentType);
    if (!accessor || !view || !Type || accessor.sparse || view.extensions) return undefined;
    const length = accessor.count * (accessor.type === 'VEC3' ? 3 : 1);
    // An empty accessor gives 0 / 0 = NaN, which differs even from itself, so the next line
    // refuses it just as it does interleaved data.
    const stride = (length / accessor.count) * Type.BYTES_PER_ELEMENT;
    if ((view.byteStride ?? stride) !== stride) return undefined;
    const start = (view.byteOffset ?? 0) + (accessor.byteOffset ?? 0);
    const bytes = this.#bin.subarray(start, start + length * Type.BYTES_PER_ELEMENT);
    // A Float32Array must begin at a multiple of four bytes within its ArrayBuffer; bytes that lie
    // elsewhere are sliced out first.
    const aligned = bytes.byteOffset % 4 === 0 ? bytes : bytes.slice();
    return new Type(aligned.buffer as ArrayBuffer, aligned.byteOffset, length);
  }
}
