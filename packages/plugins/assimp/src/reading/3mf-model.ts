import { cadMaterialDefaults, srgbHexToLinearTuple, type LinearColor } from '@zorlen/gltf';
import { growingFloats, type GrowingArray } from './growing-array.ts';
import type { Matrix } from './matrices.ts';
import type { ProjectPart } from './print-project.ts';
import { metersPerUnitOf } from './units.ts';
import { scanXml, type XmlTag } from './xml-scanner.ts';

type Floats = GrowingArray<Float32Array<ArrayBuffer>>;

/** One model file of a 3MF package. */
export interface PackagedModel {
  readonly metersPerUnit: number;
  readonly objects: ReadonlyMap<string, PackagedObject>;
  /** What is to be made: the objects in their places. */
  readonly items: readonly BuildItem[];
  /** What the model has besides, and nobody here can show. */
  readonly losses: ReadonlySet<string>;
}

export interface PackagedObject {
  readonly name: string;
  /** It only says something of the shapes beside it, such as where their settings change. */
  readonly isHelper: boolean;
  /** Its own mesh. Print programs have several parts in one. */
  readonly pieces: readonly MeshPiece[];
  /** An object is a mesh, or made of others. */
  readonly components: readonly PlacedObject[];
}

export interface MeshPiece {
  readonly part: ProjectPart | undefined;
  /** The triangles of each material, three vertices each. */
  readonly surfaces: Map<Look, ColoredPositions>;
}

export interface PlacedObject {
  readonly objectId: string;
  /** The model file of the package that has the object, when it is another one. */
  readonly path: string | undefined;
  readonly placement: Matrix | undefined;
}

export interface BuildItem extends PlacedObject {
  /** Print programs keep what isn't to be printed for now. */
  readonly isSwitchedOff: boolean;
}

export interface Look {
  readonly name: string;
  readonly color: LinearColor;
}

export interface ColoredPositions {
  readonly positions: Floats;
  /** A colour for each vertex, where a triangle has several. */
  readonly colors: Floats | undefined;
}

/** What triangles look like that have no material. */
export const plainLook: Look = { name: '', color: cadMaterialDefaults.baseColorFactor };
const blendedLook: Look = { name: '', color: [1, 1, 1, 1] }; // the vertices have the colours

const lostElements: Readonly<Record<string, string>> = {
  beamlattice: 'its lattices of beams',
  compositematerials: 'its mixed materials',
  texture2dgroup: 'its textures',
};

/** Tells which parts a print program knows in an object. */
type PartsFinder = (objectId: string) => readonly ProjectPart[];

export function parsePackagedModel(bytes: Uint8Array, partsOf?: PartsFinder): PackagedModel {
  const model = {
    metersPerUnit: 0.001,
    objects: new Map<string, PackagedObject>(),
    items: new Array<BuildItem>(),
    losses: new Set<string>(),
  };
  const looksOfGroup = new Map<string | undefined, Look[]>();
  const vertices = growingFloats(); // of the current object
  let looks: Look[] = [];
  let layers: readonly string[] = []; // groups whose looks lie on each other
  let object = beginObject();

  const open = (tag: XmlTag): void => {
    switch (tag.name) {
      case 'vertex':
        return vertices.push(tag.number('x'), tag.number('y'), tag.number('z'));
      case 'triangle':
        return addTriangle(tag);
      case 'model':
        model.metersPerUnit = metersPerUnitOf(tag.text('unit'));
        return;
      case 'basematerials':
      case 'colorgroup':
        looksOfGroup.set(tag.text('id'), (looks = []));
        return;
      case 'base':
        return void looks.push(lookOf(tag.text('displaycolor'), tag.text('name')));
      case 'color':
        return void looks.push(lookOf(tag.text('color')));
      case 'multiproperties':
        layers = tag.text('pids')?.trim().split(/\s+/) ?? [];
        looksOfGroup.set(tag.text('id'), (looks = []));
        return;
      case 'multi': {
        const places = tag.text('pindices')?.trim().split(/\s+/).map(Number) ?? [];
        const layered = layers.map((id, layer) => looksOfGroup.get(id)?.[places[layer] ?? 0]);
        return void looks.push(layered.findLast((look) => look) ?? plainLook); // the last one lies on top
      }
      case 'object':
        vertices.length = 0;
        object = beginObject(tag, partsOf);
        return;
      case 'component':
        return void object.components.push(placedObject(tag));
      case 'item':
        return void model.items.push({
          ...placedObject(tag),
          isSwitchedOff: tag.text('printable') === '0',
        });
      default:
        if (Object.hasOwn(lostElements, tag.name)) model.losses.add(lostElements[tag.name]!);
    }
  };

  /** The piece that the object's next triangle belongs to. */
  const nextPiece = (): MeshPiece => {
    const { pieces, triangleCount: place } = object;
    object.triangleCount += 1;
    if (pieces.length === 1) return pieces[0]!;
    const isThere = ({ part }: MeshPiece): boolean => {
      const { first = 0, last = Infinity } = part?.triangles ?? {};
      return first <= place && place <= last;
    };
    if (!object.piece?.part || !isThere(object.piece)) object.piece = pieces.find(isThere)!;
    return object.piece;
  };

  const addTriangle = (tag: XmlTag): void => {
    if (tag.has('paint_color') || tag.has('mmu_segmentation')) {
      model.losses.add('the colours that are painted on it');
    }
    const corners = [tag.number('v1'), tag.number('v2'), tag.number('v3')];
    const group = looksOfGroup.get(tag.text('pid') ?? object.group);
    const first = tag.number('p1');
    const look = group?.[Number.isNaN(first) ? object.index : first];
    const looksOfCorners = [
      look,
      group?.[tag.number('p2')] ?? look,
      group?.[tag.number('p3')] ?? look,
    ];
    const isBlended = looksOfCorners.some((other) => other !== look);
    const { positions, colors } = nextPiece().surfaces.getOrInsertComputed(
      isBlended ? blendedLook : (look ?? plainLook),
      () => ({ positions: growingFloats(), colors: isBlended ? growingFloats() : undefined }),
    );
    for (const [place, corner] of corners.entries()) {
      const at = corner * 3;
      if (!(at < vertices.length))
        throw new Error('The 3MF file has a triangle at a vertex that it lacks');
      positions.push(vertices.at(at), vertices.at(at + 1), vertices.at(at + 2));
      const [red, green, blue] = (looksOfCorners[place] ?? plainLook).color;
      colors?.push(red, green, blue);
    }
  };

  let isWhole = false;
  scanXml(bytes, {
    open,
    close(name) {
      if (name === 'object') model.objects.set(object.id, object);
      if (name === 'model') isWhole = true;
    },
  });
  if (!isWhole) throw new Error('The 3MF file is damaged: its model has no end');
  return model;
}

function beginObject(tag?: XmlTag, partsOf?: PartsFinder) {
  const id = tag?.text('id') ?? '';
  const parts = partsOf?.(id).filter(({ triangles }) => triangles) ?? [];
  const createPiece = (part?: ProjectPart): MeshPiece => ({ part, surfaces: new Map() });
  return {
    id,
    name: tag?.text('name') ?? '',
    isHelper: tag?.text('type') === 'other',
    /** What the triangles look like that say nothing themselves. */
    group: tag?.text('pid'),
    index: tag?.number('pindex') || 0,
    /** The last one takes the triangles that no part has. */
    pieces: [...parts.map((part) => createPiece(part)), createPiece()],
    piece: undefined as MeshPiece | undefined,
    triangleCount: 0,
    components: new Array<PlacedObject>(),
  };
}

function placedObject(tag: XmlTag): PlacedObject {
  return {
    objectId: tag.text('objectid') ?? '',
    path: tag.text('path'),
    placement: placementOf(tag.text('transform')),
  };
}

/** Four rows of three numbers, by which points are multiplied from the left. */
function placementOf(transform = ''): Matrix | undefined {
  const m = transform.trim().split(/\s+/).map(Number);
  if (m.length !== 12 || !m.every(Number.isFinite)) return undefined;
  const rows = [0, 3, 6, 9].map((start) => [...m.slice(start, start + 3), start === 9 ? 1 : 0]);
  return rows.flat();
}

/** Colours are "#RRGGBB", or with two more digits for the opacity. */
export function lookOf(color = '', name = ''): Look {
  if (!/^#(?:[\da-f]{6}|[\da-f]{8})$/i.test(color)) return { ...plainLook, name };
  const alpha = Number.parseInt(color.slice(7) || 'ff', 16) / 255;
  return { name, color: srgbHexToLinearTuple(color.slice(0, 7), alpha) };
}
