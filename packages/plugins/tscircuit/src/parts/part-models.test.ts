import { isClosedTriangleMesh, isGlb } from '@zorlen/gltf';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { expect, test } from 'vitest';
import { loadCompiler } from '../../libraries/index.js';
import { elementsOf, isPoint, textAt, type CircuitJson } from '../circuit-json.ts';
import { withQuietConsole } from '../quiet-console.ts';
import { resolveKicadFootprint } from './footprints.ts';
import {
  buildGenericBodyGlb,
  genericBodyOf,
  genericBodyUrlOf,
  parseGenericBodyUrl,
} from './generic-bodies.ts';
import { loadKicadPack, loadPackFootprint, loadPackModel } from './kicad-pack.ts';
import { withPackModels } from './model-urls.ts';

const part = { pcb_component_id: 'a' };
const placed = { ...part, type: 'pcb_component', center: { x: 10, y: 5 }, rotation: 90 };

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
  expect(rounded(positions.getMin([]))).toEqual([-2.12, 2, 0]);
  expect(rounded(positions.getMax([]))).toEqual([1.88, 4, 1.5]);
  const indices = primitive!.getIndices()!.getArray()!;
  expect(isClosedTriangleMesh([{ positions: positions.getArray()!, indices }])).toBe(true);
});

test('the pack has the files of all its parts', async () => {
  const { entries } = loadKicadPack();
  expect(entries).toHaveLength(104);
  for (const entry of entries) {
    const footprint = (await loadPackFootprint(entry, fetch)) as CircuitJson;
    const pads = footprint.filter(({ type }) => /^pcb_(?:smtpad|plated_hole)$/.test(type));
    expect(pads.length, entry.name).toBeGreaterThanOrEqual(2);
    if (entry.model) expect(isGlb(await loadPackModel(entry, fetch)), entry.name).toBe(true);
  }
});

const kicadRow = 'Connector_PinHeader_2.54mm/PinHeader_1x03_P2.54mm_Vertical';

test('parts have the models of the pack where their pins are, and boxes otherwise', async () => {
  const { react, core } = await loadCompiler();
  const chips = [
    { footprint: 'pinrow3' },
    { footprint: 'pinrow3', pcbRotation: 90 },
    { footprint: `kicad:${kicadRow}`, layer: 'bottom' },
    { footprint: 'soic8_p1.27mm', layer: 'bottom', pcbRotation: 90 },
    { footprint: 'soic8_p2mm' },
    { footprint: 'soic8', cadModel: { glbUrl: 'https://example.com/own.glb' } },
  ];
  const circuit = new core.RootCircuit({
    platform: {
      footprintLibraryMap: { kicad: (name: string) => resolveKicadFootprint(name, false) },
    },
  });
  const elements = chips.map((properties, index) =>
    react.createElement('chip', {
      ...properties,
      key: index,
      name: `U${index}`,
      pcbX: 15 * index - 40,
    }),
  );
  const properties = { width: '100mm', height: '20mm', routingDisabled: true, children: elements };
  circuit.add(react.createElement('board', properties));
  await withQuietConsole(() => circuit.renderUntilSettled());

  const prepared = elementsOf(await withPackModels(circuit.getCircuitJson()), 'cad_component');
  const models = prepared.map((cad) => {
    const { position, rotation } = cad as unknown as Record<
      string,
      { x: number; y: number; z: number }
    >;
    const place = isPoint(position) ? [position.x, position.y].map(Math.round) : [];
    return [textAt(cad, 'model_glb_url'), place, rotation!.z % 360];
  });
  const row = `qiv-models:kicad/${kicadRow}.glb`;
  const soic = 'qiv-models:kicad/Package_SO/SOIC-8_3.9x4.9mm_P1.27mm.glb';
  expect(models).toEqual([
    [row, [-43, 0], 90], // its first pin is its origin
    [row, [-25, -3], 180],
    [row, [-10, 0], 0],
    [soic, [5, 0], 270],
    [expect.stringMatching(/^qiv-models:generic\/package-/), [20, 0], 0],
    ['https://example.com/own.glb', [35, 0], 0],
  ]);
});
