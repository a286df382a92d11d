/** Triangles over flat x, y, z positions; without indices, every three vertices are one. */
export interface MeshPart {
  readonly positions: ArrayLike<number>;
  readonly indices?: ArrayLike<number> | undefined;
}

export interface WeldedTriangles {
  /** The distinct positions. */
  readonly positions: Float32Array;
  /**
   * Three vertices for each triangle. Triangles with two corners in one place are left out. These may be the mesh's own
   * indices, so nobody writes into them.
   */
  readonly corners: Uint32Array;
  /** Whether every index had its vertex; those that had none lead to the origin. */
  readonly isComplete: boolean;
}

/** Joins the triangles of all parts where their corners lie in one place. */
export function weldTriangles(parts: readonly MeshPart[]): WeldedTriangles {
  const { positions, ids } = weld([...parts.map((part) => part.positions), [0, 0, 0]]);
  const [{ indices: own } = {}] = parts;
  if (parts.length === 1 && own instanceof Uint32Array && isWelded(own, ids[0]!)) {
    return { positions, corners: own, isComplete: true };
  }
  const origin = ids.at(-1)![0]!;
  const cornerCounts = parts.map((part, index) => part.indices?.length ?? ids[index]!.length);
  const corners = new Uint32Array(cornerCounts.reduce((sum, count) => sum + count, 0));
  let length = 0;
  let isComplete = true;
  for (const [index, { indices }] of parts.entries()) {
    const idOf = ids[index]!;
    for (let corner = 0; corner + 2 < cornerCounts[index]!; corner += 3) {
      const a = idOf[indices ? indices[corner]! : corner];
      const b = idOf[indices ? indices[corner + 1]! : corner + 1];
      const c = idOf[indices ? indices[corner + 2]! : corner + 2];
      if (a === undefined || b === undefined || c === undefined) isComplete = false;
      corners[length] = a ?? origin;
      corners[length + 1] = b ?? origin;
      corners[length + 2] = c ?? origin;
      if (a !== b && b !== c && c !== a) length += 3;
    }
  }
  return { positions, corners: corners.subarray(0, length), isComplete };
}

/** Whether nothing is left to join or to leave out. Copies of large meshes take longer than to look. */
function isWelded(indices: Uint32Array, ids: Uint32Array): boolean {
  const count = ids.length;
  const isDistinct = count > 0 && ids[count - 1] === count - 1; // else an earlier one would have a smaller number
  if (!isDistinct || indices.length % 3 !== 0) return false;
  for (let corner = 0; corner < indices.length; corner += 3) {
    const a = indices[corner]!;
    const b = indices[corner + 1]!;
    const c = indices[corner + 2]!;
    if (a >= count || b >= count || c >= count || a === b || b === c || c === a) return false;
  }
  return true;
}

/**
 * Numbers the distinct positions of all lists, equal in single precision and without any tolerance, in the
 * order in which they are met. Open addressing over typed arrays takes a tenth of the time of text keys.
 */
export function weld(lists: readonly ArrayLike<number>[]): {
  positions: Float32Array;
  ids: readonly Uint32Array[];
} {
  const ids = lists.map((list) => new Uint32Array(Math.floor(list.length / 3)));
  const vertexCount = ids.reduce((sum, { length }) => sum + length, 0);
  const positions = new Float32Array(vertexCount * 3);
  const bits = new Uint32Array(positions.buffer);
  const slots = new Int32Array(2 ** Math.ceil(Math.log2(vertexCount * 1.5 + 1))).fill(-1);
  let distinct = 0;
  for (const [index, list] of lists.entries()) {
    const idsOfList = ids[index]!;
    for (let vertex = 0; vertex < idsOfList.length; vertex += 1) {
      // The position is written where the next distinct one belongs, and left there only if it is one.
      const at = distinct * 3;
      positions[at] = list[vertex * 3]! + 0; // -0 becomes 0
      positions[at + 1] = list[vertex * 3 + 1]! + 0;
      positions[at + 2] = list[vertex * 3 + 2]! + 0;
      const id = findOrAdd(positions, bits, slots, distinct);
      idsOfList[vertex] = id;
      if (id === distinct) distinct += 1;
    }
  }
  return { positions: positions.subarray(0, distinct * 3), ids };
}

/** Gives the earlier position that equals the candidate, else the candidate, which it then records. */
function findOrAdd(
  positions: Float32Array,
  bits: Uint32Array,
  slots: Int32Array,
  candidate: number,
): number {
  const at = candidate * 3;
  const x = positions[at]!;
  const y = positions[at + 1]!;
  const z = positions[at + 2]!;
  // What is no number equals nothing, and in the table it would only make searches longer.
  if (Number.isNaN(x) || Number.isNaN(y) || Number.isNaN(z)) return candidate;
  let slot = mix(mix(mix(0, bits[at]!), bits[at + 1]!), bits[at + 2]!) & (slots.length - 1);
  for (let id = slots[slot]!; id !== -1; id = slots[slot]!) {
    if (positions[id * 3] === x && positions[id * 3 + 1] === y && positions[id * 3 + 2] === z) {
      return id;
    }
    slot = (slot + 1) & (slots.length - 1);
  }
  slots[slot] = candidate;
  return candidate;
}

/**
 * Takes another 32 bits into a hash so that the high ones reach the low ones, which choose the slot: whole
 * numbers in floating point end in zeros, and would all meet in a few slots.
 */
function mix(hash: number, bits: number): number {
  const product = Math.imul(hash ^ bits, 0x9e3779b1);
  return product ^ (product >>> 15);
}
