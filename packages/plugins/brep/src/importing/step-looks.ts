import { srgbToLinear } from '@zorlen/gltf';
import {
  decodeStep,
  parseStep,
  readBodyLooks,
  usableNameOf,
  type BodyLook,
  type StepColor,
  type StepText,
} from '@zorlen/opencascade/step-text';
import { meshesBelow, type OcctMesh, type ReadModel } from './load-occt-backend.ts';

export interface ReadText {
  readonly text: string;
  readonly file: StepText;
  /** In the order of the importer. */
  readonly looks: readonly BodyLook[];
}

/**
 * Gives parts the names and colours that a STEP file tells of them. The importer takes an assembly within another one for
 * one shape, of which its solids have the name, and no colours.
 */
export function withLooksOfText(model: ReadModel, looks: readonly BodyLook[]): ReadModel {
  const order = meshesBelow(model.root);
  if (looks.length !== order.length) return model;
  const meshes = [...model.meshes];
  for (const [index, place] of order.entries()) {
    meshes[place] = dress(meshes[place]!, looks[index]!);
  }
  return { ...model, meshes };
}

/** Reads the text of a file, as far as it can be read: the importer forgives more. */
export function readText(bytes: Uint8Array): ReadText | undefined {
  try {
    const text = decodeStep(bytes);
    const file = parseStep(text);
    return { text, file, looks: inOrderOfImporter(readBodyLooks(file)) };
  } catch {
    return undefined;
  }
}

/** The importer tells the solids of each component before its open shells. */
function inOrderOfImporter(looks: readonly BodyLook[]): BodyLook[] {
  const components = Map.groupBy(looks, ({ parts }) => parts.at(-2)?.path[0] ?? parts[0]);
  return [...components.values()].flatMap((bodies) =>
    bodies.toSorted((one, other) => Number(other.isSolid) - Number(one.isSolid)),
  );
}

function dress(mesh: OcctMesh, { parts, faces }: BodyLook): OcctMesh {
  if (faces.length !== mesh.brep_faces.length) return mesh;
  const name =
    parts
      .flatMap(({ productNames }) => productNames)
      .map(usableNameOf)
      .find(Boolean) ?? mesh.name;
  if (mesh.brep_faces.some(({ color }) => color)) return { ...mesh, name };
  // In assemblies, the importer tells the colour of a whole part at most, and not that of single copies further down.
  const told = faces.map((face) => linearColorOf(face.color));
  const [color] = told;
  const isPlain = told.every((other) => String(other) === String(color));
  if (isPlain) return { ...mesh, name, ...(color && { color }) };
  const colored = mesh.brep_faces.map((face, at) => ({ ...face, color: told[at] ?? null }));
  return { ...mesh, name, brep_faces: colored };
}

function linearColorOf(color: StepColor | undefined): OcctMesh['color'] {
  if (!color) return undefined;
  const [red, green, blue] = color;
  return [srgbToLinear(red), srgbToLinear(green), srgbToLinear(blue)];
}
