import { srgbToLinear } from '@zorlen/gltf';
import {
  decodeStep,
  parseStep,
  readBodyLooks,
  usableNameOf,
  type BodyLook,
  type FaceLook,
} from '@zorlen/opencascade/step-text';
import type { OcctMesh, OcctModel, OcctNode } from './load-occt-backend.ts';

type ReadModel = Extract<OcctModel, { success: true }>;

/**
 * Gives parts the names and colours that a STEP file tells of them. The importer takes an assembly within another one for
 * one shape, of which its solids have the name, and no colours.
 */
export function withLooksOfText(model: ReadModel, bytes: Uint8Array): ReadModel {
  const looks = looksOf(bytes);
  const order = meshesBelow(model.root);
  if (looks.length !== order.length) return model;
  const meshes = [...model.meshes];
  for (const [index, place] of order.entries()) {
    meshes[place] = dress(meshes[place]!, looks[index]!);
  }
  return { ...model, meshes };
}

/** In the order of the importer, which tells the solids of each component before its open shells. */
function looksOf(bytes: Uint8Array): BodyLook[] {
  try {
    const looks = readBodyLooks(parseStep(decodeStep(bytes)));
    const components = Map.groupBy(looks, ({ parts }) => parts.at(-2)?.path[0] ?? parts[0]);
    return [...components.values()].flatMap((bodies) =>
      bodies.toSorted((one, other) => Number(other.isSolid) - Number(one.isSolid)),
    );
  } catch {
    return []; // the importer forgives more, and the shapes can be shown without
  }
}

const meshesBelow = ({ meshes, children }: OcctNode): number[] => [
  ...meshes,
  ...children.flatMap(meshesBelow),
];

function dress(mesh: OcctMesh, { parts, faces }: BodyLook): OcctMesh {
  if (faces.length !== mesh.brep_faces.length) return mesh;
  const name =
    parts
      .flatMap(({ productNames }) => productNames)
      .map(usableNameOf)
      .find(Boolean) ?? mesh.name;
  if (mesh.brep_faces.some(({ color }) => color)) return { ...mesh, name };
  // In assemblies, the importer tells the colour of a whole part at most.
  const told = faces.map((face) =>
    mesh.color && !face.hasOwnColor ? undefined : linearColorOf(face),
  );
  const [color] = told;
  const isPlain = told.every((other) => String(other) === String(color));
  if (isPlain) return { ...mesh, name, ...(color && { color }) };
  const colored = mesh.brep_faces.map((face, at) => ({ ...face, color: told[at] ?? null }));
  return { ...mesh, name, brep_faces: colored };
}

function linearColorOf({ color }: FaceLook): OcctMesh['color'] {
  if (!color) return undefined;
  const [red, green, blue] = color;
  return [srgbToLinear(red), srgbToLinear(green), srgbToLinear(blue)];
}
