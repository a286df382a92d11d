/*
 * Gives each solid the name and colours of the file's faces that lie nearest to its own. The
 * file's tree is first flattened into one list of faces, each with its centre, mesh and title;
 * then every face of a solid searches that whole list by distance. The looks come back in the
 * order of the solids' meshes, and the colours within them in the order of each mesh's faces.
 */
import { usableNameOf } from '@zorlen/opencascade/step-text';
import type { PartLook } from './format-reader.ts';
import type { OcctMesh, ReadModel } from './load-occt-backend.ts';

type Face = OcctMesh['brep_faces'][number];
type Point = readonly [x: number, y: number, z: number];

interface PlacedFace {
  readonly face: Face;
  readonly center: Point;
  readonly mesh: OcctMesh;
  /** The name of the node above. */
  readonly title: string;
}

/** The names and colours of solids that were made of a file's faces: those that these faces have in the file. */
export function findLooks(solids: ReadModel, file: ReadModel): PartLook[] {
  const known = placedFacesOf(file);
  // This also ends the work for a file without faces, so `nearest` below is never given an empty
  // list.
  if (!known.some(({ title, mesh, face }) => title || mesh.name || mesh.color || face.color)) {
    return [];
  }
  return solids.meshes.map((mesh) => {
    const sources = mesh.brep_faces.map((face) => nearest(known, centerOf(mesh, face)));
    // The first face alone decides the name and colour of the whole solid. A solid without faces
    // has no first one, hence the `?.` below.
    const [first] = sources;
    return {
      name: [first?.mesh.name, first?.title].find((name) => name && usableNameOf(name)),
      color: first?.mesh.color,
      faces: sources.map(({ face, mesh }) => face.color ?? mesh.color),
    };
  });
}

function placedFacesOf({ root, meshes }: ReadModel): PlacedFace[] {
  const facesBelow = (node: ReadModel['root'], titleAbove: string): PlacedFace[] => {
    // A node without a name passes on that of its closest named ancestor.
    const title = node.name || titleAbove;
    const own = node.meshes.flatMap((index) => {
      const mesh = meshes[index]!;
      return mesh.brep_faces.map((face) => ({ face, center: centerOf(mesh, face), mesh, title }));
    });
    return [...own, ...node.children.flatMap((child) => facesBelow(child, title))];
  };
  return facesBelow(root, '');
}

/** The middle of the corners of a face's triangles, which hardly depends on how these lie. */
function centerOf({ attributes, index }: OcctMesh, { first, last }: Face): Point {
  const { array: places } = attributes.position;
  const least = [Infinity, Infinity, Infinity];
  const most = [-Infinity, -Infinity, -Infinity];
  // Both ends are included: triangles 2 to 3 take the index entries 6 to 11. A range whose last is
  // below its first runs no round, and the infinities that remain make the centre NaN.
  for (let at = first * 3; at < (last + 1) * 3; at += 1) {
    for (const axis of [0, 1, 2]) {
      const value = places[index.array[at]! * 3 + axis]!;
      least[axis] = Math.min(least[axis]!, value);
      most[axis] = Math.max(most[axis]!, value);
    }
  }
  const [x, y, z] = least.map((value, axis) => (value + most[axis]!) / 2);
  return [x!, y!, z!];
}

function nearest(faces: readonly PlacedFace[], [x, y, z]: Point): PlacedFace {
  let found = faces[0]!;
  let least = Infinity;
  for (const candidate of faces) {
    const [a, b, c] = candidate.center;
    const distance = (a - x) ** 2 + (b - y) ** 2 + (c - z) ** 2;
    // Written as a negation because a comparison with NaN is false: `distance >= least` would let
    // such faces through. At equal distances the earlier face stays.
    if (!(distance < least)) continue; // faces without triangles have no place
    least = distance;
    found = candidate;
  }
  return found;
}
