import { createGroups } from '@zorlen/gltf';
import type { Mesh } from 'manifold-3d';
import type { Owner } from '../geometry/owners.ts';
import type { Origin } from '../geometry/traced-builder.ts';
import { withHollows } from './hollows.ts';

/** A connected solid, or many of them that come from one module. */
export interface Body {
  /** The innermost module that made all of it. */
  readonly owner: Owner | undefined;
  readonly surfaces: readonly Surface[];
  /** Its faces enclose nothing, and are seen from behind as well. */
  readonly isOpen?: boolean;
}

/** Triangles of one origin, in the units and axes of the model. */
export interface Surface {
  readonly origin: Origin;
  readonly positions: Float32Array;
  readonly indices: Uint32Array;
  /** The whole outlines of a flat surface of which others cover a part. */
  readonly outlines?: readonly Float32Array[];
}

const MOST_BODIES = 200; // the letters of a long text would be a list that nobody reads

/** Takes a mesh apart into what isn't connected, and each of these by where its triangles come from. */
export function splitBodies(mesh: Mesh, originOf: (mark: number) => Origin): Body[] {
  const parts = splitTriangles(mesh, originOf);
  const connected = [...Map.groupBy(parts, ({ root }) => root).values()];
  const whole = withHollows(mesh, connected, (pieces) =>
    pieces.flatMap(({ triangles }) => triangles),
  );
  const bodies = whole.map((shells) => ({
    owner: commonOwner(shells.flat().map(({ origin }) => origin.owner)),
    parts: shells.flat(),
  }));
  const compact = createCompactor(mesh);
  return (bodies.length > MOST_BODIES ? joinByOwner(bodies) : bodies).map(({ owner, parts }) => ({
    owner,
    surfaces: [...Map.groupBy(parts, ({ origin }) => origin)].map(([origin, alike]) => ({
      origin,
      ...compact(alike.flatMap(({ triangles }) => triangles)),
    })),
  }));
}

interface Part {
  /** The vertex that stands for the body that the triangles belong to. */
  readonly root: number;
  readonly origin: Origin;
  readonly triangles: number[];
}

interface PartsOfBody {
  readonly owner: Owner | undefined;
  readonly parts: readonly Part[];
}

function joinByOwner(bodies: readonly PartsOfBody[]): PartsOfBody[] {
  return [...Map.groupBy(bodies, ({ owner }) => owner)].map(([owner, alike]) => ({
    owner,
    parts: alike.flatMap(({ parts }) => parts),
  }));
}

/** The library gives the triangles in runs, each with the mark of its origin. */
function splitTriangles(mesh: Mesh, originOf: (mark: number) => Origin): Part[] {
  const { runIndex, runOriginalID, triVerts } = mesh;
  const groups = joinVertices(mesh);
  const byOrigin = new Map<Origin, Map<number, Part>>();
  for (const [run, mark] of runOriginalID.entries()) {
    const origin = originOf(mark);
    const byRoot = byOrigin.get(origin) ?? new Map<number, Part>();
    byOrigin.set(origin, byRoot);
    const end = runIndex[run + 1] ?? triVerts.length;
    let part: Part | undefined; // mostly the same as that of the triangle before
    for (let corner = runIndex[run]!; corner < end; corner += 3) {
      const root = groups.groupOf(triVerts[corner]!);
      if (part?.root !== root) {
        part = byRoot.get(root) ?? { root, origin, triangles: [] };
        byRoot.set(root, part);
      }
      part.triangles.push(corner / 3);
    }
  }
  return [...byOrigin.values()].flatMap((byRoot) => [...byRoot.values()]);
}

/** Tells which vertices are connected. */
function joinVertices({ triVerts, numProp, vertProperties, mergeFromVert, mergeToVert }: Mesh) {
  const groups = createGroups(vertProperties.length / numProp);
  for (const [corner, vertex] of triVerts.entries()) {
    groups.join(triVerts[corner - (corner % 3)]!, vertex);
  }
  for (const [index, from] of (mergeFromVert ?? []).entries()) {
    groups.join(from, mergeToVert[index]!);
  }
  return groups;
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

/** Gives triangles a list of the vertices that they use. */
function createCompactor({ vertProperties, numProp, triVerts }: Mesh) {
  const places = new Uint32Array(vertProperties.length / numProp); // from 1; 0 is a vertex that isn't there yet
  return (triangles: readonly number[]): Pick<Surface, 'positions' | 'indices'> => {
    const used: number[] = [];
    const indices = new Uint32Array(triangles.length * 3);
    let at = 0;
    for (const triangle of triangles) {
      for (let corner = triangle * 3; corner < triangle * 3 + 3; corner += 1) {
        const vertex = triVerts[corner]!;
        if (places[vertex] === 0) places[vertex] = used.push(vertex);
        indices[at] = places[vertex]! - 1;
        at += 1;
      }
    }
    const positions = new Float32Array(used.length * 3);
    for (const [place, vertex] of used.entries()) {
      const from = vertex * numProp;
      positions[place * 3] = vertProperties[from]!;
      positions[place * 3 + 1] = vertProperties[from + 1]!;
      positions[place * 3 + 2] = vertProperties[from + 2]!;
      places[vertex] = 0;
    }
    return { positions, indices };
  };
}
