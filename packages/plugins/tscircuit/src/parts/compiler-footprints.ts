import {
  isPoint,
  numberAt,
  pointsOf,
  type CircuitElement,
  type CircuitJson,
} from '../circuit-json.ts';

/** What the compiler makes of a footprint's name, such as "soic8_p1.27mm". */
export interface FootprintDefinition {
  /** The details that the name tells, as texts. */
  params(): Readonly<Record<string, unknown>>;
  soup(): CircuitJson;
}

export interface Footprinter {
  string(name: string, options?: object): FootprintDefinition;
}

const corrected = new WeakSet<Footprinter>();

/**
 * Makes the compiler's own footprints fit the parts that they are named after, as KiCad's do. What a circuit itself
 * tells of their size stays.
 */
export function correctFootprints(footprinter: Footprinter): void {
  if (corrected.has(footprinter)) return;
  corrected.add(footprinter);
  const define = footprinter.string;
  footprinter.string = (name, options) => {
    const usual = withUsualSize(withoutHyphen(name));
    const definition = define(usual, options);
    const soup = () => {
      const elements = withUsualDrills(withUsualPins(definition), definition.params());
      return usual !== withoutHyphen(name) && /qfp/i.test(name)
        ? elements.map(withShortCorner)
        : elements;
    };
    return new Proxy(definition, {
      get: (_, property) =>
        property === 'soup' || property === 'circuitJson'
          ? soup
          : Reflect.get(definition, property),
    });
  };
}

/** The compiler takes the hyphen of "DFN-8" for a minus, and leaves the part without pads. */
export function withoutHyphen(name: string): string {
  return name
    .replace(
      /^\s*(soic|dip|[mstv]*sop|[lt]?qfp|qfn|dfn|w?son|bga|sod|hc|sot(?=-(?:89|\d{3}))|to(?=-(?:92|220)))-(?=\d)/i,
      (_, family: string) => family.toLowerCase(),
    )
    .replace(/^(to220|sot\d+)-(?=\d)/i, '$1_');
}

/** Where the compiler has other sizes: legs end beside its pads, or those of a small SOIC stand over by half a foot. */
const usualSizes: readonly [packages: string, pitch: string, others: string][] = [
  ['tssop(?:8|14|16|20|24|28)', 'p0.65', 'w4.25mm_pl1.475mm_pw0.4mm'],
  ['tssop(?:48|56)', 'p0.5', 'w6.1mm_pl1.475mm_pw0.3mm'],
  ['ssop(?:14|16|20|24|28)', 'p0.65', 'w6.8mm_pl1.75mm_pw0.45mm'],
  ['soic8_?w', 'p1.27', 'w9mm_pl1.7mm_pw0.65mm'],
  ['soic(?:(?:14|16)_?w|(?:18|20|24|28)(?:_?w)?)', 'p1.27', 'w11.35mm_pl2.05mm_pw0.6mm'],
  ['soic(?:8|14|16)', 'p1.27', 'w6.9mm_pl1.95mm_pw0.6mm'],
  ['[lt]?qfp32', 'p0.8', 'w7.1mm_pl1.5mm_pw0.5mm'],
  ['[lt]qfp44', 'p0.8', 'w10.1mm_pl1.475mm_pw0.55mm'],
  ['lqfp52', 'p0.65', 'w10.05mm_pl1.475mm_pw0.4mm'],
  ['dip(?:32|40|42|48)', 'p2.54', 'w15.24mm'],
  ['sot-?23[-_]8', 'p0.65', 'pw0.5mm'],
  ['to-?263[-_]5', 'p1.7', 'pw1.1mm'],
];

function withUsualSize(name: string): string {
  for (const [packages, pitch, others] of usualSizes) {
    const [, start, details] = new RegExp(`^\\s*(${packages})((?:_.*)?)$`, 'i').exec(name) ?? [];
    if (start === undefined || details === undefined) continue;
    const sizes = details.split('_').filter((detail) => /^(?:[wh]|p[lwxy]?)[\d.]/i.test(detail));
    const isUsual = sizes.every((size) => size.replace(/mm$/, '') === pitch);
    return isUsual ? `${start}_${pitch}mm_${others}${details}` : name;
  }
  return name;
}

/** The compiler's corners of a body would reach over the pads beside them, and boards aren't printed there. */
function withShortCorner(element: CircuitElement): CircuitElement {
  const route = pointsOf(element['route']);
  if (element.type !== 'pcb_silkscreen_path' || route.length !== 3) return element;
  const corner = route[1]!;
  const shorten = (from: number, to: number) => from + (to - from) * 0.3;
  return {
    ...element,
    route: route.map(({ x, y }) => ({ x: shorten(corner.x, x), y: shorten(corner.y, y) })),
  };
}

/** Where the compiler counts pins another way around than data sheets: the pin whose pad each one has there. */
const misplacedPins: Readonly<Record<string, (pin: number, count: number) => number>> = {
  msop: countedDown,
  son: countedDown,
  sot343: (pin) => [2, 1, 4, 3][pin - 1]!,
  sot723: (pin) => [3, 2, 1][pin - 1]!,
  sot89: (pin, count) => (count === 5 ? [2, 3, 1, 4, 5][pin - 1]! : pin),
};

/** The compiler counts both rows of pins downwards. */
function countedDown(pin: number, count: number): number {
  const row = Math.floor(count / 2);
  return pin > row && pin <= 2 * row ? 3 * row + 1 - pin : pin;
}

function withUsualPins(definition: FootprintDefinition): CircuitJson {
  const elements = definition.soup().map(withOwnNumber);
  const { fn, blorigin, brorigin, trorigin, sh, xh, zh } = definition.params();
  if (fn === 'bga' && !blorigin && !brorigin && !trorigin) return withRowsDownwards(elements);
  if (fn === 'jst' && !sh && !xh && !zh) return elements.map(withPrintTurned);
  const padOf = misplacedPins[String(fn)];
  if (!padOf) return elements;
  const pads = new Map(elements.flatMap((pad) => (pinOf(pad) ? [[pinOf(pad), pad]] : [])));
  return elements.map((element) => {
    const pin = pinOf(element);
    const pad = pin && pads.get(padOf(pin, pads.size));
    return pad ? { ...pad, port_hints: element['port_hints'] } : element;
  });
}

/** Data sheets count the pad below a chip after all its legs. The compiler gives it no number, so none connects it. */
function withOwnNumber(pad: CircuitElement, _: number, elements: CircuitJson): CircuitElement {
  const hints = pad['port_hints'];
  if (!Array.isArray(hints) || !hints.includes('thermalpad') || pinOf(pad)) return pad;
  return { ...pad, port_hints: [...hints, String(elements.filter(pinOf).length + 1)] };
}

function pinOf({ port_hints: hints }: CircuitElement): number | undefined {
  return (Array.isArray(hints) && hints.map(Number).find((hint) => hint > 0)) || undefined;
}

/** The compiler draws the body of a JST PH with its back to the front. Placed by that, it exchanges plus and minus. */
function withPrintTurned(element: CircuitElement): CircuitElement {
  if (element.type !== 'pcb_silkscreen_path') return element;
  return { ...element, route: pointsOf(element['route']).map(({ x, y }) => ({ x, y: 0 - y })) };
}

/** Row A belongs at the top, where the compiler prints the mark for pin A1. */
function withRowsDownwards(elements: CircuitJson): CircuitJson {
  const heights = elements.flatMap((pad) => (pad['port_hints'] && isPoint(pad) ? [pad.y] : []));
  const middle = (Math.min(...heights) + Math.max(...heights)) / 2;
  return elements.map((element) =>
    element['port_hints'] && isPoint(element) ? { ...element, y: 2 * middle - element.y } : element,
  );
}

/** Makes holes that legs go through, where the circuit doesn't tell their size. */
function withUsualDrills(
  elements: CircuitJson,
  { fn, id, od }: ReturnType<FootprintDefinition['params']>,
): CircuitJson {
  const isOwn = id !== undefined && !(fn === 'radial' && Number.parseFloat(String(id)) === 0.8); // it takes 0.8 for no size
  if (isOwn || (fn !== 'radial' && od !== undefined)) return elements;
  const legs = elements.flatMap((pad) => (pinOf(pad) && isPoint(pad) ? [pad] : []));
  const places = legs.map(({ x }) => x);
  const width = Math.max(...places) - Math.min(...places);
  const pitch = legs[1] ? Math.hypot(legs[1].x - legs[0]!.x, legs[1].y - legs[0]!.y) : 0;
  return elements.map((element) => {
    const hole = numberAt(element, 'hole_diameter');
    const [drill, ring] = (hole !== undefined && usualDrillOf(fn, hole, width, pitch)) || [];
    if (drill === undefined) return element;
    const isSquare = element['rect_pad_width'] !== undefined;
    return {
      ...element,
      hole_diameter: drill,
      ...(isSquare ? { rect_pad_width: ring, rect_pad_height: ring } : { outer_diameter: ring }),
    };
  });
}

type Drill = readonly [hole: number, ring: number];

/** `width` is how far the outermost legs are apart, `pitch` how far the first two are. */
function usualDrillOf(
  family: unknown,
  hole: number,
  width: number,
  pitch: number,
): Drill | undefined {
  switch (family) {
    case 'radial': // a quarter of the distance between the legs
      if (hole >= 0.8 && hole <= 1.2) return undefined;
      return hole < 0.8 ? [0.9, 1.6] : [1, 2];
    case 'dip': // boards such as an Arduino Nano stand on headers, whose pins are thicker than a chip's legs
      return hole === 0.8 && width > 11 && pitch > 2 ? [1, 1.7] : undefined;
    case 'pinrow': // screw terminals, as no header has its pins so far apart
      return hole === 1 && pitch > 3.4 ? [1.3, 2.4] : undefined;
    case 'axial': // resistors from 1 W
      return hole === 0.7 && width > 14 ? [1, 2] : undefined;
    case 'to220':
      return hole === 1 ? [1.1, 1.9] : undefined;
    default:
      return undefined;
  }
}

/** What to compare where a footprint's name leaves its size open, and the compiler has one that many parts don't have. */
export function doubtfulSizeOf(footprint: string): string | undefined {
  const name = withoutHyphen(footprint);
  const [, count] = /^jst([34])_sh(?:_|$)/i.exec(name) ?? [];
  if (count) {
    return `is for a cable that comes from above. For one from the side, as with Qwiic, the pins lie the other way around: write footprint="kicad:Connector_JST/JST_SH_SM0${count}B-SRSS-TB_1x0${count}-1MP_P1.00mm_Horizontal".`;
  }
  const isSized = /_(?:[wh]|p[lw]?)[\d.]/i.test(name);
  const [, family, pins] = /^(dfn|qfn|qfp|to-?220[-_])(\d+)/.exec(name.toLowerCase()) ?? [];
  if (isSized || family === undefined) return undefined;
  switch (`${family}${pins}`) {
    case 'qfn56':
      return 'has the pads of a QFN-56 that is 8 mm wide. For one of 7 mm, such as the RP2040, write footprint="qfn56_w7.95mm_p0.4mm_pl0.875mm_pw0.2mm_thermalpad3.2x3.2mm".';
    case 'qfp44':
      return 'has the pads of a QFP with long legs. For a TQFP or LQFP, write footprint="lqfp44".';
    case 'qfp64':
      return 'has the pads of a QFP with long legs. For a TQFP or LQFP whose legs are 0.5 mm apart, write footprint="lqfp64".';
    default:
  }
  if (family === 'dfn') {
    return `has the pads of no usual DFN-${pins}, since its footprint tells no size. Write that from its data sheet: "dfn${pins}_w3.7mm_p0.5mm_pl0.8mm_pw0.25mm" has pads 0.5 mm apart, in rows that reach over 3.7 mm.`;
  }
  return family.startsWith('to') && Number(pins) > 3
    ? `has its legs 2.5 mm apart, where most parts with ${pins} legs have 1.7 mm or less. Write the distance from its data sheet: footprint="pinrow${pins}_p1.7mm_id1mm_od1.5mm".`
    : undefined;
}
