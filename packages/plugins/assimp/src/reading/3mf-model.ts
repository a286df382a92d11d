import { cadMaterialDefaults, srgbHexToLinearTuple, type LinearColor } from '@zorlen/gltf';
import { growingFloats, type GrowingArray } from './growing-array.ts';
import type { Matrix } from './matrices.ts';
import { metersPerUnitOf } from './units.ts';
import { scanXml, type XmlTag } from './xml-scanner.ts';

type Floats = GrowingArray<Float32Array<ArrayBuffer>>;

/** One model file of a 3MF package. */
export interface PackagedModel {
  readonly metersPerUnit: number;
  readonly objects: ReadonlyMap<string, PackagedObject>;
  /** What is to be made: the objects in their places. */
  readonly items: readonly PlacedObject[];
}

export interface PackagedObject {
  readonly name: string;
  /** The triangles of each material, three vertices each. */
  readonly surfaces: ReadonlyMap<Look, ColoredPositions>;
  /** An object is a mesh, or made of others. */
  readonly components: readonly PlacedObject[];
}

export interface PlacedObject {
  readonly objectId: string;
  /** The model file of the package that has the object, when it is another one. */
  readonly path: string | undefined;
  readonly placement: Matrix | undefined;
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

const plainLook: Look = { name: '', color: cadMaterialDefaults.baseColorFactor };
const blendedLook: Look = { name: '', color: [1, 1, 1, 1] }; // the vertices have the colours

export function parsePackagedModel(bytes: Uint8Array): PackagedModel {
  const model = {
    metersPerUnit: 0.001,
    objects: new Map<string, PackagedObject>(),
    items: new Array<PlacedObject>(),
  };
  const looksOfGroup = new Map<string | undefined, Look[]>();
  const vertices = growingFloats(); // of the current object
  let looks: Look[] = [];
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
      case 'object':
        vertices.length = 0;
        object = beginObject(tag);
        return;
      case 'component':
        return void object.components.push(placedObject(tag));
      case 'item':
        return void model.items.push(placedObject(tag));
    }
  };

  const addTriangle = (tag: XmlTag): void => {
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
    const { positions, colors } = object.surfaces.getOrInsertComputed(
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

function beginObject(tag?: XmlTag) {
  return {
    id: tag?.text('id') ?? '',
    name: tag?.text('name') ?? '',
    /** What the triangles look like that say nothing themselves. */
    group: tag?.text('pid'),
    index: tag?.number('pindex') || 0,
    surfaces: new Map<Look, ColoredPositions>(),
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
function lookOf(color = '', name = ''): Look {
  if (!/^#(?:[\da-f]{6}|[\da-f]{8})$/i.test(color)) return { ...plainLook, name };
  const alpha = color.length > 7 ? Number.parseInt(color.slice(7), 16) / 255 : 1;
  return { name, color: srgbHexToLinearTuple(color.slice(0, 7), alpha) };
}
