/*
 * Gives parts without a 3D model a plain box. `genericBodyOf` measures the box from the part's
 * courtyard or pads, and `genericBodyUrlOf` writes all of its numbers into an address.
 * `parseGenericBodyUrl` reads them back, and `buildGenericBodyGlb` makes the mesh from them, so
 * the address alone is enough to build the model and nothing needs to be stored between the steps.
 * A field added to `GenericBody` has to go through all four.
 */
import {
  elementsOf,
  isPoint,
  numberAt,
  pointsOf,
  type CircuitElement,
  type CircuitJson,
  type Point,
} from '../circuit-json.ts';

/** A box in the place of a part that has no model, in millimetres about the part's centre. */
export interface GenericBody {
  readonly kind: BodyKind;
  readonly width: number;
  readonly depth: number;
  readonly height: number;
  readonly x: number;
  readonly y: number;
}

export type BodyKind = keyof typeof kinds;

/**
 * The colours are in sRGB, as the board's converter takes them. The height is the shorter side times the ratio, within
 * bounds.
 */
const kinds = {
  moulded: { color: [0.2, 0.2, 0.21], height: { ratio: 0.7, min: 0.4, max: 8 } },
  ceramic: { color: [0.72, 0.58, 0.42], height: { ratio: 0.8, min: 0.3, max: 2.5 } },
  package: { color: [0.1, 0.1, 0.11], height: { ratio: 0.35, min: 0.4, max: 3 } },
  plastic: { color: [0.24, 0.24, 0.26], height: { ratio: 0.8, min: 1, max: 10 } },
} as const;

const kindsByFtype: Readonly<Record<string, BodyKind>> = {
  simple_inductor: 'moulded',
  simple_fuse: 'moulded',
  simple_capacitor: 'ceramic',
  simple_chip: 'package',
  simple_resistor: 'package',
  simple_diode: 'package',
  simple_led: 'package',
  simple_transistor: 'package',
  simple_mosfet: 'package',
};

/**
 * Kinds of component that the table doesn't list, and parts without one, become "plastic".
 */
export function kindOf(ftype: string | undefined): BodyKind {
  return kindsByFtype[ftype ?? ''] ?? 'plastic';
}

/** These are copper and print only. */
const bodilessFtype = /^simple_(?:test_point|fiducial|pinout|ground)$/;

/** Jumpers that are closed by a drop of solder. The compiler takes them for chips. */
export function isSolderJumper(footprint: string | undefined): boolean {
  return /^\s*solderjumper/i.test(footprint ?? '');
}

/** Millimetres that a courtyard leaves free around a part on each side. */
const courtyardExcess = 0.25;

/** The box for a part on the board, by the room or the pads that it has there. */
export function genericBodyOf(
  circuitJson: CircuitJson,
  pcbComponentId: string,
  ftype?: string,
): GenericBody | undefined {
  if (ftype !== undefined && bodilessFtype.test(ftype)) return undefined;
  const own = circuitJson.filter(({ pcb_component_id: id }) => id === pcbComponentId);
  const [component] = elementsOf(own, 'pcb_component');
  const center = component?.['center'];
  if (!isPoint(center)) return undefined;

  // The courtyard goes before the pads, as it encloses the whole part, while pads show only where
  // it is soldered.
  const courtyard = own.filter(({ type }) => type.startsWith('pcb_courtyard')).flatMap(outlineOf);
  const pads = own.filter(({ type }) => type === 'pcb_smtpad' || type === 'pcb_plated_hole');
  const points = courtyard.length > 0 ? courtyard : pads.flatMap(outlineOf);
  if (points.length === 0) return undefined;

  // The elements lie as the part is turned on the board. Turning them back by its rotation gives
  // the box in the part's own directions; otherwise a part at 45 degrees would get far too large a
  // box.
  const turn = -(numberAt(component, 'rotation') ?? 0);
  const local = points.map(({ x, y }) => turned({ x: x - center.x, y: y - center.y }, turn));
  const [left, right] = extentOf(local.map(({ x }) => x));
  const [low, high] = extentOf(local.map(({ y }) => y));
  // The excess lies on both sides, hence twice. It comes off the size only, and the middle below
  // stays the same. Pads have no such excess.
  const inset = courtyard.length > 0 ? 2 * courtyardExcess : 0;
  const width = right - left - inset;
  const depth = high - low - inset;
  // Written as a negation so that NaN is refused too, along with a courtyard no wider than its
  // excess.
  if (!(width > 0 && depth > 0)) return undefined;

  const kind = kindOf(ftype);
  const { ratio, min, max } = kinds[kind].height;
  // A chip with a courtyard of 3.5 by 2.5 mm gets a box of 3 by 2 mm. Its height is 2 * 0.35 = 0.7
  // mm, which lies within the bounds of 0.4 and 3.
  return {
    kind,
    width: toHundredths(width),
    depth: toHundredths(depth),
    height: toHundredths(Math.min(max, Math.max(min, Math.min(width, depth) * ratio))),
    x: toHundredths((left + right) / 2),
    y: toHundredths((low + high) / 2),
  };
}

/** The corners of what the element covers. */
export function outlineOf(element: CircuitElement): Point[] {
  // An explicit list of corners wins over any size. Without one, the element counts as a rectangle
  // about its centre, and a circle as the square around it.
  const list = element['points'] ?? element['outline'];
  if (Array.isArray(list)) return pointsOf(list);
  const center = isPoint(element['center']) ? element['center'] : element;
  if (!isPoint(center)) return [];
  // The names are alternatives: a round plated hole has only `outer_diameter`, which then serves
  // as both width and height.
  const width = numberAt(element, 'width', 'outer_width', 'outer_diameter');
  const height = numberAt(element, 'height', 'outer_height', 'outer_diameter');
  if (width !== undefined && height !== undefined) {
    return rectCorners(center, width, height, numberAt(element, 'ccw_rotation'));
  }
  const radius = numberAt(element, 'radius');
  return radius === undefined ? [] : rectCorners(center, 2 * radius, 2 * radius);
}

/** The corners counter-clockwise from the lower left, turned about the centre by the angle in degrees. */
export function rectCorners(center: Point, width: number, height: number, angle = 0): Point[] {
  return cornerSigns.map(([right, up]) => {
    const { x, y } = turned({ x: (right * width) / 2, y: (up * height) / 2 }, angle);
    return { x: center.x + x, y: center.y + y };
  });
}

const cornerSigns = [
  [-1, -1],
  [1, -1],
  [1, 1],
  [-1, 1],
] as const;

/**
 * Turns counter-clockwise about the origin: (1, 0) by 90 degrees becomes (0, 1).
 */
export function turned({ x, y }: Point, degrees: number): Point {
  const angle = (degrees * Math.PI) / 180;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return { x: x * cos - y * sin, y: x * sin + y * cos };
}

function extentOf(values: readonly number[]): [least: number, most: number] {
  return [Math.min(...values), Math.max(...values)];
}

function toHundredths(value: number): number {
  return Math.round(value * 100) / 100;
}

/**
 * The box above, centred on its part, ends in "package-3_2_0.7_0_0.glb". Underscores part the
 * numbers because an offset may bring its own minus. The order must match the one in
 * `parseGenericBodyUrl`.
 */
export function genericBodyUrlOf({ kind, width, depth, height, x, y }: GenericBody): string {
  return `qiv-models:generic/${kind}-${[width, depth, height, x, y].join('_')}.glb`;
}

export function parseGenericBodyUrl(url: string): GenericBody | undefined {
  const [, kind = '', sizes = ''] = /^qiv-models:generic\/([a-z]+)-([^/]+)\.glb$/.exec(url) ?? [];
  // `Number` makes 0 of an empty text, so a gap between two underscores has to become NaN by hand
  // to be refused.
  const numbers = sizes.split('_').map((text) => (text.trim() === '' ? NaN : Number(text)));
  const [width, depth, height, x, y] = numbers as [number, number, number, number, number];
  // `Object.hasOwn` keeps out names that every object inherits, such as "constructor". Sizes must
  // be above zero, while the offsets may be zero or negative.
  const isBody =
    Object.hasOwn(kinds, kind) &&
    numbers.length === 5 &&
    numbers.every(Number.isFinite) &&
    Math.min(width, depth, height) > 0;
  return isBody ? { kind: kind as BodyKind, width, depth, height, x, y } : undefined;
}

/** The box as the board's converter takes part models: Z up, in millimetres, standing on the board at z = 0. */
export async function buildGenericBodyGlb(body: GenericBody): Promise<Uint8Array<ArrayBuffer>> {
  const { TRIANGLES, writeGlb } = await import('@zorlen/gltf');
  const positions: number[] = [];
  const normals: number[] = [];
  const indices: number[] = [];
  // Half the height up, so that the underside lies at z = 0.
  const center = [body.x, body.y, body.height / 2];
  const half = [body.width / 2, body.depth / 2, body.height / 2];
  for (const axis of [0, 1, 2]) {
    // The next two axes in a cycle, x to y to z to x, so that u, v and the face's axis are
    // right-handed for each face. The order of the corners below relies on this.
    const [u, v] = [(axis + 1) % 3, (axis + 2) % 3] as const;
    for (const side of [-1, 1]) {
      // Each face has four corners of its own, 24 in all, since a corner shared by three faces
      // could hold only one normal and the edges would look rounded.
      const first = positions.length / 3;
      for (const [uSign, vSign] of cornerSigns) {
        const signs: Record<number, number> = { [axis]: side, [u]: uSign, [v]: vSign };
        positions.push(...center.map((middle, index) => middle + signs[index]! * half[index]!));
        normals.push(...center.map((_, index) => (index === axis ? side : 0)));
      }
      // glTF takes a triangle's front to be where its corners run counter-clockwise. Seen from
      // outside, `cornerSigns` does so on the positive side; on the negative side the order is
      // reversed, or the face would point inwards.
      const corners = side > 0 ? [0, 1, 2, 0, 2, 3] : [0, 2, 1, 0, 3, 2];
      indices.push(...corners.map((corner) => first + corner));
    }
  }
  const material = {
    name: `generic-${body.kind}`,
    pbrMetallicRoughness: {
      baseColorFactor: [...kinds[body.kind].color, 1],
      roughnessFactor: 0.6,
      metallicFactor: 0,
    },
  };
  const primitive = {
    mode: TRIANGLES as typeof TRIANGLES,
    positions: new Float32Array(positions),
    normals: new Float32Array(normals),
    indices: new Uint16Array(indices),
    material,
  };
  return writeGlb({ nodes: [{ name: 'body', primitives: [primitive] }] });
}
