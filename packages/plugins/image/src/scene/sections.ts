/*
 * Cuts surfaces and lines by one or more planes, and covers the openings with new flat faces.
 * `cutScene` clips the whole model by all planes, then takes the planes one by one: it finds the
 * seams of each, has `cutFacesOf` fill them, and clips those faces by the other planes.
 * `joinSurfaces` puts the parts into one set of lists, shifting vertex and triangle numbers as it
 * goes.
 */
import { dot } from '@zorlen/kinematics/vectors';
import { difference } from '../camera/camera-state.ts';
import { unitVector } from '../camera/checks.ts';
import { boundsDiagonal } from '../camera/scene-bounds.ts';
import { RenderError } from '../render-error.ts';
import { clipSegments, clipSurfaces, type Plane } from './clipping.ts';
import { fillSeam } from './cut-faces.ts';
import type { Body, LineGroup, Scene, Surfaces } from './scene.ts';

/** Cuts the scene open, and closes each body where it was cut. */
export function cutScene(scene: Scene, sections: readonly Plane[]): Scene {
  const tolerance = boundsDiagonal(scene.bounds) * 1e-5; // JSCAD gives positions no more exactly
  const planes = sections
    .map(({ point, normal }) => ({ point, normal: unitVector(normal, 'section.normal') }))
    // Of two planes in one place, each would cut off the faces of the other.
    .filter(
      (plane, index, all) => !all.slice(0, index).some((other) => areSame(plane, other, tolerance)),
    );
  const clipBy = (by: readonly Plane[], surfaces: Surfaces) =>
    by.reduce((rest, plane) => clipSurfaces(rest, plane, tolerance).surfaces, surfaces);
  const clipLinesBy = (by: readonly Plane[], lines: readonly LineGroup[]) =>
    lines.map((group) => ({
      ...group,
      positions: by.reduce((rest, plane) => clipSegments(rest, plane, tolerance), group.positions),
    }));

  const surfaces = [clipBy(planes, scene.surfaces)];
  const lines = [clipLinesBy(planes, scene.lines)];
  for (const plane of planes) {
    const others = planes.filter((other) => other !== plane);
    // The seams come from the uncut surfaces, where the outline of a closed body is whole. After a
    // cut by another plane it could have gaps, and then it couldn't be filled.
    const { seams } = clipSurfaces(scene.surfaces, plane, tolerance);
    surfaces.push(clipBy(others, cutFacesOf(scene, seams, plane)));
    if (scene.lines.length > 0) {
      lines.push(
        clipLinesBy(
          others,
          seams.map((positions) => ({ positions })),
        ),
      );
    }
  }
  // The new faces are seen from both sides, whatever the surfaces of their bodies are.
  const faceMaterials = scene.materials.map((material) => ({ ...material, isDoubleSided: true }));
  // The bounds stay those of the uncut model, so a cut doesn't change what a camera is framed by.
  return {
    bounds: scene.bounds,
    surfaces: joinSurfaces(surfaces),
    lines: lines.flat(),
    materials: [...scene.materials, ...faceMaterials],
  };
}

function areSame(plane: Plane, other: Plane, tolerance: number): boolean {
  // Planes that face opposite ways are not the same: their dot product is -1, and they keep
  // opposite sides.
  const isParallel = dot(plane.normal, other.normal) > 1 - 1e-12;
  return (
    isParallel && Math.abs(dot(difference(plane.point, other.point), plane.normal)) <= tolerance
  );
}

/** The faces that close the cuts. Their materials stand behind those of the scene. */
function cutFacesOf(
  { surfaces: { bodies, materials }, materials: { length: firstMaterial } }: Scene,
  seams: readonly Float32Array[],
  { normal }: Plane,
): Surfaces {
  const faces = seams.map((seam, index): Surfaces => {
    const { name } = bodies[index]!;
    const face = fillSeam(seam, normal);
    if (!face) throw new RenderError('parse', `"${name}" is open where the section cuts it`);
    const count = face.triangles.length / 3;
    // A body's first triangle stands where the body before it ends, and its material is used for
    // the face. With 3 materials in the scene, material 1 becomes 4, the double-sided copy that
    // `cutScene` appends.
    const material = firstMaterial + materials[bodies[index - 1]?.end ?? 0]!;
    // Zero normals mark the faces as flat.
    return {
      ...face,
      normals: new Float32Array(face.positions.length),
      materials: new Uint16Array(count).fill(material),
      bodies: [{ name, end: count }],
    };
  });
  return joinSurfaces(faces);
}

function joinSurfaces(parts: readonly Surfaces[]): Surfaces {
  const lengthOf = (key: 'positions' | 'triangles' | 'materials') =>
    parts.reduce((sum, { [key]: { length } }) => sum + length, 0);
  const joined = {
    positions: new Float32Array(lengthOf('positions')),
    normals: new Float32Array(lengthOf('positions')),
    triangles: new Uint32Array(lengthOf('triangles')),
    materials: new Uint16Array(lengthOf('materials')),
    bodies: [] as Body[],
  };
  let coordinate = 0;
  let triangle = 0;
  for (const { positions, normals, triangles, materials, bodies } of parts) {
    // After a part of 12 coordinates, the next part's vertex 0 becomes 4. `map` makes a new array,
    // so the part keeps its own numbers.
    const [firstVertex, firstTriangle] = [coordinate / 3, triangle];
    joined.positions.set(positions, coordinate);
    joined.normals.set(normals, coordinate);
    joined.triangles.set(
      triangles.map((vertex) => vertex + firstVertex),
      triangle * 3,
    );
    joined.materials.set(materials, triangle);
    joined.bodies.push(...bodies.map(({ name, end }) => ({ name, end: end + firstTriangle })));
    coordinate += positions.length;
    triangle += materials.length;
  }
  return joined;
}
