/*
 * Parses the XML of an AMF file in one pass into objects, materials and constellations, without
 * placing anything. Handlers in `begin` open an element and put what it describes on a stack;
 * handlers in `end` store the finished values, with colours and metadata going to the top of that
 * stack. Numbers are gathered by element name in one shared map, which vertices, triangles and
 * instances clear when they begin. The order of the file matters: triangles refer to vertices that
 * the same object has already listed.
 */
import { getOwn } from '@zorlen/core';
import { srgbToLinear, type LinearColor } from '@zorlen/gltf';
import { growingFloats, type GrowingArray } from './growing-array.ts';
import { scanXml, type XmlTag } from './xml-scanner.ts';

type Floats = GrowingArray<Float32Array<ArrayBuffer>>;

/** What an AMF file has, before any of it is placed. */
export interface AmfModel {
  readonly unit: string | undefined;
  readonly objects: ReadonlyMap<string, AmfObject>;
  /** Groups of copies: of objects, and of other groups. */
  readonly constellations: ReadonlyMap<string, readonly AmfInstance[]>;
  readonly materials: ReadonlyMap<string, Described>;
  readonly hasTextures: boolean;
}

export interface Described {
  /** By the kinds that the file has for it, such as "name". */
  readonly metadata: Map<string, string>;
  /**
   * Absent if the file gives no colour, or one that doesn't come down to numbers.
   */
  color?: LinearColor | undefined;
}

export interface AmfObject extends Described {
  readonly volumes: AmfVolume[];
}

/** The part of an object that is made of one material. */
export interface AmfVolume extends Described {
  readonly materialId: string | undefined;
  /** One for each colour that triangles have of their own. */
  readonly surfaces: Map<string, AmfSurface>;
}

export interface AmfSurface {
  /**
   * The triangles' own colour; `undefined` leaves it to whoever reads the model to choose one.
   */
  readonly color: LinearColor | undefined;
  /** Three vertices for each triangle. */
  readonly positions: Floats;
  /** One for each of these vertices, where the file has them. */
  readonly vertexColors: Floats | undefined;
}

export interface AmfInstance {
  readonly objectId: string;
  /** Numbers by the names of their elements, such as "deltax". */
  readonly values: ReadonlyMap<string, number>;
}

export function parseAmf(name: string, bytes: Uint8Array): AmfModel {
  const objects = new Map<string, AmfObject>();
  const constellations = new Map<string, AmfInstance[]>();
  const materials = new Map<string, Described>();
  let unit: string | undefined;
  let hasTextures = false;
  let isWhole = false;

  const around: Described[] = []; // whose colours and metadata come next
  const values = new Map<string, number>(); // the latest ones
  let metadataKind = '';
  let vertices = growingFloats(); // of the latest object
  let colorsOfVertices = new Map<number, LinearColor>();
  let volumes: AmfVolume[] = [];
  let instances: AmfInstance[] = [];
  let instanceOf = '';
  const detail: Described = { metadata: new Map() }; // a vertex or a triangle: there may be millions

  // Vertices, triangles and instances share one object, which saves an allocation for each.
  // Clearing is needed so that a triangle without "v3" doesn't inherit it from the one before.
  const beginDetail = (): Described => {
    values.clear();
    detail.color = undefined;
    return detail;
  };
  const begin: Readonly<Record<string, (tag: XmlTag) => Described>> = {
    amf(tag) {
      unit = tag.text('unit');
      return { metadata: new Map() };
    },
    material(tag) {
      const material = { metadata: new Map() };
      materials.set(tag.text('id') ?? '', material);
      return material;
    },
    // Indices of vertices start anew with each object. The arrays are replaced and not emptied, so
    // what belongs to earlier objects stays intact.
    object(tag) {
      vertices = growingFloats();
      colorsOfVertices = new Map();
      // The object and the local variable hold the same array, so volumes that are added later
      // appear in the object.
      const object = { metadata: new Map(), volumes: (volumes = []) };
      objects.set(tag.text('id') ?? '', object);
      return object;
    },
    volume(tag) {
      const materialId = tag.text('materialid');
      const volume = { metadata: new Map(), materialId, surfaces: new Map() };
      volumes.push(volume);
      return volume;
    },
    constellation(tag) {
      constellations.set(tag.text('id') ?? '', (instances = []));
      return { metadata: new Map() };
    },
    instance(tag) {
      instanceOf = tag.text('objectid') ?? '';
      return beginDetail();
    },
    vertex: beginDetail,
    triangle: beginDetail,
  };

  const addTriangle = (): void => {
    const corners = [values.get('v1')!, values.get('v2')!, values.get('v3')!];
    // A corner that is missing or no number fails the first comparison. With 4 vertices there are
    // 12 numbers: corner 3 starts at 9 and passes, corner 4 starts at 12 and throws.
    if (!corners.every((corner) => corner >= 0 && corner * 3 < vertices.length)) {
      throw new Error(`${name} is damaged: it has a triangle at a vertex that it lacks`);
    }
    const { color } = detail;
    // The triangle's own colour takes precedence over those of its vertices. An empty list marks a
    // corner without one, and blending needs all three: two coloured corners give a plain surface.
    const colors = color ? [] : corners.flatMap((corner) => [colorsOfVertices.get(corner) ?? []]);
    const isBlended = colors.length > 0 && colors.every((one) => one.length > 0);
    // Triangles of equal colour share a surface, since the text of the numbers is the key. Those
    // without any colour meet under "undefined".
    const kind = isBlended ? 'by vertices' : String(color);
    const surface = volumes.at(-1)?.surfaces.getOrInsertComputed(kind, () => ({
      color,
      positions: growingFloats(),
      vertexColors: isBlended ? growingFloats() : undefined,
    }));
    for (const [place, corner] of corners.entries()) {
      const at = corner * 3;
      // A triangle outside of any volume has no surface and is dropped, though its corners have
      // been checked.
      surface?.positions.push(vertices.at(at), vertices.at(at + 1), vertices.at(at + 2));
      if (!isBlended) continue;
      // The opacity of vertices isn't kept, only three numbers for each.
      const [red, green, blue] = colors[place] as LinearColor;
      surface?.vertexColors?.push(red, green, blue);
    }
  };
  const end: Readonly<Record<string, (text: () => string) => void>> = {
    amf: () => (isWhole = true),
    metadata: (text) => around.at(-1)?.metadata.set(metadataKind, text().trim()),
    color() {
      // Colours aren't on the stack themselves, so the top is the element around them.
      if (around.length > 0) around.at(-1)!.color = colorOf(values);
      // Otherwise a later colour without "a" would take over the opacity of this one.
      for (const channel of 'rgba') values.delete(channel);
    },
    // A missing coordinate becomes NaN, so that the vertex still takes its three places and later
    // indices hold.
    coordinates: () =>
      vertices.push(values.get('x') ?? NaN, values.get('y') ?? NaN, values.get('z') ?? NaN),
    vertex() {
      // The coordinates have been added by now, so the vertex is the last one: 9 numbers give
      // index 2.
      if (detail.color) colorsOfVertices.set(vertices.length / 3 - 1, detail.color);
    },
    triangle: addTriangle,
    // The map is copied, as the next element clears it.
    instance: () => instances.push({ objectId: instanceOf, values: new Map(values) }),
  };

  scanXml(bytes, {
    open(tag) {
      const beginElement = getOwn(begin, tag.name);
      if (beginElement) around.push(beginElement(tag));
      if (tag.name === 'metadata') metadataKind = tag.text('type')?.toLowerCase() ?? '';
      if (tag.name === 'texture') hasTextures = true;
    },
    close(element, text) {
      // The handler runs before the element leaves the stack. Text is turned into a number only
      // for names in the list, because other elements may hold long text.
      const endElement = getOwn(end, element);
      if (endElement) endElement(text);
      else if (numberNames.has(element)) values.set(element, Number(text()));
      if (Object.hasOwn(begin, element)) around.pop();
    },
  });
  if (!isWhole) {
    // Elements still open mean that the file ends too early. An empty stack means that there was
    // no "amf" element.
    throw new Error(
      `${name} ${around.length > 0 ? 'is cut off: its model has no end' : 'is no AMF file'}`,
    );
  }
  return { unit, objects, constellations, materials, hasTextures };
}

const numberNames = new Set(
  'x y z r g b a v1 v2 v3 deltax deltay deltaz rx ry rz scale scalex scaley scalez mirrorx mirrory mirrorz printable'.split(
    ' ',
  ),
);

/** The file has them as screens do. They may also be formulas of the place, which give none here. */
function colorOf(values: ReadonlyMap<string, number>): LinearColor | undefined {
  const [red, green, blue, alpha] = [...'rgba'].map((channel) => {
    // Opacity defaults to 1. A missing or unreadable channel is NaN, which passes through the
    // clamping and makes the whole colour `undefined`, while 1.5 becomes 1.
    const value = values.get(channel) ?? (channel === 'a' ? 1 : NaN);
    return Math.min(1, Math.max(0, value));
  }) as [number, number, number, number];
  // Opacity is linear already, so only the three colours are converted.
  const color = [srgbToLinear(red), srgbToLinear(green), srgbToLinear(blue), alpha] as const;
  return color.every(Number.isFinite) ? color : undefined;
}
