import type { Mesh } from 'manifold-3d';
import type { Origin } from '../geometry/traced-builder.ts';
import type { Owner } from './owners.ts';

/** A connected solid, or many of them that come from one module. */
export interface Body {
  /** The innermost module that made all of it. */
  readonly owner: Owner | undefined;
  readonly surfaces: readonly Surface[];
}

/** Triangles of one origin, in the units and axes of the model. */
export interface Surface {
  readonly origin: Origin;
  readonly positions: Float32Array;
  readonly indices: Uint32Array;
}

const MOST_BODIES = 200; // the letters of a long text would be a list that nobody reads

/** Takes a mesh apart into what isn't connected, and each of these by where its triangles come from. */
export function splitBodies(mesh: Mesh, originOf: (mark: number) => Origin): Body[] {
  const roots = joinVertices(mesh);
  const origins = originsOfTriangles(mesh, originOf);
  const bodies = new Map<number, Map<Origin, number[]>>();
  for (const [triangle, origin] of origins.entries()) {
    const root = roots[mesh.triVerts[triangle * 3]!]!;
    const surfaces = entryOf(bodies, root, () => new Map<Origin, number[]>());
    entryOf(surfaces, origin, () => []).push(triangle);
  }
  const found = [...bodies.values()].map((surfaces) => ({
    owner: commonOwner([...surfaces.keys()].map(({ owner }) => owner)),
    surfaces,
  }));
  const kept = found.length > MOST_BODIES ? joinByOwner(found) : found;
  return kept.map(({ owner, surfaces }) => ({
    owner,
    surfaces: [...surfaces].map(([origin, triangles]) => ({
      origin,
      ...compactTriangles(mesh, triangles),
    })),
  }));
}

interface TriangleBody {
  readonly owner: Owner | undefined;
  readonly surfaces: ReadonlyMap<Origin, readonly number[]>;
}

function joinByOwner(bodies: readonly TriangleBody[]): TriangleBody[] {
  const byOwner = Map.groupBy(bodies, ({ owner }) => owner);
  return [...byOwner].map(([owner, alike]) => {
    const byOrigin = Map.groupBy(
      alike.flatMap(({ surfaces }) => [...surfaces]),
      ([origin]) => origin,
    );
    const surfaces = new Map(
      [...byOrigin].map(([origin, parts]) => [origin, parts.flatMap(([, some]) => some)]),
    );
    return { owner, surfaces };
  });
}

function entryOf<Key, Entry>(map: Map<Key, Entry>, key: Key, create: () => Entry): Entry {
  const known = map.get(key);
  if (known !== undefined) return known;
  const entry = create();
  map.set(key, entry);
  return entry;
}

/** For each vertex one that stands for all that are connected with it. */
function joinVertices({ triVerts, numProp, vertProperties, mergeFromVert, mergeToVert }: Mesh) {
  const parents = Uint32Array.from({ length: vertProperties.length / numProp }, (_, at) => at);
  const rootOf = (vertex: number): number => {
    let root = vertex;
    while (parents[root] !== root) {
      parents[root] = parents[parents[root]!]!;
      root = parents[root]!;
    }
    return root;
  };
  const join = (one: number, other: number) => {
    parents[rootOf(one)] = rootOf(other);
  };
  for (let corner = 0; corner < triVerts.length; corner += 3) {
    join(triVerts[corner]!, triVerts[corner + 1]!);
    join(triVerts[corner]!, triVerts[corner + 2]!);
  }
  for (const [index, from] of (mergeFromVert ?? []).entries()) join(from, mergeToVert[index]!);
  return parents.map((_, vertex) => rootOf(vertex));
}

function originsOfTriangles(
  { runIndex, runOriginalID, triVerts }: Mesh,
  originOf: (mark: number) => Origin,
): Origin[] {
  const origins: Origin[] = [];
  for (const [run, mark] of runOriginalID.entries()) {
    const origin = originOf(mark);
    const end = (runIndex[run + 1] ?? triVerts.length) / 3;
    for (let triangle = runIndex[run]! / 3; triangle < end; triangle += 1) {
      origins[triangle] = origin;
    }
  }
  return origins;
}

function commonOwner(owners: readonly (Owner | undefined)[]): Owner | undefined {
  return owners.reduce((common, owner) => {
    const around = new Set(lineOf(common));
    return lineOf(owner).find((one) => around.has(one));
  });
}

/** The module and those around it. */
function lineOf(owner: Owner | undefined): Owner[] {
  const line: Owner[] = [];
  for (let one = owner; one !== undefined; one = one.parent) line.push(one);
  return line;
}

function compactTriangles(
  { vertProperties, numProp, triVerts }: Mesh,
  triangles: readonly number[],
) {
  const places = new Map<number, number>();
  const positions: number[] = [];
  const indices = new Uint32Array(triangles.length * 3);
  let at = 0;
  for (const triangle of triangles) {
    for (let corner = triangle * 3; corner < triangle * 3 + 3; corner += 1) {
      const vertex = triVerts[corner]!;
      let place = places.get(vertex);
      if (place === undefined) {
        place = places.size;
        places.set(vertex, place);
        const from = vertex * numProp;
        positions.push(vertProperties[from]!, vertProperties[from + 1]!, vertProperties[from + 2]!);
      }
      indices[at] = place;
      at += 1;
    }
  }
  return { positions: Float32Array.from(positions), indices };
}
