import { numberAt, textAt, type CircuitElement } from '../circuit-json.ts';
import { withoutHyphen } from './compiler-footprints.ts';
import { nameOfReference } from './part-addresses.ts';

export interface BodyHeight {
  /** Millimetres above the board, where the footprint's name tells more of them than its pads. */
  readonly usual?: number | undefined;
  /** Whether such parts differ by more than a case leaves free above them. */
  readonly isGuess: boolean;
}

/** How high a part's body is, by data sheets and KiCad's models. */
export function bodyHeightOf(
  footprint: string,
  source: CircuitElement | undefined,
  { hasModel }: { readonly hasModel: boolean },
): BodyHeight {
  const ftype = textAt(source, 'ftype') ?? '';
  const isHeader = /_(?:pin_header|connector)$/.test(ftype) || isJumper(source); // anything else can stand on one
  const kicadName = nameOfReference(footprint);
  if (kicadName !== undefined) {
    const usual = heightIn(kicadHeights, kicadName);
    if (!hasModel) return { usual, isGuess: usual === undefined };
    return { isGuess: (isHeader ? /\/CP_Radial/ : /\/(?:CP_Radial|PinHeader)/).test(kicadName) };
  }
  const name = withoutHyphen(footprint).trim().toLowerCase();
  const pitch = pitchIn(name);
  if (name.startsWith('pinrow')) {
    if (isRightAngled(name)) {
      const rows = Number(/_rows(\d+)/.exec(name)?.[1] ?? 1);
      return { usual: rows * pitch, isGuess: !isHeader };
    }
    const usual = headerHeights.get(pitch);
    return { usual, isGuess: !isHeader || usual === undefined };
  }
  if (name.startsWith('radial')) return { usual: radialHeight(source, pitch), isGuess: true };
  if (name.startsWith('axial')) {
    const isStanding = pitch < 7;
    const isSlim = /_(?:resistor|diode)$/.test(ftype) && pitch < 11; // others are up to 10 mm thick
    return { usual: isStanding ? 9.5 : 2.7, isGuess: !isSlim };
  }
  if (hasModel) return { isGuess: false };
  const usual = heightIn(compilerHeights, name);
  return {
    usual,
    isGuess:
      name.startsWith('electrolytic') ||
      isWide(name) ||
      (usual === undefined && (!flat.test(name) || ftype === 'simple_inductor')),
  };
}

/** The compiler takes jumpers for chips, but for chips whose pins can be exchanged. */
function isJumper(source: CircuitElement | undefined): boolean {
  return textAt(source, 'ftype') === 'simple_chip' && source?.['are_pins_interchangeable'] === true;
}

/** Whether the part has another body than KiCad's on such pads, since the pack has only cans and upright headers. */
export function isUnlike(
  kicadName: string,
  footprint: string,
  source: CircuitElement | undefined,
): boolean {
  if (kicadName.startsWith('Capacitor_THT/')) return isDisc(source);
  if (!kicadName.startsWith('Connector_PinHeader_2.54mm/')) return false;
  return isRightAngled(footprint) || pitchIn(footprint.toLowerCase()) !== 2.54;
}

/** Whether the pins of a header leave it along the board. */
export function isRightAngled(footprint: string): boolean {
  return /^\s*pinrow.*_rightangle/i.test(footprint);
}

/** Whether legs stand as far apart as those of boards with a chip on them, such as an Arduino Nano. */
function isWide(name: string): boolean {
  return /^dip.*_wide/.test(name) || (name.startsWith('dip') && (sizeIn(name, 'w') ?? 0) > 11);
}

/** Millimetres between two pins. */
function pitchIn(name: string): number {
  return sizeIn(name, 'p') ?? 2.54;
}

function sizeIn(name: string, letter: 'p' | 'w'): number | undefined {
  const [, size, unit = 'mm'] =
    new RegExp(String.raw`_${letter}(\d*\.?\d+)(in|mil)?`).exec(name) ?? [];
  const factor = { mm: 1, in: 25.4, mil: 0.0254 }[unit]!;
  return size === undefined ? undefined : Number((Number(size) * factor).toFixed(3));
}

type Heights = readonly (readonly [name: RegExp, height: number])[];

function heightIn(heights: Heights, name: string): number | undefined {
  return heights.find(([pattern]) => pattern.test(name))?.[1];
}

/** Those without a model. */
const kicadHeights: Heights = [
  [/^Button_Switch_SMD\/SW_SPST_PTS810/, 2.5],
  [/^Connector_BarrelJack\//, 11],
  [/^Connector_Card\/microSD_HC_Hirose_DM3AT/, 1.9],
  [/^Connector_JST\/JST_SH_SM0/, 2.95],
  [/^Crystal\/Crystal_SMD_2520/, 0.8],
  [/^Package_(?:DFN_QFN|SON)\//, 1],
  [/^RF_Module\/ESP32-S3-WROOM-1/, 3.25],
];

const compilerHeights: Heights = [
  [/^dip/, 3.7],
  [/^jst\d*_(?:.*_)?ph/, 6],
  [/^jst\d*_(?:.*_)?xh/, 7],
  [/^jst\d*_(?:.*_)?sh/, 4.25],
  [/^to220/, 20.9],
  [/^to92l/, 10.5],
  [/^to92/, 7.3],
  [/^(?:d2pak|to263)/, 4.5],
  [/^(?:dpak|to252)/, 2.4],
  [/^melf/, 2.2],
  [/^(?:minimelf|sod80)/, 1.5],
  [/^(?:micromelf|sod12|smf|do219)/, 1.25],
  [/^electrolytic/, 10.5],
  [/^rj45/, 15.5],
  [/^usba/, 7.8],
  [/^usb(?!cmid)/, 3.3], // others lie partly below the board's top
  [/^(?:[qd]fn|[vw]?son|mlp)/, 1],
  [/^[lt]?qfp/, 1.6],
  [/^(?:tssop|msop|vssop)/, 1.2],
];

/** Pin headers by the distance between their pins. */
const headerHeights = new Map([
  [2.54, 8.54],
  [2, 6],
  [1.27, 4],
]);

/** Packages that are lower than their boxes, or nearly as high. */
const flat =
  /^(?:soic|s?sop|ms01|quad|bga|lga|lcc|sot|sod|sm[abc]|crystal|(?:res|cap|diode|led)?\d{4})/;

function radialHeight(source: CircuitElement | undefined, pitch: number): number {
  const ftype = textAt(source, 'ftype');
  if (ftype === 'simple_led') return 11.6;
  if (ftype === 'simple_inductor') return 12.8;
  if (ftype !== 'simple_capacitor') return 10; // as varistors and fuses that reset themselves
  if (isDisc(source)) return 5.1;
  return pitch < 3 ? 11 : pitch < 4 ? 12 : pitch < 6 ? 20 : 25;
}

/** Whether a capacitor with legs is a disc of ceramic. Those from 1 µF are mostly cans. */
function isDisc(source: CircuitElement | undefined): boolean {
  return (numberAt(source, 'capacitance') ?? 1) < 0.99e-6;
}
