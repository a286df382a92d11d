/*
 * Checks which 3-D body a part ends up with and how that lies on the board. The first tests look
 * at what the choice draws on: a box measured from courtyard or pads, and the files of the pack.
 * The later ones render a board offline with the compiler, hand its circuit JSON to withPackModels
 * and read the cad_component elements back. Those keep the order of the circuit, so a table of
 * parts and its expected list must stay in the same order, and the index in a name tells which row
 * an issue means.
 */
import { isClosedTriangleMesh, isGlb } from '@zorlen/gltf';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { expect, test } from 'vitest';
import { loadCompiler } from '../../libraries/index.js';
import { polesOf } from '../cathodes.ts';
import { elementsOf, pointsOf, textAt, type CircuitJson, type Point } from '../circuit-json.ts';
import { withQuietConsole } from '../quiet-console.ts';
import { renderCircuit } from '../render-circuit.ts';
import {
  buildGenericBodyGlb,
  genericBodyOf,
  genericBodyUrlOf,
  parseGenericBodyUrl,
} from './generic-bodies.ts';
import { loadKicadPack, loadPackFootprint, loadPackModel } from './kicad-pack.ts';
import { withPackModels } from './model-urls.ts';

const part = { pcb_component_id: 'a' };
/**
 * Turned by 90°, so the rows below give board coordinates while the expected bodies are in the
 * part's own, unturned frame.
 */
const placed = { ...part, type: 'pcb_component', center: { x: 10, y: 5 }, rotation: 90 };

// In the first case the courtyard wins over the bigger pad: 4.5 × 2.5 loses 0.25 on each side,
// which gives 4 × 2. Its middle, 0.125 above the part's on the board, becomes x 0.125 in the
// part's frame, rounded to 0.13. In the second the pads span x 9.5 to 10.75 and y 2.5 to 7.5;
// turned back, that is 5 wide and 1.25 deep, with no margin taken off. Its middle is 0.125 to the
// right on the board, hence y -0.125, rounded to -0.12.
test.for<[what: string, elements: object[], ftype: string | undefined, body: object | undefined]>([
  [
    'the courtyard of a turned part, less its margin',
    [
      {
        type: 'pcb_courtyard_rect',
        center: { x: 10, y: 5.125 },
        width: 4.5,
        height: 2.5,
        ccw_rotation: 90,
      },
      { type: 'pcb_smtpad', x: 10, y: 5, width: 9, height: 9 },
    ],
    'simple_resistor',
    { kind: 'package', width: 4, depth: 2, height: 0.7, x: 0.13, y: 0 },
  ],
  [
    'the pads of a part without a courtyard',
    [
      { type: 'pcb_smtpad', x: 10, y: 3, width: 1, height: 1 },
      { type: 'pcb_plated_hole', x: 10.25, y: 7, outer_diameter: 1 },
    ],
    'simple_capacitor',
    { kind: 'ceramic', width: 5, depth: 1.25, height: 1, x: 0, y: -0.12 },
  ],
  ['nothing for a part without either', [], undefined, undefined],
  [
    'nothing for what is only copper',
    [{ type: 'pcb_smtpad', x: 10, y: 3, width: 1, height: 1 }],
    'simple_test_point',
    undefined,
  ],
])('a part without a model is a box: %s', ([, elements, ftype, body]) => {
  const circuit = [
    placed,
    ...elements.map((element) => ({ ...part, ...element })),
  ] as unknown as CircuitJson;
  expect(genericBodyOf(circuit, 'a', ftype)).toEqual(body);
});

test('the box stands on the board, and its faces look outwards', async () => {
  const body = { kind: 'plastic', width: 4, depth: 2, height: 1.5, x: -0.12, y: 3 } as const;
  expect(parseGenericBodyUrl(genericBodyUrlOf(body))).toEqual(body);
  const document = await readGltfDocument(await buildGenericBodyGlb(body));
  const [primitive] = document.getRoot().listMeshes()[0]!.listPrimitives();
  const positions = primitive!.getAttribute('POSITION')!;
  const rounded = (values: number[]) => values.map((value) => Number(value.toFixed(5)));
  // x runs from -0.12 - 2 to -0.12 + 2 and y from 3 - 1 to 3 + 1, while z starts at 0: x and y of
  // a body give its middle, and its bottom lies on the board.
  expect(rounded(positions.getMin([]))).toEqual([-2.12, 2, 0]);
  expect(rounded(positions.getMax([]))).toEqual([1.88, 4, 1.5]);
  const indices = primitive!.getIndices()!.getArray()!;
  expect(isClosedTriangleMesh([{ positions: positions.getArray()!, indices }])).toBe(true);
});

test('the pack has the files of all its parts', async () => {
  const { entries } = loadKicadPack();
  // Has to change along with the catalog, as a new entry alone makes this fail.
  expect(entries).toHaveLength(104);
  for (const entry of entries) {
    const footprint = (await loadPackFootprint(entry, fetch)) as CircuitJson;
    const pads = footprint.filter(({ type }) => /^pcb_(?:smtpad|plated_hole)$/.test(type));
    expect(pads.length, entry.name).toBeGreaterThanOrEqual(2);
    if (entry.model) expect(isGlb(await loadPackModel(entry, fetch)), entry.name).toBe(true);
  }
});

const kicadRow = 'Connector_PinHeader_2.54mm/PinHeader_1x03_P2.54mm_Vertical';

test('parts have their own models where these can be shown, else those of the pack where their pins are, and boxes otherwise', async () => {
  // Fits only a part's own model: U5 keeps these offsets, while U7 and U8 must lose them together
  // with the model that they don't get.
  const fitted = { rotationOffset: { x: 90, y: 0, z: 30 }, positionOffset: { x: 1, y: 2, z: 3 } };
  const onlineModel = 'https://modelcdn.tscircuit.com/own.glb';
  const chips = [
    { footprint: 'pinrow3' },
    { footprint: 'pinrow3', pcbRotation: 90 },
    { footprint: `kicad:${kicadRow}`, layer: 'bottom' },
    { footprint: 'soic8_p1.27mm', layer: 'bottom', pcbRotation: 90 },
    { footprint: 'soic8_p2mm' },
    { footprint: 'soic8', cadModel: { glbUrl: 'data:,own', ...fitted } },
    // These lie like those before them.
    { footprint: `kicad:${kicadRow}`, layer: 'bottom', cadModel: { objUrl: onlineModel } },
    {
      footprint: 'soic8_p1.27mm',
      layer: 'bottom',
      pcbRotation: 90,
      cadModel: { stepUrl: 'https://example.com/own.step', ...fitted },
    },
    { footprint: 'soic8_p2mm', cadModel: { stlUrl: 'data:,broken', ...fitted } },
  ];
  const compiler = await loadCompiler();
  const { createElement } = compiler.react;
  const children = chips.map((properties, index) =>
    createElement('chip', { ...properties, key: index, name: `U${index}`, pcbX: 15 * index - 40 }),
  );
  const board = () =>
    createElement('board', { width: '200mm', height: '20mm', routingDisabled: true, children });
  const { signal } = new AbortController();
  const { circuitJson } = await withQuietConsole(() =>
    renderCircuit(compiler, { default: board }, {}, { online: false, signal }),
  );

  const prepared = await withPackModels(circuitJson, {
    online: false,
    // Stands for the reader of models. U6 and U7 don't get here, since canBeShown refuses their
    // addresses before it loads anything.
    loadModel: async (part) => {
      if (part['model_stl_url'] === 'data:,broken') throw new Error('This is no model.');
    },
  });
  const models = elementsOf(prepared.circuitJson, 'cad_component').map((cad) => {
    const { position, rotation } = cad as unknown as Record<
      string,
      { x: number; y: number; z: number }
    >;
    const place = [position!.x, position!.y].map(Math.round);
    return [textAt(cad, 'model_glb_url'), place, position!.z, (rotation!.z + 360) % 360];
  });
  const row = `qiv-models:kicad/${kicadRow}.glb`;
  const soic = 'qiv-models:kicad/Package_SO/SOIC-8_3.9x4.9mm_P1.27mm.glb';
  const box = expect.stringMatching(/^qiv-models:generic\/package-/);
  // U0's model has to turn by 90° to match its row, and its origin lies one pitch left of the
  // middle: -40 - 2.54 rounds to -43. For U1 the part's own 90° comes on top, so the turn is 180
  // and the 2.54 points down, to -3. U4 stays a box: at 2 mm pitch a row's outer pads lie 3 mm
  // from its middle, those of the SOIC-8 1.905 mm, and the difference is over the 0.7 mm that
  // fitToPads allows. U5 keeps its offsets: 35 + 1, 0 + 2 and 0.8 + 3.
  expect(models).toEqual([
    [row, [-43, 0], 0.8, 90], // its first pin is its origin
    [row, [-25, -3], 0.8, 180],
    [row, [-10, 0], -0.8, 0],
    [soic, [5, 0], -0.8, 270],
    [box, [20, 0], 0.8, 0],
    ['data:,own', [36, 2], 3.8, 30],
    [row, [50, 0], -0.8, 0],
    [soic, [65, 0], -0.8, 270],
    [box, [80, 0], 0.8, 0],
  ]);
  // U6 gets the hint because its server is one for parts; for U7, being online wouldn't help. The
  // guesses come last, once the parts are placed, and here name the rows of pins but not the boxes
  // U4 and U8.
  expect(prepared.issues.map(({ message }) => message)).toEqual([
    `U6 is shown by another body: Qiv can't get its model from ${onlineModel}. Qiv gets it when it is started with QIV_CIRCUIT_PARTS=online.`,
    "U7 is shown by another body: Qiv can't get its model from https://example.com/own.step.",
    "U8 is shown by another body: its model can't be read.",
    'How high these parts are in 3-D is a guess: U0, U1, U2, U6. Look into their data sheets before you build a case.',
  ]);
});

test('parts are as high as their data sheets say, or told to be guessed', async () => {
  const header = 8.54; // as KiCad's models have it
  const parts: [element: string, properties: object, height: number | undefined][] = [
    ['pinheader', { pinCount: 5 }, header],
    ['pinheader', { pinCount: 15, footprint: 'pinrow15', layer: 'bottom' }, header],
    ['chip', { footprint: 'dip28' }, 3.7],
    ['chip', { footprint: 'kicad:Connector_BarrelJack/BarrelJack_Horizontal' }, 11],
    ['resistor', { resistance: '1k', footprint: 'axial_p2.54mm' }, 9.5], // it stands
    ['solderjumper', { footprint: 'solderjumper2' }, undefined],
    ['capacitor', { capacitance: '100uF', footprint: 'radial_p2.5' }, 11],
    ['capacitor', { capacitance: '100nF', footprint: 'radial_p2' }, 5.1],
    ['chip', { footprint: 'pinrow5' }, header], // anything can stand on one
    ['jumper', { pinCount: 3, footprint: 'pinrow3_p0.05in' }, 4],
    ['pinheader', { pinCount: 4, rightAngle: true }, 2.54], // it lies
    ['pinheader', { pinCount: 2, footprint: 'pinrow2_p2mm' }, 6],
    ['chip', { footprint: 'lqfp100' }, 1.6],
    ['capacitor', { capacitance: '10uF', footprint: 'axial_p20mm' }, 2.7], // some have 10 mm
    ['resistor', { resistance: '10k', footprint: 'radial_p3.5' }, 10], // no capacitor
    ['chip', { footprint: 'dip24_w15.24mm' }, 3.7], // boards such as an Arduino Nano are higher
    ['chip', { footprint: 'dip28_w0.3in' }, 3.7],
  ];
  const compiler = await loadCompiler();
  const { createElement } = compiler.react;
  const children = parts.map(([element, properties], index) =>
    createElement(element, { ...properties, key: index, name: `P${index}`, pcbX: 60 * index }),
  );
  const board = () => createElement('board', { routingDisabled: true, children });
  const { signal } = new AbortController();
  const { circuitJson } = await withQuietConsole(() =>
    renderCircuit(compiler, { default: board }, {}, { online: false, signal }),
  );

  const prepared = await withPackModels(circuitJson, { online: false, loadModel: async () => {} });
  const heights = elementsOf(prepared.circuitJson, 'cad_component').map(
    (part) => parseGenericBodyUrl(textAt(part, 'model_glb_url') ?? '')?.height,
  );
  // The solder jumper P5 has no height and must have no cad_component left either, so 17 parts
  // give 16 heights.
  expect(heights).toEqual(parts.flatMap(([, , height]) => height ?? []));
  expect(prepared.issues.map(({ message }) => message)).toEqual([
    'How high these parts are in 3-D is a guess: P6, P7, P8, P13, P14, P15. Look into their data sheets before you build a case.',
  ]);
});

test('diodes have the mark on the board and that of their body at the cathode', async () => {
  const diodes = [
    { type: 'diode', footprint: 'sma' },
    { type: 'diode', footprint: 'sma', layer: 'bottom', pcbRotation: 90 },
    { type: 'diode', footprint: 'sma', pinLabels: { pin1: 'cathode', pin2: 'anode' } },
    { type: 'led', footprint: '0805', pcbRotation: 30 },
    { type: 'led', footprint: 'led0805' },
    { type: 'diode', footprint: 'axial_p10.16mm' },
    { type: 'diode', footprint: 'axial_p10.16mm', layer: 'bottom' },
  ];
  const compiler = await loadCompiler();
  const { createElement } = compiler.react;
  const children = diodes.map(({ type, ...properties }, index) =>
    createElement(type, { ...properties, key: index, name: `D${index}`, pcbX: 15 * index - 40 }),
  );
  const board = () =>
    createElement('board', { width: '200mm', height: '20mm', routingDisabled: true, children });
  const { signal } = new AbortController();
  const { circuitJson } = await withQuietConsole(() =>
    renderCircuit(compiler, { default: board }, {}, { online: false, signal }),
  );

  const poles = polesOf(circuitJson);
  const components = elementsOf(circuitJson, 'pcb_component').map((one) => one['pcb_component_id']);
  // Finds the marked end without knowing the shape of the mark: print that sticks out beyond the
  // cathode lies farther from the anode than any print does from the cathode. Distances don't
  // change when a part is turned or mirrored, so parts below the board need no case of their own.
  const marks = components.map((id) => {
    const { anode, cathode } = poles.get(id)!;
    const print = elementsOf(circuitJson, 'pcb_silkscreen_path')
      .filter((path) => path['pcb_component_id'] === id)
      .flatMap((path) => pointsOf(path['route']));
    const farthest = (pole: Point) =>
      Math.max(...print.map(({ x, y }) => Math.hypot(x - pole.x, y - pole.y)));
    // Print that is the same at both ends falls short of the 0.5 mm and counts as "anode", which
    // fails the test instead of passing by chance.
    return farthest(anode) > farthest(cathode) + 0.5 ? 'cathode' : 'anode';
  });
  expect(marks).toEqual(diodes.map(() => 'cathode'));

  const prepared = await withPackModels(circuitJson, { online: false, loadModel: async () => {} });
  const turns = elementsOf(prepared.circuitJson, 'cad_component').map(({ rotation }) =>
    Math.round(((rotation as { z: number }).z + 360) % 360),
  );
  // A turn of 0 leaves the cathode on the left, as for D2, whose first pin is the cathode. The
  // others have it at the other end and add 180: D3 gives 30 + 180, and D1, below the board, -90 +
  // 180.
  expect(turns).toEqual([180, 90, 0, 210, 180, 180, 180]); // the pack's bodies have it on the left
});
