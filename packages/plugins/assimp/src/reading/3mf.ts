/*
 * Unpacks a 3MF package and walks through what it builds, handing the surfaces of each printed
 * object to a taker, which may be a scene or something that computes with the triangles. The root
 * model file comes first, since its unit is needed to create the taker, and other model files are
 * parsed when a placement leads to them. `PackageBuilder` descends through the components, passing
 * name, colour and placement down, and keeps parsed models and finished surfaces for further
 * copies. What can't be shown gathers in one set of losses, which becomes a warning once
 * everything is placed.
 */
import { modelingFrame, type GlbScenePrimitive } from '@zorlen/gltf';
import type { NamedFile, ResolveFile } from '../backend/contract.ts';
import {
  lookOf,
  parsePackagedModel,
  plainLook,
  type BuildItem,
  type MeshPiece,
  type PackagedModel,
  type PlacedObject,
} from './3mf-model.ts';
import type { ReadingSettings } from './contract.ts';
import { multiply, type Matrix } from './matrices.ts';
import { createMaterial, createPrimitive, MeshScene } from './mesh-scene.ts';
import { unpack } from './packages.ts';
import { PlacementLimit } from './placement-limit.ts';
import {
  isProjectFile,
  readPrintProject,
  type Plate,
  type PrintProject,
  type ProjectPart,
} from './print-project.ts';
import { scanXml } from './xml-scanner.ts';

/** Reads what the package has to be built: its objects with their names, colours and places. */
export function read3mf(
  file: NamedFile,
  _resolve: ResolveFile,
  settings: ReadingSettings,
): MeshScene {
  return placeObjects(
    file,
    (metersPerUnit) => new MeshScene({ ...modelingFrame, metersPerUnit }),
    settings,
  );
}

/** Takes the objects of a package, one after the other. */
export type ObjectsTaker = Pick<MeshScene, 'add'> & {
  /** Hears what the package has besides. */
  warn?(message: string): void;
};

/** Gives each object that is to be built to whoever takes them in the unit of the file. */
export function placeObjects<Taker extends ObjectsTaker>(
  file: NamedFile,
  createTaker: (metersPerUnit: number) => Taker,
  { plate: plateId }: ReadingSettings = {},
): Taker {
  // Only models and project files are unpacked; pictures and printer instructions can be large and
  // have no use here.
  const files = unpack(file, (path) => isModelFile(path) || isProjectFile(path));
  const rootPath = rootModelOf(files);
  const project = readPrintProject(files);
  const builder = new PackageBuilder(file.name, files, rootPath, project);
  // Parsing the root also records its losses, even before the first object is placed.
  const { metersPerUnit, items } = builder.modelAt(rootPath);
  const taker = createTaker(metersPerUnit);
  // An id that is absent or matches no plate gives `undefined`, and then all items are placed.
  const plate = project.plates.find(({ id }) => id === plateId);
  for (const item of plate ? itemsOn(plate, items) : items) {
    if (item.isSwitchedOff) builder.losses.add('the objects that are switched off for printing');
    else builder.place(item, taker, { path: rootPath, title: '', depth: 0 });
  }
  // This has to follow the loop: model files that are parsed during placing, and cuts found there,
  // add to the losses.
  if (builder.losses.size > 0) {
    const losses = new Intl.ListFormat('en').format(builder.losses);
    taker.warn?.(`${file.name} is shown without ${losses}.`);
  }
  if (!plate && project.plates.length > 1) {
    taker.warn?.(
      `${file.name} has ${project.plates.length} plates side by side. Choose one under "Parameters" to see or print it alone.`,
    );
  }
  return taker;
}

/** These may have any ending. Slicers add pictures and instructions for printers. */
function isModelFile(path: string): boolean {
  return (
    /\.(?:model|rels)$/i.test(path) || (/^3D\//i.test(path) && !/\.(?:png|jpe?g)$/i.test(path))
  );
}

function itemsOn({ copies }: Plate, items: readonly BuildItem[]): readonly BuildItem[] {
  // A plate names an item by its object and by which copy of it is meant, counted from 0 in file
  // order. With items of the objects 5, 7, 5, copy 1 of object 5 is the third item.
  const copiesOf = Map.groupBy(items, ({ objectId }) => objectId);
  // A copy that the package lacks puts `undefined` into the set, which matches no item. Filtering
  // afterwards keeps the order of the file.
  const wanted = new Set(copies.map(({ objectId, copy }) => copiesOf.get(objectId)?.[copy]));
  return items.filter((item) => wanted.has(item));
}

/** Where an object is placed: within another one, or at the top. */
interface Surroundings {
  /** The model file that places it. */
  readonly path: string;
  /**
   * The name for objects and parts that have none of their own.
   */
  readonly title: string;
  readonly color?: string | undefined;
  readonly placement?: Matrix | undefined;
  readonly depth: number;
}

class PackageBuilder {
  readonly losses = new Set<string>();
  readonly #name: string;
  readonly #files: Readonly<Record<string, Uint8Array>>;
  readonly #rootPath: string;
  readonly #project: PrintProject;
  /**
   * By path without a leading slash, so that a file used by many objects is parsed once.
   */
  readonly #models = new Map<string, PackagedModel>();
  /**
   * By piece and then by colour, because the same piece may be placed in several colours. Copies
   * that agree in both share their primitives, and only the placement differs.
   */
  readonly #surfaces = new Map<MeshPiece, Map<string | undefined, readonly GlbScenePrimitive[]>>();
  readonly #limit: PlacementLimit;

  constructor(
    name: string,
    files: Readonly<Record<string, Uint8Array>>,
    rootPath: string,
    project: PrintProject,
  ) {
    this.#name = name;
    this.#files = files;
    this.#rootPath = rootPath;
    this.#project = project;
    this.#limit = new PlacementLimit(name);
  }

  modelAt(path: string): PackagedModel {
    return this.#models.getOrInsertComputed(path, () => {
      const content = this.#files[path];
      if (!content) throw new Error(`${this.#name} lacks its model file "${path}"`);
      const model = parsePackagedModel(content, (id) => this.#partsOf(path, id));
      for (const loss of model.losses) this.losses.add(loss);
      return model;
    });
  }

  /** Print programs tell only of the objects in the first model file. */
  #partsOf(path: string, objectId: string): readonly ProjectPart[] {
    // An `undefined` project object or another model file gives an empty list, which means that
    // nothing is known and everything is printed.
    return (path === this.#rootPath && this.#project.objects.get(objectId)) || [];
  }

  /** `part` is what a print program knows of the object where it is placed. */
  place(
    { objectId, path, placement }: PlacedObject,
    taker: ObjectsTaker,
    around: Surroundings,
    part?: ProjectPart,
  ): void {
    // Counted before the object is looked up, so that each placement counts, also one that shows
    // nothing, and before the descent goes deeper.
    this.#limit.count(around.depth);
    // Paths in the package start with a slash while the unpacked files have none: "/3D/a.model"
    // becomes "3D/a.model". Without a path the object lies in the file that places it.
    const modelPath = path?.replace(/^\//, '') ?? around.path;
    const object = this.modelAt(modelPath).objects.get(objectId);
    if (!object) throw new Error(`${this.#name} has no object "${objectId}", but uses it`);
    // Leaving here skips the components, too. A helper is left out only within another object;
    // placed at the top, it is shown.
    if (!this.#isPrinted(part) || (object.isHelper && around.depth > 0)) return;
    // What is nearest wins: the name of the part, then of the object, then of the surroundings.
    // The outer placement goes first into the product; swapping the two would move nested parts to
    // wrong places.
    const within: Surroundings = {
      path: modelPath,
      title: part?.name || object.name || around.title,
      color: part?.color ?? around.color,
      placement:
        around.placement && placement
          ? multiply(around.placement, placement)
          : (placement ?? around.placement),
      depth: around.depth + 1,
    };
    const parts = this.#partsOf(modelPath, objectId);
    for (const piece of object.pieces) {
      // A piece with a range of triangles has its own part. The remaining piece takes a part
      // without a range, which stands for the whole object.
      const own = piece.part ?? parts.find(({ triangles }) => !triangles);
      if (!this.#isPrinted(own)) continue;
      const surfaces = this.#surfacesOf(piece, own?.color ?? within.color);
      taker.add(own?.name || within.title, surfaces, within.placement);
    }
    for (const [index, component] of object.components.entries()) {
      // The part at the same position is preferred if it names the same object. For two copies of
      // one object, the second thus gets the second name; if the order differs, the first part
      // with that object is taken.
      const isMeant = (one?: ProjectPart) => one?.objectId === component.objectId;
      // Copies of a part may have names of their own.
      const meant = isMeant(parts[index]) ? parts[index] : parts.find(isMeant);
      this.place(component, taker, within, meant);
    }
  }

  #isPrinted(part: ProjectPart | undefined): boolean {
    // An unknown part counts as printed. Cuts are left out and noted as a loss, and parts of other
    // uses are left out silently.
    if (part?.use === 'cut') this.losses.add('the cuts that its negative parts make');
    return part === undefined || part.use === 'print';
  }

  #surfacesOf(piece: MeshPiece, color: string | undefined): readonly GlbScenePrimitive[] {
    const ofPiece = this.#surfaces.getOrInsertComputed(piece, () => new Map());
    return ofPiece.getOrInsertComputed(color, () =>
      Array.from(piece.surfaces).flatMap(([look, { positions, colors }]) => {
        // Compared by identity: only triangles without a material take the colour of the print
        // program. A material with an unreadable colour is a separate object that looks the same,
        // and it keeps its look.
        const seen = look === plainLook ? lookOf(color) : look;
        return createPrimitive({
          positions: positions.toArray(),
          colors: colors?.toArray(),
          material: createMaterial(seen.name, seen.color),
        });
      }),
    );
  }
}

/** The package itself tells which of its model files is the first one. */
function rootModelOf(files: Readonly<Record<string, Uint8Array>>): string {
  // Used when the package has no relationships or names no model in them.
  let root = '3D/3dmodel.model';
  const relationships = files['_rels/.rels'];
  if (relationships) {
    scanXml(relationships, {
      open(tag) {
        // Only the end of the type is compared. If several entries match, the last one that has a
        // target wins.
        const isModel = tag.name === 'Relationship' && tag.text('Type')?.endsWith('/3dmodel');
        if (isModel) root = tag.text('Target')?.replace(/^\//, '') ?? root;
      },
      close: () => undefined,
    });
  }
  return root;
}
