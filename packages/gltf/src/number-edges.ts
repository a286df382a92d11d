/**
 * Numbers the directed edges of welded triangles: for each corner the edge from there to the next corner
 * of its triangle. Equal edges have equal numbers, and the two directions of an edge differ in the last
 * bit only, so that `edge ^ 1` is the same edge seen from the neighbouring triangle.
 *
 * Each edge is kept in a list at that end where fewer triangles meet. These lists stay short even around
 * the middle of a fan, and neighbouring triangles find them in the processor's cache: a hash table of
 * edges took eight times as long.
 */
export function numberEdges(corners: Uint32Array, vertexCount: number): Uint32Array {
  const uses = new Uint32Array(vertexCount);
  for (const vertex of corners) uses[vertex]! += 1;

  const firstOf = new Int32Array(vertexCount).fill(-1); // the head of the list at each vertex
  const nextOf = new Int32Array(corners.length);
  const farEndOf = new Uint32Array(corners.length);
  let edgeCount = 0;
  const numbers = new Uint32Array(corners.length);
  for (let corner = 0; corner < corners.length; corner += 1) {
    const from = corners[corner]!;
    const to = corners[nextCornerOf(corner)]!;
    const isForward = uses[from]! < uses[to]! || (uses[from] === uses[to] && from < to);
    const near = isForward ? from : to;
    const far = isForward ? to : from;
    let edge = firstOf[near]!;
    while (edge !== -1 && farEndOf[edge] !== far) edge = nextOf[edge]!;
    if (edge === -1) {
      edge = edgeCount;
      edgeCount += 1;
      farEndOf[edge] = far;
      nextOf[edge] = firstOf[near]!;
      firstOf[near] = edge;
    }
    numbers[corner] = edge * 2 + (isForward ? 0 : 1);
  }
  return numbers;
}

/** The next corner of the same triangle. */
export function nextCornerOf(corner: number): number {
  return corner % 3 === 2 ? corner - 2 : corner + 1;
}
