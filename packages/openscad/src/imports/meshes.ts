/*
 * Turns the bytes of a mesh file into a Manifold, with one reader for each ending of a file name.
 * The STL reader hands its corners straight to `createFileMesh`. The OFF and OBJ readers gather
 * points and faces of zero-based indices, which go through `createFaces`: it tries an exact solid
 * first and falls back to `createFileMesh` with triangles.
 */
import { plainStl, readStlCorners } from '@zorlen/gltf';
import type { Manifold } from 'manifold-3d';
import type { GeometryKernel, Point3 } from '../geometry/kernel.ts';
import { createFileMesh, createMesh, OpenMeshError, triangulateFace } from '../geometry/meshes.ts';

type ReadMesh = (kernel: GeometryKernel, bytes: Uint8Array) => Manifold;

/** Files with solids, by what their names end in. */
export const meshFormats: Readonly<Record<string, ReadMesh>> = {
  stl: readStl,
  off: readOff,
  obj: readObj,
};

function readStl(kernel: GeometryKernel, file: Uint8Array): Manifold {
  const positions = readStlCorners(plainStl(file));
  if (positions.length % 9 !== 0) {
    throw new OpenMeshError("One of its triangles doesn't have three corners.");
  }
  // Corners aren't shared here, so each is its own index: 18 numbers are 6 corners, and the
  // triangles 0 1 2 and 3 4 5.
  const triangles = new Uint32Array(positions.length / 3).map((_, corner) => corner);
  return createFileMesh(kernel, { positions, triangles });
}

function readOff(kernel: GeometryKernel, bytes: Uint8Array): Manifold {
  const lines = linesOf(bytes).map((line) => line.replace(/#.*/, ''));
  // Joined, since the counts may stand on the line of the header or below it.
  const numbers = lines
    .join(' ')
    .replace(/^\s*\w*OFF/i, '')
    .trim()
    .split(/\s+/)
    .map(Number);
  const [pointCount = 0, faceCount = 0] = numbers;
  // Skips the three counts at the front, of which the third isn't used.
  let at = 3;
  const take = (count: number): number[] => {
    at += count;
    return numbers.slice(at - count, at);
  };
  const points = Array.from({ length: pointCount }, () => take(3) as Point3);
  // Behind the corners of a face there may be its colour: faces are read line by line.
  const faceLines = lines.filter((line) => line.trim() !== '').slice(-faceCount);
  const faces = faceLines.map((line) => {
    const [corners = 0, ...rest] = line.trim().split(/\s+/).map(Number);
    // "3 0 1 2 255 0 0" gives 0, 1, 2.
    return rest.slice(0, corners);
  });
  return createFaces(kernel, points, faces);
}

function readObj(kernel: GeometryKernel, bytes: Uint8Array): Manifold {
  const points: Point3[] = [];
  const faces: number[][] = [];
  for (const line of linesOf(bytes)) {
    const [kind, ...parts] = line.trim().split(/\s+/);
    // Some programs write "v 9,37 0 38,5" where people do.
    const numbers = () => parts.slice(0, 3).map((part) => Number(part.replace(',', '.')));
    if (kind === 'v') points.push(numbers() as Point3);
    if (kind !== 'f') continue;
    // Negative numbers count from the latest point.
    const corners = parts.map((part) => Number.parseInt(part, 10));
    // `parseInt` stops at a slash, so "5/2/1" is point 5, at index 4. With 8 points read so far,
    // -1 is index 7.
    faces.push(corners.map((corner) => (corner < 0 ? points.length + corner : corner - 1)));
  }
  return createFaces(kernel, points, faces);
}

/** Faces with backs that don't quite meet enclose nothing, but were meant to. */
function createFaces(
  kernel: GeometryKernel,
  points: readonly Point3[],
  faces: readonly (readonly number[])[],
): Manifold {
  // A Manifold lives in WebAssembly memory, which isn't garbage-collected, so an empty one is
  // deleted before the second attempt.
  const solid = createMesh(kernel, points, faces);
  if (!solid.isEmpty()) return solid;
  solid.delete();
  const triangles = faces.flatMap((face) => triangulateFace(kernel, points, face));
  return createFileMesh(kernel, {
    positions: Float32Array.from(points.flat()),
    triangles: Uint32Array.from(triangles),
  });
}

function linesOf(bytes: Uint8Array): string[] {
  return new TextDecoder().decode(bytes).split(/\r?\n/);
}
