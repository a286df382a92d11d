/*
 * Turns a solid into triangles with a normal at each corner and a face number for each, and keeps
 * the last result for a prototype. The triangles are extracted, a second time from a rewritten
 * copy if parts of faces are missing, and then welded so that neighbouring faces share points. The
 * exact points, the normals at tips and the faces that nearly touch are seen to on the welded
 * mesh, and long sides are halved last.
 */
import { type MeshTolerances, type ShapeFaces, toMeshTolerances } from '@zorlen/opencascade';
import { writable } from '../bodies/new-surface.ts';
import { Prototype } from '../bodies/prototype.ts';
import { writeShape } from '../bodies/text/write-shape.ts';
import type { PolygonMesh } from './data.ts';
import { makeExact } from './exact-points.ts';
import { halveLongEdges } from './halve.ts';
import { meshFaces } from './mesh-faces.ts';
import { checkAreas, missedPlaces } from './missed-places.ts';
import { shadeTips } from './tips.ts';
import { partTouchingFaces } from './touching-faces.ts';
import { weldPoints } from './weld.ts';

export interface Fineness {
  /** The farthest that a triangle may lie off its face. */
  readonly chordHeight: number;
  /** Degrees between neighbouring normals. */
  readonly angle: number;
  /** The longest side of a triangle; 0 for no limit. */
  readonly maxEdge: number;
}

/**
 * Held weakly, so an entry goes when its prototype does. Calls with the same fineness get the same
 * mesh object, so a change to it would show in all of them.
 */
const known = new WeakMap<Prototype, { readonly fineness: Fineness; readonly mesh: PolygonMesh }>();

/** The solid's mesh in its own frame. The last one is kept, since copies of a solid are mostly meshed alike. */
export function tessellate(prototype: Prototype, fineness: Fineness): PolygonMesh {
  const last = known.get(prototype);
  const isSame =
    last?.fineness.chordHeight === fineness.chordHeight &&
    last.fineness.angle === fineness.angle &&
    last.fineness.maxEdge === fineness.maxEdge;
  if (last && isSame) return last.mesh;
  const mesh = halveLongEdges(meshShape(prototype, fineness), fineness.maxEdge);
  known.set(prototype, { fineness, mesh });
  return mesh;
}

function meshShape(prototype: Prototype, { chordHeight, angle }: Fineness): PolygonMesh {
  const { data } = prototype;
  const extracted = extractWhole(
    prototype,
    toMeshTolerances({ linearTolerance: chordHeight, angularTolerance: angle }),
  );
  const { points, numbers, vertexPoints } = weldPoints(extracted.vertices, data);
  const size = extracted.triangles.length / 3;
  const polygons = new Uint32Array(4 * size);
  const normals = new Float32Array(9 * size);
  const faces = new Int32Array(size);
  // Two slots for each point: the first face that uses it and another one, −1 while there is none.
  // 8 points have 24 coordinates and so 16 slots. With a third face the second slot holds the
  // latest that isn't the first.
  const owners = new Int32Array((2 * points.length) / 3).fill(-1);
  let count = 0;
  const addTriangle = (corners: Uint32Array, face: number): void => {
    const [a, b, c] = [numbers[corners[0]!]!, numbers[corners[1]!]!, numbers[corners[2]!]!];
    if (a === b || b === c || c === a) return; // several corners meet at the tip of a cone
    polygons.set([3, a, b, c], 4 * count);
    faces[count] = face;
    for (let corner = 0; corner < 3; corner += 1) {
      // Normals are read by the number from before welding, so that a point on a sharp edge can
      // keep a different one for each face.
      const from = 3 * corners[corner]!;
      const to = 9 * count + 3 * corner;
      for (let axis = 0; axis < 3; axis += 1) normals[to + axis] = extracted.normals[from + axis]!;
      const point = 2 * numbers[corners[corner]!]!;
      if (owners[point]! < 0) owners[point] = face;
      else if (owners[point] !== face) owners[point + 1] = face;
    }
    count += 1;
  };
  for (const [face, { start, count: length }] of extracted.faceGroups.entries()) {
    for (let at = start; at < start + length; at += 3) {
      addTriangle(extracted.triangles.subarray(at, at + 3), face);
    }
  }
  makeExact(points, owners, vertexPoints, data);
  const mesh = {
    points,
    polygons: polygons.slice(0, 4 * count),
    normals: normals.slice(0, 9 * count),
    faces: faces.slice(0, count),
  };
  shadeTips(mesh, vertexPoints, data);
  return partTouchingFaces(mesh);
}

/** The mesh of a shape, or where that leaves out parts of faces, of a copy whose faces have points there. */
function extractWhole(prototype: Prototype, tolerances: MeshTolerances): ShapeFaces {
  const { oc, data } = prototype;
  const extracted = meshFaces(prototype, tolerances);
  const missed = missedPlaces(data, extracted, tolerances.linearTolerance);
  if (missed.size === 0) return extracted;
  // `missed` goes by a face's position in `data.faces`, so the order has to stay. Faces that miss
  // nothing get an empty list.
  const faces = data.faces.map((face, at) => ({
    ...face,
    surface: writable(face),
    meshed: missed.get(at) ?? [],
  }));
  const copy = new Prototype(oc, oc.BRepToolsWrapper.Read(writeShape({ ...data, faces })), data);
  try {
    const mended = meshFaces(copy, tolerances);
    checkAreas(data, mended, missed.keys());
    return mended;
  } finally {
    // The copy serves this one mesh, so it is released even when meshing or the check throws.
    copy.release();
  }
}
