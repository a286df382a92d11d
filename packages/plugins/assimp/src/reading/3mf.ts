import { modelingFrame, type GlbScenePrimitive } from '@zorlen/gltf';
import { AssimpError, type NamedFile } from '../backend/contract.ts';
import {
  parsePackagedModel,
  type PackagedModel,
  type PackagedObject,
  type PlacedObject,
} from './3mf-model.ts';
import { multiply, type Matrix } from './matrices.ts';
import { createMaterial, createPrimitive, MeshScene } from './mesh-scene.ts';
import { unpack } from './packages.ts';
import { scanXml } from './xml-scanner.ts';

/** Objects that are made of objects can stand for more shapes than anybody could see. */
const MAX_PLACED_OBJECTS = 100_000;
const MAX_DEPTH = 50;

/** Reads what the package has to be built: its objects with their names, colours and places. */
export function read3mf(file: NamedFile): MeshScene {
  return placeObjects(file, (metersPerUnit) => new MeshScene({ ...modelingFrame, metersPerUnit }));
}

/** Takes the objects of a package, one after the other. */
export type ObjectsTaker = Pick<MeshScene, 'add'>;

/** Gives each object that is to be built to whoever takes them in the unit of the file. */
export function placeObjects<Taker extends ObjectsTaker>(
  file: NamedFile,
  createTaker: (metersPerUnit: number) => Taker,
): Taker {
  // Slicers add pictures and instructions for printers.
  const files = unpack(file, (path) => /\.(?:model|rels)$/i.test(path));
  const builder = new PackageBuilder(file.name, files);
  const rootPath = rootModelOf(files);
  const { metersPerUnit, items } = builder.modelAt(rootPath);
  const taker = createTaker(metersPerUnit);
  for (const item of items) builder.place(item, taker, { path: rootPath, title: '', depth: 0 });
  return taker;
}

/** Where an object is placed: within another one, or at the top. */
interface Surroundings {
  /** The model file that places it. */
  readonly path: string;
  readonly title: string;
  readonly placement?: Matrix | undefined;
  readonly depth: number;
}

class PackageBuilder {
  readonly #name: string;
  readonly #files: Readonly<Record<string, Uint8Array>>;
  readonly #models = new Map<string, PackagedModel>();
  readonly #surfaces = new Map<PackagedObject, readonly GlbScenePrimitive[]>();
  #placed = 0;

  constructor(name: string, files: Readonly<Record<string, Uint8Array>>) {
    this.#name = name;
    this.#files = files;
  }

  modelAt(path: string): PackagedModel {
    return this.#models.getOrInsertComputed(path, () => {
      const content = this.#files[path];
      if (!content) throw new Error(`${this.#name} lacks its model file "${path}"`);
      return parsePackagedModel(content);
    });
  }

  place(
    { objectId, path, placement }: PlacedObject,
    taker: ObjectsTaker,
    around: Surroundings,
  ): void {
    this.#placed += 1;
    if (this.#placed > MAX_PLACED_OBJECTS || around.depth > MAX_DEPTH) {
      const message = `${this.#name} is made of more objects than can be shown.`;
      throw new AssimpError('LIMIT_EXCEEDED', message);
    }
    const modelPath = path?.replace(/^\//, '') ?? around.path;
    const object = this.modelAt(modelPath).objects.get(objectId);
    if (!object) throw new Error(`${this.#name} has no object "${objectId}", but uses it`);
    const within: Surroundings = {
      path: modelPath,
      title: object.name || around.title,
      placement:
        around.placement && placement
          ? multiply(around.placement, placement)
          : (placement ?? around.placement),
      depth: around.depth + 1,
    };
    taker.add(within.title, this.#surfacesOf(object), within.placement);
    for (const component of object.components) this.place(component, taker, within);
  }

  #surfacesOf(object: PackagedObject): readonly GlbScenePrimitive[] {
    return this.#surfaces.getOrInsertComputed(object, () =>
      Array.from(object.surfaces).flatMap(([{ name, color }, { positions, colors }]) =>
        createPrimitive({
          positions: positions.toArray(),
          colors: colors?.toArray(),
          material: createMaterial(name, color),
        }),
      ),
    );
  }
}

/** The package itself tells which of its model files is the first one. */
function rootModelOf(files: Readonly<Record<string, Uint8Array>>): string {
  let root = '3D/3dmodel.model';
  const relationships = files['_rels/.rels'];
  if (relationships) {
    scanXml(relationships, {
      open(tag) {
        const isModel = tag.name === 'Relationship' && tag.text('Type')?.endsWith('/3dmodel');
        if (isModel) root = tag.text('Target')?.replace(/^\//, '') ?? root;
      },
      close: () => undefined,
    });
  }
  return root;
}
