import {
  ComponentPlaces,
  itemAt,
  itemsOf,
  type BodyLook,
  type StepText,
} from '@zorlen/opencascade/step-text';
import type { MeshSettings, OcctBackend, OcctMesh, ReadModel } from './load-occt-backend.ts';
import { writeExcerpt } from './step-excerpts.ts';
import type { ReadText } from './step-looks.ts';

interface Copy {
  readonly body: number;
  readonly placement: readonly number[];
}

/**
 * Reads an assembly whose bodies are mostly copies of each other. Each is read and meshed by itself, and placed by the text:
 * the importer makes a mesh for each copy, and looks for the colour of each of its faces among all components. Gives
 * nothing where there are few copies, or where the text doesn't tell plainly what the file has.
 */
export function readStepCopies(
  backend: OcctBackend,
  { file, text, looks }: ReadText,
  settings: MeshSettings,
): ReadModel | undefined {
  if (!areMostlyCopies(looks) || !isPlainAssembly(file, looks)) return undefined;
  const places = new ComponentPlaces(file);
  const copies = looks.flatMap(({ item: body, parts }): Copy[] => {
    const placement = places.at(parts[0]!.path);
    return placement ? [{ body, placement }] : [];
  });
  if (copies.length !== looks.length) return undefined;
  const bodies = writeExcerpt(file, text, [...new Set(copies.map(({ body }) => body))]);
  const linearDeflection =
    settings.linearDeflectionType === 'absolute_value'
      ? settings.linearDeflection
      : settings.linearDeflection * sizeOf(copies, readBodies(backend, bodies, coarse));
  if (!(linearDeflection > 0)) return undefined;
  const originals = readBodies(backend, bodies, {
    ...settings,
    linearDeflectionType: 'absolute_value',
    linearDeflection,
  });
  const meshes = copies.flatMap(({ body, ...copy }, index): OcctMesh[] => {
    const original = originals.get(body);
    const isWhole = original?.brep_faces.length === looks[index]!.faces.length;
    return isWhole ? [{ ...original, ...copy, name: '' }] : [];
  });
  if (meshes.length !== looks.length) return undefined;
  return { success: true, root: { name: '', meshes: [...meshes.keys()], children: [] }, meshes };
}

/** Whether the text tells all shapes of the file, each once for its place, as parts of one assembly. */
function isPlainAssembly(file: StepText, looks: readonly BodyLook[]): boolean {
  const bodies = new Set(looks.map(({ item }) => item));
  const placed = new Set(looks.map(({ item, parts }) => [item, ...parts[0]!.path].join()));
  const wholes = new Set(looks.map(({ parts }) => parts.at(-1)));
  const hasOthers =
    looks.some(({ isMapped }) => isMapped) ||
    file.complex.values().some((parts) => parts.has('SOLID_MODEL')) ||
    file.ofType('GEOMETRIC_SET').some((id) => {
      const elements = itemsOf(itemAt(file.get(id)[1], 1));
      return elements.some((element) => file.typeOf(element).includes('SURFACE'));
    });
  return (
    wholes.size === 1 &&
    placed.size === looks.length &&
    bodies.size === file.ofType(...BODIES).length &&
    !hasOthers
  );
}

const BODIES = [
  'MANIFOLD_SOLID_BREP',
  'FACETED_BREP',
  'BREP_WITH_VOIDS',
  'SHELL_BASED_SURFACE_MODEL',
  'FACE_BASED_SURFACE_MODEL',
  'TESSELLATED_SOLID',
  'TESSELLATED_SHELL',
];

function areMostlyCopies(looks: readonly BodyLook[]): boolean {
  const facesOf = (bodies: Iterable<BodyLook>) =>
    [...bodies].reduce((sum, { faces }) => sum + faces.length, 0);
  const originals = new Map(looks.map((look) => [look.item, look]));
  return facesOf(originals.values()) * 2 <= facesOf(looks);
}

function readBodies(
  backend: OcctBackend,
  bytes: Uint8Array,
  settings: MeshSettings,
): ReadonlyMap<number, OcctMesh> {
  const model = backend.ReadStepFile(bytes, settings);
  if (!model.success) return new Map();
  const found = model.root.children.flatMap(({ name, meshes }) =>
    meshes.length === 1 ? [[Number(name), model.meshes[meshes[0]!]!] as const] : [],
  );
  return new Map(found);
}

/** Meshes that only tell how large a body is. */
const coarse = {
  linearUnit: 'millimeter',
  linearDeflectionType: 'bounding_box_ratio',
  linearDeflection: 0.01,
  angularDeflection: 0.5,
} as const;

/** By which the importer chooses how finely it meshes an assembly: the average side of the box around it. */
function sizeOf(copies: readonly Copy[], originals: ReadonlyMap<number, OcctMesh>): number {
  const min = [Infinity, Infinity, Infinity];
  const max = [-Infinity, -Infinity, -Infinity];
  for (const { body, placement } of copies) {
    const points = originals.get(body)?.attributes.position.array ?? [];
    for (let at = 0; at < points.length; at += 3) {
      for (let axis = 0; axis < 3; axis += 1) {
        const row = axis * 4;
        const value =
          placement[row]! * points[at]! +
          placement[row + 1]! * points[at + 1]! +
          placement[row + 2]! * points[at + 2]! +
          placement[row + 3]!;
        min[axis] = Math.min(min[axis]!, value);
        max[axis] = Math.max(max[axis]!, value);
      }
    }
  }
  return max.reduce((sum, most, axis) => sum + most - min[axis]!, 0) / 3;
}
