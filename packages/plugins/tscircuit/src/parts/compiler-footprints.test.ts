/*
 * Compares the pads that the compiler makes from footprint names with KiCad's pads from the local
 * pack, and with places, holes and prints written out below. Both sides pass through
 * `pinsAndPlaces`, which keeps the numbered pads and measures them from their own middle, so that
 * differing origins don't count. The comparison with the pack lets a part stand turned by quarters
 * and be 0.7 mm off; the table of places allows no turn and less than 0.1 mm.
 */
import { expect, test } from 'vitest';
import { loadCompiler } from '../../libraries/index.js';
import { isPoint, numberAt, pointsOf, type CircuitJson, type Point } from '../circuit-json.ts';
import { correctFootprints, doubtfulSizeOf } from './compiler-footprints.ts';
import { loadKicadPack, loadPackFootprint } from './kicad-pack.ts';

const { footprinter } = await loadCompiler();
// Replaces `string` on the shared object itself, so it has to run before anything asks for a
// footprint.
correctFootprints(footprinter);
const padsOf = (name: string) => pinsAndPlaces(footprinter.string(name).soup());

interface Pad extends Point {
  readonly pin: string;
}

/** Places from the middle of the box around all pads, since footprints have different origins. */
function pinsAndPlaces(footprint: CircuitJson): Pad[] {
  const pads = footprint.flatMap((pad) => {
    const hints = pad['port_hints'];
    // Only a hint made of digits alone counts as a pin. A pad without one is dropped before the
    // middle is taken, so it can't shift the others.
    const pin = Array.isArray(hints) && hints.map(String).find((hint) => /^\d+$/.test(hint));
    // Pads drawn as polygons have corners but no place of their own, so the middle of their box
    // stands for it.
    const place = isPoint(pad) ? pad : middleOf(pointsOf(pad['points']));
    return pin ? [{ pin, x: place.x, y: place.y }] : [];
  });
  const middle = middleOf(pads);
  return pads.map(({ pin, x, y }) => ({ pin, x: x - middle.x, y: y - middle.y }));
}

function middleOf(points: readonly Point[]): Point {
  const middle = (values: readonly number[]) => (Math.min(...values) + Math.max(...values)) / 2;
  return { x: middle(points.map(({ x }) => x)), y: middle(points.map(({ y }) => y)) };
}

/** How far the worst pin lies from its place, where the whole may stand across. */
function distanceBetween(own: readonly Pad[], others: readonly Pad[]): number {
  // Turns by 0, 90, 180 and 270 degrees. No mirrored places are among them, so pins counted the
  // wrong way around a chip still show up.
  const turns = [
    ({ x, y }: Point) => ({ x, y }),
    ({ x, y }: Point) => ({ x: -y, y: x }),
    ({ x, y }: Point) => ({ x: -x, y: -y }),
    ({ x, y }: Point) => ({ x: y, y: -x }),
  ];
  const distances = turns.map((turn) =>
    Math.max(
      ...own.map((pad) => {
        const { x, y } = turn(pad);
        // KiCad may have several pads under one number, of which the nearest counts. If it has
        // none, the minimum of nothing is Infinity and the footprint is misplaced. Pads that only
        // `others` has are not looked at.
        const same = others.filter(({ pin }) => pin === pad.pin);
        return Math.min(...same.map((other) => Math.hypot(other.x - x, other.y - y)));
      }),
    ),
  );
  return Math.min(...distances);
}

/** KiCad counts these otherwise, has more pads under one number, or another part of that name. */
const otherwise = /^(?:pushbutton|jst\d_sh|pinrow.*rows2|to92)$/;

test("chips and connectors have each pin where KiCad's footprints have it", async () => {
  const misplaced = [];
  for (const entry of loadKicadPack().entries) {
    const kicad = pinsAndPlaces((await loadPackFootprint(entry, fetch)) as CircuitJson);
    for (const { string: name } of entry.footprinters) {
      // For "qfn56", `doubtfulSizeOf` gives a text, since the compiler's is 8 mm wide and the
      // pack's 7 mm; such names can't match.
      if (otherwise.test(name) || doubtfulSizeOf(name)) continue;
      if (distanceBetween(padsOf(name), kicad) > 0.7) misplaced.push(name);
    }
  }
  expect(misplaced).toEqual([]);
});

// By KiCad's footprints, which Qiv doesn't bring. Each is told by its first pins, from the middle.
test.for<[name: string, ...places: [number, number][]]>([
  ['son8', [-1.4, 0.75], [-1.4, 0.25], [-1.4, -0.25], [-1.4, -0.75], [1.4, -0.75], [1.4, -0.25]],
  ['sot343', [-0.8, 0.65], [-0.8, -0.65], [0.8, -0.65], [0.8, 0.65]],
  ['sot723', [-0.57, 0.4], [-0.57, -0.4], [0.57, 0]],
  ['sot89_5', [-1.85, 1.5], [0, 0], [-1.85, -1.5], [1.85, -1.5], [1.85, 1.5]],
  ['bga9', [-0.8, 0.8], [0, 0.8], [0.8, 0.8], [-0.8, 0]],
  ['soic8', [-2.48, 1.9], [-2.48, 0.63]],
  ['soic16_w', [-4.65, 4.44], [-4.65, 3.17]],
  ['soic20', [-4.65, 5.71], [-4.65, 4.44]],
  ['SOT-223', [-3.15, 2.3], [-3.15, 0], [-3.15, -2.3], [3.15, 0]],
  ['SOT-89-5', [-1.85, 1.5], [0, 0], [-1.85, -1.5], [1.85, -1.5], [1.85, 1.5]],
  ['SSOP-28', [-3.5, 4.22], [-3.5, 3.57]],
  ['lqfp44', [-5.69, 4], [-5.69, 3.2]],
  ['dip40_nosquareplating', [-7.62, 24.13], [-7.62, 21.59]],
  ['TO-263-5', [-5.11, 3.4], [-5.11, 1.7]],
  // Their sizes are the circuit's own.
  ['tssop20_p0.5mm', [-2.15, 2.25], [-2.15, 1.75]],
  ['dip40_w7.62mm', [-3.81, 24.13], [-3.81, 21.59]],
])('pins of "%s" lie where the part has them', ([name, ...places]) => {
  const pads = padsOf(name);
  for (const [index, [x, y]] of places.entries()) {
    // Places are listed from pin 1 on, so index 0 belongs to pin "1".
    const pad = pads.find(({ pin }) => pin === String(index + 1))!;
    expect(Math.hypot(pad.x - x, pad.y - y), `${pad.pin} at ${pad.x}, ${pad.y}`).toBeLessThan(0.1);
  }
});

test.for([
  ['radial_p2mm', 0.9],
  ['radial_p5mm', 0.8],
  ['radial_p10mm', 1],
  ['radial_p2mm_id0.6mm', 0.6],
  ['dip24', 0.8],
  ['dip24_w15.24mm', 1], // the pins of a header measure 0.9 mm from corner to corner
  ['dip40', 1],
  ['dip24_w15.24mm_id0.8mm', 0.8],
  ['dip64_w19.05mm_p1.778mm', 0.8], // larger rings would touch each other, and only chips have such legs
  ['pinrow4', 1],
  ['pinrow4_p5.08mm', 1.3], // screw terminals
  ['pinrow4_p5.08mm_id1.1mm', 1.1],
  ['axial_p10mm', 0.7],
  ['axial_p15mm', 1], // resistors of 1 W
  ['to220', 1.1],
] as const)('legs go through the holes of "%s", unless the circuit has its own', ([name, hole]) => {
  const pads = footprinter.string(name).soup();
  const holes = pads.flatMap((pad) => numberAt(pad, 'hole_diameter') ?? []);
  // The set must hold exactly one size, so a single leg with another hole fails, as does a
  // footprint without holes.
  expect([...new Set(holes)]).toEqual([hole]);
});

test('a battery connector is printed as it stands, its open side below its pins', () => {
  const [body] = footprinter
    .string('jst2_ph')
    .soup()
    .filter(({ type }) => type === 'pcb_silkscreen_path');
  const heights = pointsOf(body!['route']).map(({ y }) => y);
  // Before `withPrintTurned` negates the heights, they reach from -2 to 3.
  expect([Math.min(...heights), Math.max(...heights)]).toEqual([-3, 2]);
});

test('the pad below a chip counts after its legs', () => {
  // With 16 numbered legs, `withOwnNumber` gives the pad 16 + 1.
  expect(padsOf('qfn16_thermalpad1.7x1.7mm').at(-1)).toEqual({ pin: '17', x: 0, y: 0 });
});
