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

/** Gives the solids that were made of a file's faces the names and colours that these faces have in the file. */
export function withLooksOf(solids: ReadModel, file: ReadModel): ReadModel {
  const known = placedFacesOf(file);
  if (!known.some(({ title, mesh, face }) => title || mesh.name || mesh.color || face.color)) {
    return solids;
  }
  const dressed = solids.meshes.map((mesh) => {
    const sources = mesh.brep_faces.map((face) => nearest(known, centerOf(mesh, face)));
    const { name, color } = sources[0]?.mesh ?? mesh;
    const faces = mesh.brep_faces.map((face, index) => {
      const source = sources[index]!;
      return { ...face, color: source.face.color ?? source.mesh.color ?? null };
    });
    const title = sources[0]?.title ?? '';
    return { title, mesh: { ...mesh, name, ...(color && { color }), brep_faces: faces } };
  });
  return {
    success: true,
    meshes: dressed.map(({ mesh }) => mesh),
    root: {
      ...file.root,
      meshes: [],
      children: dressed.map(({ title }, index) => ({ name: title, meshes: [index], children: [] })),
    },
  };
}

function placedFacesOf({ root, meshes }: ReadModel): PlacedFace[] {
  const facesBelow = (node: ReadModel['root'], titleAbove: string): PlacedFace[] => {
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
  for (const corner of index.array.slice(first * 3, (last + 1) * 3)) {
    for (const axis of [0, 1, 2]) {
      const value = places[corner * 3 + axis]!;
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
    if (distance >= least) continue;
    least = distance;
    found = candidate;
  }
  return found;
}
