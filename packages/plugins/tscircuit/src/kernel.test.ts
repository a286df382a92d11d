/*
 * Runs small circuits, written as text, through the kernel and compares the sheets, drawings,
 * exports, snapshots and problems that come out. The helper evaluate puts a text into a project of
 * one file, starts a kernel for it, and returns the handle with the problems as "severity:
 * message" lines and a function that draws from that handle. Tests that need more files, or a
 * failure of the kernel itself, start one on their own. Many expected numbers follow from the
 * sizes in the circuit, with 0, 0 in the middle of the board.
 */
import { getBounds } from '@gltf-transform/core';
import { isGlb } from '@zorlen/gltf';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { startKernel } from '@zorlen/module-vm/testing';
import { KernelBuildError } from '@zorlen/runtime/kernel-services';
import { expect, test } from 'vitest';
import { elementsOf, pointsOf } from './circuit-json.ts';
import { tscircuit } from './index.ts';
import { evaluate as evaluateModel, initialize, render } from './kernel.ts';
import { buildGenericBodyGlb } from './parts/generic-bodies.ts';
import type { TscircuitHandle } from './snapshot.ts';

/** Evaluates a circuit whose default export has this text. */
async function evaluate(text: string, parameters = {}) {
  // The text stands behind "export default", so it has to be an expression. It starts on the first
  // line of the file, and the line numbers expected of failing circuits count on that.
  const files = { 'a.circuit.tsx': `export default ${text};` };
  const kernel = await startKernel<TscircuitHandle>(tscircuit(), files);
  const context = await initialize({}, kernel.runtime);
  const request = { entryPath: 'a.circuit.tsx', parameters };
  // The module's own functions are called here instead of kernel.evaluate, so that the issues and
  // offers can be compared beside the handle. What is left after handle and issues are taken out
  // counts as an offer.
  const { handle, issues, ...offers } = await evaluateModel(request, kernel.runtime, context);
  return {
    ...kernel,
    handle,
    offers,
    problems: issues!.map(({ severity, message }) => `${severity}: ${message}`),
    // The instance is left out of the request when there is none, so a drawing of the whole
    // schematic is asked for without that key. Drawing uses the same context that the evaluation
    // had.
    draw: async (view: string, instance?: string, options = {}) =>
      render(
        { handle, view, options, content: {}, ...(instance !== undefined && { instance }) },
        kernel.runtime,
        context,
      ),
  };
}

const text = (bytes: Uint8Array | string | undefined) =>
  typeof bytes === 'string' ? bytes : new TextDecoder().decode(bytes);

test('a circuit is drawn sheet by sheet, as a board and in 3-D, and gives its lists', async () => {
  const { handle, offers, draw, ...kernel } = await evaluate(
    `({ resistance }) => (
      <board width="30mm" height="20mm">
        <schematicsheet name="Light" />
        <schematicsheet name="Main power" displayName="Power" />
        <resistor name="R1" resistance={resistance} footprint="0402" schSheetName="Light" />
        <led name="D1" footprint="0603" pcbX={6} schX={3} schSheetName="Light" />
        <pinheader name="J1" pinCount={2} pcbX={-9} schSheetName="Main power" />
        <trace from=".J1 > .pin1" to=".R1 > .pin1" />
        <trace from=".R1 > .pin2" to=".D1 > .anode" />
        <trace from=".D1 > .cathode" to=".J1 > .pin2" />
      </board>
    )`,
    { resistance: '470' },
  );
  // The id comes from the name, with the space escaped as %20, while the title prefers
  // displayName. Changing how ids are made would break the links between a sheet and whoever
  // remembers its id.
  const schematic = [
    { id: 'sheet:Light', title: 'Light' },
    { id: 'sheet:Main%20power', title: 'Power' },
  ];
  // Only the sheets are listed. A circuit with a board has neither views nor exports among its
  // offers, in contrast to the circuit without a board further down.
  expect(offers).toEqual({ instances: { schematic } });

  const [light, power] = await Promise.all(
    schematic.map(async ({ id }) => text((await draw('schematic', id)).content)),
  );
  // R1 is on the sheet Light, so its value may show there and nowhere else. The value 470 also
  // proves that the parameter reached the component.
  expect([light!.includes('470Ω'), power!.includes('470Ω')]).toEqual([true, false]);
  await expect(draw('schematic', 'sheet:Other')).rejects.toThrow(
    'Unknown schematic sheet instance: sheet:Other',
  );
  const board = text((await draw('pcb')).content);
  // The first number of the matrix is the scale: 26.66 places per millimetre times 30 mm makes a
  // drawing about 800 wide.
  expect(board).toMatch(/^<svg [^>]*data-real-to-screen-transform="matrix\(26\.66/);
  const picture = await draw('board');
  expect(picture.issues).toEqual([]);
  expect(isGlb(picture.content as Uint8Array)).toBe(true);

  // Gives the name of the first file and its bytes as text. That serves for the GLB, too, since a
  // binary glTF file begins with the letters glTF.
  const write = async (id: string, options = {}) => {
    const { files } = await kernel.export(id, handle, { options });
    return files.map(({ name, bytes }) => [name, text(bytes)])[0]!;
  };
  expect(await write('bom')).toEqual(['bom.csv', expect.stringMatching(/^R1,.*470/m)]);
  expect(await write('netlist')).toEqual(['netlist.txt', expect.stringContaining('R1: 470Ω')]);
  expect(await write('circuit')).toEqual([
    'circuit.json',
    JSON.stringify(handle.circuitJson, null, 2),
  ]);
  expect(await write('board')).toEqual(['model.glb', expect.stringMatching(/^glTF/)]);
  // The kernel declares no export with this id, so the request has to fail with a message instead
  // of giving an empty file.
  await expect(write('step')).rejects.toThrow(`Export '"step"' is not supported by tscircuit.`);
});

// Each part here stands for one rule of the list: a part number, a tolerance, a part left
// unplaced, a rating within the value, a colour, and two things that aren't bought at all, the
// solder jumper and the test point.
test('parts can be ordered by their list, and the picture has the shape of the board', async () => {
  const kernel = await evaluate(`() => (
    <board width="30mm" height="20mm" borderRadius="5mm">
      <chip name="U1" manufacturerPartNumber="BME280" footprint="soic8" />
      <resistor name="R1" resistance="4.7k" tolerance="0.1%" footprint="res0603" pcbX={8} />
      <resistor name="R2" resistance="1k" footprint="res0603" pcbX={-8} doNotPlace />
      <resistor name="R3" resistance="10k" manufacturerPartNumber="GL5528" footprint="axial_p3.4mm" pcbY={-9} />
      <capacitor name="C1" capacitance="10uF 16V" footprint="0805" pcbY={6} />
      <capacitor name="C2" capacitance="0.5pF" footprint="0402" pcbY={9} />
      <inductor name="L1" inductance="10uH" maxCurrentRating="0.5A" footprint="0805" pcbX={8} pcbY={6} />
      <crystal name="X1" frequency="11.0592MHz" loadCapacitance="18pF" footprint="hc49" pcbY={-6} />
      <led name="D1" manufacturerPartNumber="LTST-C170" color="red" footprint="0805" pcbX={-8} pcbY={6} />
      <solderjumper name="SJ1" footprint="solderjumper2" pcbX={-12} />
      <testpoint name="TP1" footprintVariant="pad" padShape="circle" padDiameter="1mm" pcbX={12} />
    </board>
  )`);
  const { files } = await kernel.export('bom', kernel.handle, { options: {} });
  // The comment says what to order and the value is the bare quantity. R1 has its tolerance in the
  // comment alone, C1 keeps the 16 V from its capacitance text there, and R2 gives DNP in both
  // columns with no footprint. SJ1 and TP1 have no row.
  expect(text(files[0]!.bytes).split(/\r?\n/)).toEqual([
    'Designator,Comment,Value,Footprint',
    'U1,BME280,,soic8',
    'R1,4.7k 0.1%,4.7k,res0603',
    'R2,DNP,DNP,',
    'R3,GL5528,10k,axial_p3.4mm', // a light sensor, which no other resistor replaces
    'C1,10µ 16V,10µ,cap0805_nonpolarized',
    'C2,0.5p,0.5p,cap0402_nonpolarized',
    'L1,10µH 500mA,10µH,0805',
    'X1,11.0592MHz,11.0592MHz,hc49',
    'D1,LTST-C170,red,diode0805_color(red)',
  ]);
  const netlist = text(
    (await kernel.export('netlist', kernel.handle, { options: {} })).files[0]!.bytes,
  );
  // The filter picks four parts, and the order is that of the netlist. A part number stands beside
  // the value of R3, and takes the lead for U1 and D1.
  expect(netlist.split('\n').filter((line) => /^ - (?:R3|X1|D1|U1)/.test(line))).toEqual([
    ' - U1: BME280, soic8',
    ' - R3: 10kΩ axial_p3.4mm resistor, GL5528',
    ' - X1: 11.0592MHz, crystal',
    ' - D1: LTST-C170, red, led',
  ]);
  // The load capacitance is joined to the frequency in the drawing, while the list above gives the
  // frequency alone.
  expect(text((await kernel.draw('schematic')).content)).toContain('11.0592MHz / 18pF');
  expect(kernel.problems.filter((problem) => problem.includes("can't be read"))).toEqual([]);
  // The match needs a path with the class of the boundary, so it is null, and the next line
  // throws, if the ground is still a rectangle.
  const ground = /<path d="M([^"]+)Z" class="boundary"/.exec(
    text((await kernel.draw('pcb')).content),
  );
  const corners = ground![1]!.split('L').map((place) => place.split(' ').map(Number));
  // The drawing starts at 0, 0, where a square board would have a corner. With a radius of 5 mm
  // the outline keeps away from that place, so no point may lie within one unit of it on both
  // axes.
  expect(corners.some(([x, y]) => x! < 1 && y! < 1)).toBe(false); // it is round there
});

test('the list of parts has the order numbers of all suppliers', async () => {
  const kernel = await evaluate(`() => (
    <board width="20mm" height="20mm">
      <resistor name="R1" resistance="1k" footprint="0603" supplierPartNumbers={{ jlcpcb: ['C21190'] }} />
      <resistor name="R2" resistance="2k" footprint="0603" pcbX={5} supplierPartNumbers={{ digikey: ['311-2K'] }} />
    </board>
  )`);
  const { files } = await kernel.export('bom', kernel.handle, { options: {} });
  // Suppliers get a column each after the usual four, in this order, even if only one part has a
  // number there. The cell of the other part stays empty, so the commas at the end of R1 and
  // between the columns of R2 count.
  expect(text(files[0]!.bytes).split(/\r?\n/)).toEqual([
    'Designator,Comment,Value,Footprint,JLCPCB Part #,digikey Part #',
    'R1,1k,1k,res0603,C21190,',
    'R2,2k,2k,res0603,,311-2K',
  ]);
});

test('all names of a schematic can be read in the dark', async () => {
  const { draw } = await evaluate(`() => (
    <board width="30mm" height="20mm">
      <schematictext text="Remark" schY={4} />
      <schematictext text="Warning" schY={5} color="orange" />
      <chip name="U1" manufacturerPartNumber="NE555" footprint="soic8" connections={{ pin3: 'net.LIGHT' }} />
      <resistor name="R1" resistance="1k" footprint="0402" schX={4} connections={{ pin1: 'net.LIGHT' }} />
    </board>
  )`);
  // Reads the fill of each text into an object keyed by the text itself. LIGHT may be drawn at
  // both parts, and then the last one counts, so the test holds only if equal names share a
  // colour.
  const colorsOfTexts = async (theme: string) => {
    const svg = text((await draw('schematic', undefined, { theme })).content);
    const texts = svg.matchAll(/<text class="sch-text"[^>]* fill="([^"]+)"[^>]*>([^<]+)/g);
    return Object.fromEntries(Array.from(texts, ([, color, name]) => [name, color]));
  };
  const [dark, light] = [await colorsOfTexts('dark'), await colorsOfTexts('light')];
  // These repeat the dark palette of the drawings by value: that of references and values, that of
  // pins and global labels, and that of local labels. A change to the palette has to be made here,
  // too.
  const [green, red, white] = ['#8ec6c9', '#e08a7a', '#d8dbe2'];
  // Remark has no colour of its own, is drawn black by default, and has to become light. Warning
  // was given orange by the circuit, which no table of dark colours covers, so it stays.
  expect(dark).toEqual({ U1: green, NE555: green, LIGHT: red, Remark: white, Warning: 'orange' });
  // The light theme passes the elements on without recolouring. A looser match is used since the
  // colours of NE555 and LIGHT aren't fixed here.
  expect(light).toMatchObject({ U1: '#006464', Remark: '#000000', Warning: 'orange' });
});

test('a circuit offers what it has', async () => {
  const schematic = await evaluate(`() => <group><resistor name="R1" resistance="1k" /></group>`);
  // Without a board the views and exports are listed, and what needs a board is missing from both.
  // The empty list of sheets means that the schematic is one drawing.
  expect(schematic.offers).toEqual({
    views: ['schematic'],
    exports: ['bom', 'netlist', 'circuit'],
    instances: { schematic: [] },
  });
  // Drawn without an instance, which has to work for a circuit that has no sheets.
  expect(text((await schematic.draw('schematic')).content)).toContain('1kΩ');
});

test('sheets of one name are told apart until the next evaluation', async () => {
  const { offers, problems, draw } = await evaluate(`() => (
    <board width="10mm" height="10mm">
      <schematicsheet name="A" />
      <schematicsheet name="A" />
      <schematicsheet name="B" />
      <resistor name="R1" resistance="1k" footprint="0402" />
    </board>
  )`);
  // Neither of the two sheets keeps the lasting id "sheet:A", as it couldn't be told which one is
  // meant. Both get an id that holds for this evaluation only, and their title says so.
  const local = { id: expect.stringMatching(/^local:[\d-]+:/), title: 'A (current evaluation)' };
  const { schematic = [] } = offers.instances ?? {};
  expect(schematic).toEqual([local, local, { id: 'sheet:B', title: 'B' }]);
  // The pattern above would accept two equal ids. A set of three proves that they differ, and the
  // loop below that each leads to a drawing.
  expect(new Set(schematic.map(({ id }) => id)).size).toBe(3);
  for (const { id } of schematic) {
    expect(text((await draw('schematic', id)).content)).toMatch(/^<svg/);
  }
  // R1 names no sheet though the circuit has some. The warning calls it by its id,
  // source_component_0, the first part of the circuit.
  expect(problems).toContain('warning: Parts outside every schematic sheet: source_component_0.');
});

// One circuit gathers many faults, since a fault in one part mustn't keep the others from being
// told. The board is 10 mm square, so its edges lie at 5 and -5.
test('what is wrong with a circuit is told beside its pictures', async () => {
  const { problems, draw } = await evaluate(`() => (
    <board width="10mm" height="10mm">
      <chip name="U1" footprint="kicad:../../etc/passwd" />
      <chip name="U2" footprint="https://example.com/u2.json" />
      <resistor name="R1" resistance="1k" footprint="0402" pcbX={30} />
      <resistor name="R2" resistance="1k" footprint="0402" />
      <chip name="U3" pinLabels={{ SH: 'SHIELD' }} />
      <trace from=".R1 > .pin1" to=".R2 > .pin1" />
      <hole diameter="2mm" pcbX={3.8} pcbY={3} />
      <hole diameter="2mm" pcbX={-3} pcbY={-4.5} />
      <hole diameter="2mm" pcbX={-3} pcbY={3} />
      <hole shape="pill" width="4mm" height="1mm" pcbY={-4} />
      <hole shape="pill" width="4mm" height="1mm" pcbX={2} pcbY={-3.5} pcbRotation={90} />
      <group name="Below" layer="bottom" />
    </board>
  )`);
  expect(problems).toContainEqual(expect.stringContaining('Below stays above the board'));
  // The first hole leaves 5 - 3.8 - 1 = 0.2 mm. The second has its middle 0.5 mm from the edge and
  // a radius of 1. The upright pill reaches down to -3.5 - 2 = -5.5. The hole at -3, 3 leaves 1 mm
  // and the lying pill 0.5, so both stay unmentioned.
  expect(problems.filter((problem) => problem.includes('The hole at'))).toEqual([
    expect.stringContaining('3.8, 3 leaves 0.20 mm'),
    expect.stringContaining('-3, -4.5 reaches over'),
    expect.stringContaining('2, -3.5 reaches over'),
  ]);
  const expected = [
    /^warning: .*"..\/..\/etc\/passwd" is not in Qiv's local KiCad pack/,
    /^warning: .*network access to https:\/\/example.com\/u2.json is not available/,
    /^warning: The circuit asks for https:\/\/example.com\/u2.json/,
    /^error: .*R1 extends outside board/,
    /^error: .*not connected/,
    /^error: Could not create chip "U3"\..*"SH".*\)$/,
  ];
  // The messages are sought one by one, so neither their order nor further problems matter here.
  for (const message of expected) expect(problems).toContainEqual(expect.stringMatching(message));
  expect(problems.join()).not.toContain('<schematicsheet>'); // it's drawn without
  // Even with a missing footprint, a part off the board and a chip that couldn't be created, the
  // picture in 3-D has to come out.
  expect(isGlb((await draw('board')).content as Uint8Array)).toBe(true);
});

test('a board without a fault is only told which parts nobody could order', async () => {
  // The connections repeat between the parts, so they are kept in a constant of the component. The
  // pins of U1 and Q1 are all named, or the test would run into warnings about their order.
  const { problems } = await evaluate(`() => {
    const ends = { pin1: 'net.VCC', pin2: 'net.GND' };
    return (
      <board width="30mm" height="20mm">
        <chip name="U1" footprint="soic8" pinLabels={{ pin4: 'GND', pin8: 'VCC' }}
          connections={{ GND: 'net.GND', VCC: 'net.VCC' }} />
        <transistor name="Q1" type="npn" footprint="sot23" pcbY={6}
          connections={{ base: 'net.VCC', emitter: 'net.GND', collector: 'net.VCC' }} />
        <led name="Status" color="red" footprint="0805" pcbX={8} connections={ends} />
        <pinheader name="J1" pinCount={2} footprint="pinrow2" pcbX={-10} connections={ends} />
        <solderjumper name="SJ1" footprint="solderjumper2" pcbX={8} pcbY={6} connections={ends} />
      </board>
    );
  }`);
  // The whole list is compared, so a new warning that fires on a sound board fails here. The
  // light, the header and the solder jumper have no part number either, and must not be told.
  expect(problems).toEqual([
    expect.stringContaining('<chip name=".U1" /> is missing a manufacturer part number'),
    expect.stringContaining('<transistor name=".Q1" /> is missing a manufacturer part number'),
  ]);
});

test('parts whose footprint is missing are told before what their pins lack', async () => {
  const footprint = 'kicad:Diode_THT/D_DO-35_SOD27_P7.62mm_Horizontal';
  const diode = `<diode name="D1" footprint="${footprint}"`;
  // Without connections the missing footprint causes no error at all, only milder problems. This
  // is the base with which the second circuit is compared.
  const open = await evaluate(`() => <board width="20mm" height="20mm">${diode} /></board>`);
  expect(open.problems.filter((problem) => problem.startsWith('error'))).toEqual([]);
  const { problems } = await evaluate(`() => (
    <board width="20mm" height="20mm">
      ${diode} connections={{ cathode: 'net.GND' }} />
      <resistor name="R1" resistance="1k" footprint="0402" connections={{ pin1: 'net.GND' }} />
    </board>
  )`);
  // The search gives the first error in the list, so this checks the order. The lost cathode
  // connection follows from the missing footprint and would mislead if it came first.
  expect(problems.find((problem) => problem.startsWith('error'))).toMatch(
    /^error: Parts whose footprint can't be loaded: D1\./,
  );
});

test('a hole without a size is told to be missing from the board', async () => {
  // The first hole uses holeDiameter, which a hole doesn't take, and so ends up without a size.
  // The second gives a radius, which is a valid way to size it, and stays silent.
  const { problems, draw } = await evaluate(`() => (
    <board width="20mm" height="20mm">
      <hole holeDiameter="4mm" pcbX={-5} />
      <hole radius="2mm" pcbX={5} />
    </board>
  )`);
  expect(problems.filter((problem) => problem.includes('The hole at'))).toEqual([
    expect.stringMatching(/^error: The hole at -5, 0 isn't made, since it has no size/),
  ]);
  // A hole without a size must not upset the 3-D converter either.
  expect(isGlb((await draw('board')).content as Uint8Array)).toBe(true);
});

// The header stands 0.5 mm from the left edge at -10, so its pads lie over the edge. That has to
// be told as an error and still leave the traces routed.
test('a board is routed though a part lies over its edge, and with routers that there are no more', async () => {
  // These names are of the kind that adaptLibrary replaces by "auto", as plain text and as a
  // preset. The object with a server address loses it and gets the preset "auto". The leading
  // undefined is the case of a board that names no router.
  const routers = ['auto-cloud', 'sequential_trace', { preset: 'auto-cloud' }];
  for (const autorouter of [undefined, ...routers, { serverUrl: 'https://example.com' }]) {
    const { handle, problems } = await evaluate(`() => (
      <board width="20mm" height="12mm" autorouter={${JSON.stringify(autorouter)}}>
        <pinheader name="J1" pinCount={2} footprint="pinrow2" pcbX={-9.5} pcbRotation={90} />
        <resistor name="R1" resistance="1k" footprint="0402" pcbX={5} />
        <trace from=".J1 > .pin1" to=".R1 > .pin1" />
        <trace from=".R1 > .pin2" to=".J1 > .pin2" />
      </board>
    )`);
    // The circuit has two traces, so two pieces of copper are due. A router that did nothing would
    // leave none.
    expect(elementsOf(handle.circuitJson, 'pcb_trace')).toHaveLength(2);
    expect(problems).toContainEqual(
      expect.stringMatching(/^error: Component J1 extends outside .* give it allowOffBoard\.$/),
    );
    expect(problems.join()).not.toMatch(/autorout|not connected/i);
  }
});

test('a board is routed though capacitors and crystals lie far from their chip', async () => {
  // C1 lies 15 mm from the chip and X1 22 mm, far beyond the few millimetres that the compiler
  // allows their traces by itself. The long limits from adaptProperties are what lets these four
  // through.
  const { handle, problems } = await evaluate(`() => (
    <board width="40mm" height="20mm">
      <chip name="U1" footprint="soic8" pcbX={-10} pinLabels={{ pin1: 'VCC', pin4: 'GND' }} />
      <capacitor name="C1" capacitance="100nF" footprint="0402" pcbX={5} />
      <crystal name="X1" frequency="16MHz" loadCapacitance="18pF" footprint="hc49" pcbX={12} />
      <trace from=".C1 > .pin1" to=".U1 > .VCC" />
      <trace from=".C1 > .pin2" to=".U1 > .GND" />
      <trace from=".X1 > .pin1" to=".U1 > .pin2" />
      <trace from=".X1 > .pin2" to=".U1 > .pin3" />
    </board>
  )`);
  expect(elementsOf(handle.circuitJson, 'pcb_trace')).toHaveLength(4);
  expect(problems.join()).not.toMatch(/autorout|not connected/i);
});

test('a circuit is drawn without a simulation that wants another engine', async () => {
  const { handle, problems } = await evaluate(`() => (
    <board width="20mm" height="12mm">
      <voltagesource name="V1" voltage="5V" />
      <resistor name="R1" resistance="1k" footprint="0402" />
      <trace from=".V1 > .pin1" to=".R1 > .pin1" />
      <trace from=".V1 > .pin2" to=".R1 > .pin2" />
      <voltageprobe name="P1" connectsTo=".R1 > .pin1" />
      <analogtransientsimulation name="Rise" duration="1ms" spiceEngine="ngspice" />
    </board>
  )`);
  // The simulation is dropped, and not the circuit: the board is still built, and the warning
  // calls the simulation by its name and says which engine was wanted.
  expect(elementsOf(handle.circuitJson, 'pcb_board')).toHaveLength(1);
  expect(problems).toContain(
    'warning: The simulation "Rise" is left out: Qiv has no SPICE engine "ngspice".',
  );
});

test('parts have the models that the circuit imports, and another body where these cannot be had', async () => {
  // The post is 7 mm tall, much taller than the body that a soic8 gets by itself, so the height of
  // a part tells which model it has.
  const body = { kind: 'plastic', width: 2, depth: 2, height: 7, x: 0, y: 0 } as const;
  // This test needs a second file to import, so it starts the kernel with both instead of using
  // evaluate. U1 gives the model as a property and U2 as an element, which go different ways to
  // the compiler.
  const kernel = await startKernel<TscircuitHandle>(tscircuit(), {
    'parts/post.glb': await buildGenericBodyGlb(body),
    'a.circuit.tsx': `
      import post from './parts/post.glb';
      export default () => (
        <board width="60mm" height="20mm">
          <chip name="U1" footprint="soic8" pcbX={-20} cadModel={{ glbUrl: post }} />
          <chip name="U2" footprint="soic8" cadModel={<cadmodel modelUrl={post} />} />
          <chip name="U3" footprint="soic8" pcbX={20} cadModel={{ objUrl: 'https://example.com/x.obj' }} />
        </board>
      );`,
  });
  const handle = await kernel.evaluate('a.circuit.tsx');
  // With z up and millimetres as the unit, the third number of the bounds is the height that is
  // compared below.
  const { files, issues } = await kernel.export('board', handle, {
    options: { coordinateSystem: 'z-up', unit: { length: 'millimeter' } },
  });
  const document = await readGltfDocument(files[0]!.bytes);
  const heights = document
    .getRoot()
    .listNodes()
    .filter((node) => /^U\d$/.test(node.getName()))
    .map((node) => [node.getName(), Math.round(getBounds(node).max[2])]);
  // Heights are rounded. The post reaches 8 because it stands on the board, and U3, whose model
  // can't be fetched, gets a body that ends at 3.
  expect(heights).toEqual([
    ['U1', 8],
    ['U2', 8],
    ['U3', 3],
  ]);
  expect(issues!.map(({ message }) => message)).toContain(
    "U3 is shown by another body: Qiv can't get its model from https://example.com/x.obj.",
  );
});

// The optional last entry is the line at which the fault has to be reported. The throwing circuit
// has its throw on the second line of the file, and the broken text is at fault on the first. The
// other two fail with no line to check.
test.for<[fault: string, text: string, message: string, startLineNumber?: number]>([
  ['is no component', '5', 'Element type is invalid'],
  ['returns nothing', '() => undefined', 'The circuit returned nothing.'],
  ['throws half way', '() => {\n  throw new Error("No power");\n}', 'No power', 2],
  ['has an error in its text', '() => <board', 'Expected', 1],
])('a circuit that %s fails where its fault is', async ([, text, message, startLineNumber]) => {
  // The error is caught as a value so that several things can be checked on it. A circuit that
  // wrongly succeeds gives an ordinary object here and fails the next line.
  const failure: unknown = await evaluate(text).catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(KernelBuildError);
  const [issue] = (failure as KernelBuildError).issues;
  expect(issue).toMatchObject({ message: expect.stringContaining(message), severity: 'error' });
  if (startLineNumber) expect(issue!.location).toMatchObject({ startLineNumber });
});

test('a model without a component is told what to export', async () => {
  // The module does export something, but a number can't be used as a component, so the message
  // lists what would do.
  const kernel = await startKernel(tscircuit(), { 'a.circuit.tsx': 'export const size = 5;' });
  await expect(kernel.evaluate('a.circuit.tsx')).rejects.toThrow(
    'tscircuit entry must export a board component: a default export or a named function export.',
  );
});

test('an abort ends a circuit while the compiler is at work', async () => {
  // The component calls stop while it is rendered and then still returns 200 resistors, which
  // leaves the compiler plenty to do after the abort. Wall is a named export, so this also takes
  // the way without a default export.
  const kernel = await startKernel(tscircuit(), {
    'a.circuit.tsx': `
      const rows = Array.from({ length: 200 }, (_, index) => index);
      export function Wall() {
        stop();
        return (
          <board width="200mm" height="200mm">
            {rows.map((row) => <resistor name={"R" + row} resistance="1k" footprint="0402" />)}
          </board>
        );
      }`,
  });
  await expect(kernel.evaluateUntilStopped('a.circuit.tsx')).rejects.toThrow(/abort/i);
});

test('a snapshot gives the same sheets to another worker, and is refused when they do not fit', async () => {
  const { handle, offers, ...first } = await evaluate(`() => (
    <board width="10mm" height="10mm">
      <schematicsheet name="A" />
      <schematicsheet name="B" />
    </board>
  )`);
  const snapshot = (await first.serialize(handle)) as Uint8Array;
  const restored = await first.restore(snapshot);
  // JSON drops undefined fields and turns NaN into null, so the expected circuit is sent the same
  // way before it is compared.
  expect(restored).toEqual({
    ...handle,
    circuitJson: JSON.parse(JSON.stringify(handle.circuitJson)),
  });
  // The keys of the handle's sheets are the instance ids, and their order has to be that of the
  // offers after the snapshot, too.
  expect(offers.instances!['schematic']!.map(({ id }) => id)).toEqual([...restored!.sheets.keys()]);

  const { circuitJson, sheets } = JSON.parse(text(snapshot));
  // Each entry is a pair of the instance id and the sheet of the circuit that it stands for. The
  // wrong snapshots below are made by mixing these two pairs.
  const [a, b] = sheets;
  const shape = 'expected circuit JSON and sheet mappings.';
  const match = 'sheet mappings do not match circuit JSON.';
  // The first three have the wrong form: no object, an element without a type, a pair with one
  // half. The others have the right form and don't fit the circuit: a sheet left out, one listed
  // twice, two ids for one sheet, an empty id, and a sheet that doesn't exist.
  for (const [wrong, message] of [
    [5, shape],
    [{ circuitJson: [{}], sheets }, shape],
    [{ circuitJson, sheets: [['A']] }, shape],
    [{ circuitJson, sheets: [a] }, match],
    [{ circuitJson, sheets: [a, a] }, match],
    [{ circuitJson, sheets: [a, [b[0], a[1]]] }, match],
    [{ circuitJson, sheets: [a, ['', b[1]]] }, match],
    [{ circuitJson, sheets: [a, [b[0], 'other']] }, match],
  ] as const) {
    const bytes = new TextEncoder().encode(JSON.stringify(wrong));
    expect(() => first.restore(bytes)).toThrow(`Invalid tscircuit serialized handle: ${message}`);
  }
  // A snapshot consists of bytes. Text is refused with the message about the form, before anything
  // is compared with the circuit.
  expect(() => first.restore('x')).toThrow(shape);
});

const keys = ['pushbutton', 'smdpushbutton'];
test.for(keys)('a %s with four pins is drawn between its two sides', async (footprint) => {
  // Returns the pins of S1 that the problems call unconnected. The properties are put into the
  // element as text, so a case may change the connections, the joined pins or both.
  const looseEndsOf = async (properties: string) => {
    const { problems } = await evaluate(`() => (
      <board width="20mm" height="20mm">
        <pushbutton name="S1" footprint="${footprint}" ${properties} />
        <resistor name="R1" resistance="1k" footprint="0402" pcbX={7}
          connections={{ pin1: 'net.KEY', pin2: 'net.GND' }} />
      </board>
    )`);
    return problems.flatMap((problem) => /Port (\w+) on S1 is missing/.exec(problem)?.[1] ?? []);
  };
  // On these footprints pin1 is joined to pin2, and pin3 to pin4. With pin1 and pin3 connected
  // both sides are reached, so no pin is loose. With pin1 and pin2 one side is served twice, and
  // pin3 and pin4 stay loose.
  const acrossIt = `connections={{ pin1: 'net.KEY', pin3: 'net.GND' }}`;
  expect(await looseEndsOf(acrossIt)).toEqual([]);
  expect(await looseEndsOf(`connections={{ pin1: 'net.KEY', pin2: 'net.GND' }}`)).toEqual([
    'pin3',
    'pin4',
  ]);
  // The circuit's own statement goes before the usual pairs. If pin1 is joined to pin4, then only
  // pin2 is left without a connection.
  expect(await looseEndsOf(`${acrossIt} internallyConnectedPins={[['pin1', 'pin4']]}`)).toEqual([
    'pin2',
  ]);
});

test('a key on a footprint of its own has the sides that the circuit tells, and asks for them', async () => {
  // The pads lie as on a common key: odd pins left, even pins right, pins 1 and 2 above and pins 3
  // and 4 below. Such a footprint says nothing about which of them are joined inside.
  const { problems } = await evaluate(`() => {
    const pads = [1, 2, 3, 4].map((pin) => (
      <platedhole shape="circle" holeDiameter="1.2mm" outerDiameter="2.2mm" portHints={['pin' + pin]}
        pcbX={pin % 2 ? -6.25 : 6.25} pcbY={pin < 3 ? 2.5 : -2.5} />
    ));
    const key = { footprint: <footprint>{pads}</footprint>, connections: { pin1: 'net.A', pin3: 'net.B' } };
    return (
      <board width="100mm" height="20mm" routingDisabled>
        <pushbutton name="S1" pcbX={-30} {...key} />
        <pushbutton name="S2" pcbX={-10} {...key} internallyConnectedPins={[['pin1', 'pin2'], [3, 4]]} />
        <pushbutton name="S3" pcbX={10} {...key} internallyConnectedPins={[['pin1', 'pin4']]} />
        <pushbutton name="S4" pcbX={30} {...key} internallyConnectedPins={[['pin1', 'pin3']]} />
        <pushbutton name="S5" pcbX={42} {...key} pinLabels={{ pin1: 'A', pin2: 'A', pin3: 'B', pin4: 'B' }} />
      </board>
    );
  }`);
  // The pattern also covers messages that aren't expected, such as a part that couldn't be
  // created, so that these would show up in the list and fail the test.
  const told = /^\w+: (?:S\d (?:is drawn between|joins|has several)|Port \w+ on S\d|Could not)/;
  // S1 tells no sides, so it is asked for them and pins 2 and 4 are loose. S2 joins both pairs and
  // S5 does so by equal labels, and neither is mentioned. S3 leaves pin2 alone. S4 joins the very
  // pins that carry A and B, which leaves the key without effect.
  expect(problems.flatMap((problem) => told.exec(problem)?.[0] ?? []).toSorted()).toEqual([
    'warning: Port pin2 on S1',
    'warning: Port pin2 on S3',
    'warning: Port pin2 on S4',
    'warning: Port pin4 on S1',
    'warning: Port pin4 on S4',
    'warning: S1 is drawn between',
    'warning: S4 joins',
  ]);
});

test('a key is told that joins what it is to part without being pressed', async () => {
  const { handle, problems } = await evaluate(`() => (
    <board width="80mm" height="40mm" routingDisabled>
      <pushbutton name="S1" footprint="pushbutton" pcbX={-15}
        connections={{ pin1: 'net.START', pin2: 'net.GND' }} />
      <pushbutton name="S2" footprint="pushbutton"
        connections={{ pin1: 'net.STOP', pin2: 'net.STOP', pin3: 'net.GND' }} />
      <pushbutton name="S3" footprint="kicad:Button_Switch_THT/SW_PUSH_6mm" pcbX={15}
        connections={{ pin1: 'net.MORE', pin2: 'net.GND' }} />
      <pushbutton name="S4" footprint="pushbutton" pcbX={-15} pcbY={12}
        connections={{ pin1: 'R1.pin1', pin2: 'net.GND' }} />
      <pushbutton name="S5" footprint="pushbutton" pcbY={12}
        connections={{ pin1: 'R2.pin1', pin2: 'R3.pin1', pin3: 'net.GND' }} />
      <pushbutton name="S6" footprint="pushbutton" pcbX={15} pcbY={12}
        connections={{ pin1: 'R3.pin2', pin2: 'net.GND', pin3: 'R3.pin2', pin4: 'net.GND' }} />
      <pushbutton name="S7" footprint="pinrow5" pcbY={-12} internallyConnectedPins={[[1, 2], [3, 4]]}
        connections={{ pin1: 'R1.pin2', pin3: 'net.GND', pin4: 'R2.pin2', pin5: 'net.GND' }} />
      <resistor name="R1" resistance="1k" footprint="0402" pcbX={30} pcbY={-8} />
      <resistor name="R2" resistance="1k" footprint="0402" pcbX={30} />
      <resistor name="R3" resistance="1k" footprint="0402" pcbX={30} pcbY={8} />
    </board>
  )`);
  // S1, S4 and S6 have two different nets on pins that are one piece, S6 on both sides and so
  // twice. S2 has the same net on its joined pins. S3 has the connections of S1 on a footprint of
  // KiCad, and it stays unmentioned, as do S5 and S7.
  expect(problems.filter((problem) => problem.includes('one piece of metal'))).toEqual([
    expect.stringMatching(/^warning: S1 joins START and GND .*, since pin1 and pin2 are/),
    expect.stringMatching(/^warning: S4 joins R1\.\S+ and GND /),
    expect.stringMatching(/^warning: S6 joins R3\.\S+ and GND .*, since pin1 and pin2 are/),
    expect.stringMatching(/^warning: S6 joins R3\.\S+ and GND .*, since pin3 and pin4 are/),
  ]);
  // The page takes warnings of a "source" for advice, and shows them last.
  const pressed = handle.circuitJson.filter(({ message }) => /metal/.test(String(message)));
  // Four warnings were expected above, so four values are due here, and a type that begins with
  // "source" would turn one of them true.
  expect(pressed.map(({ type }) => type.startsWith('source'))).toEqual(Array(4).fill(false));
});

test.for([
  ['led', 'LED_THT/LED_D5.0mm'],
  ['diode', 'Diode_SMD:D_SOD-123'],
])('a %s on a footprint of KiCad has its ends in the schematic, too', async ([type, footprint]) => {
  const { handle, draw } = await evaluate(`() => (
    <board width="20mm" height="20mm">
      <${type} name="D1" footprint="kicad:${footprint}" connections={{ anode: 'net.LIGHT' }} />
    </board>
  )`);
  // The circuit connects the anode by name, while the pads of these footprints have numbers. The
  // name has to end up at pin 2, as KiCad gives pin 1 to the cathode.
  const anode = elementsOf(handle.circuitJson, 'source_port').find(({ name }) => name === 'anode');
  expect(anode).toMatchObject({ pin_number: 2 });
  // The drawing itself would carry this text if the symbol and the ports of the part didn't fit
  // together.
  expect(text((await draw('schematic')).content)).not.toContain('Could not match ports');
});

test('transistors have their pins where data sheets have them, and those of unknown order are told', async () => {
  const mosfet = 'mosfet channelType="n" mosfetMode="enhancement"';
  // Three pads with bare numbers tell nothing about their meaning. The numbers are given as
  // numbers and not as text, which also tries the conversion of portHints in adaptProperties.
  const ownPads = `<footprint>{[1, 2, 3].map((pin) => (
    <smtpad shape="rect" width="0.6mm" height="1mm" pcbX={pin} portHints={[pin]} />
  ))}</footprint>`;
  // Only the first [pin] is replaced, and that is the one within portHints. The pads are then
  // called anode, cathode and tab.
  const namedPads = ownPads.replace('[pin]', "['anode', 'cathode', 'tab'][pin - 1]");
  // Each row is a part and the names expected of its pins in the order of their numbers. The row's
  // place gives the part its name, so Q0 is the first, and a row put in the middle shifts the
  // numbers in the last expectation.
  const rows = [
    ['transistor type="npn" footprint="sot23"', 'base emitter collector'],
    ['transistor type="pnp" footprint="kicad:Package_TO_SOT_SMD:SOT-23"', 'base emitter collector'],
    ['transistor type="npn" footprint="to220_3"', 'base collector emitter'],
    [`${mosfet} footprint="kicad:Package_TO_SOT_SMD/SOT-323_SC-70"`, 'gate source drain'],
    [`${mosfet} footprint="kicad:Package_TO_SOT_SMD/TO-252-2"`, 'gate drain source'],
    [`${mosfet} footprint="sot23" pinLabels={{ pin1: 'drain', pin3: 'gate' }}`, 'drain pin2 gate'],
    ['transistor type="npn" footprint="sot23_5"', 'pin1 pin2 pin3 pin4 pin5'],
    ['transistor type="npn" footprint="to92"', 'pin1 pin2 pin3'],
    ['opamp footprint="soic8"', 'pin1 pin2 pin3 pin4 pin5 pin6 pin7 pin8'],
    ['switch type="spdt" footprint="pinrow3"', 'pin1 pin2 pin3'],
    ['switch footprint="pinrow2"', 'pin1 pin2'],
    ['pinheader pinCount={4} doubleRow', 'pin1 pin2 pin3 pin4'],
    [
      'pinheader pinCount={4} footprint="pinrow4_rows2_pinnumbering(rowmajor)"',
      'pin1 pin2 pin3 pin4',
    ],
    ['diode footprint="sot23"', 'pin1 pin2 pin3'],
    ['diode footprint="to220_2"', 'cathode anode'],
    [`transistor type="npn" footprint={${ownPads}}`, 'pin1 pin2 pin3'],
    [
      `${mosfet} footprint={${ownPads}} pinLabels={{ pin1: 'gate', pin2: 'source', pin3: 'drain' }}`,
      'gate source drain',
    ],
    [`diode footprint={${ownPads}}`, 'pin1 pin2 pin3'],
    [`led footprint={${namedPads}}`, 'pin1 pin2 pin3'],
    [`led footprint={${namedPads.replace("'anode', 'cathode'", "'K', 'A'")}}`, 'pin1 pin2 pin3'],
  ] as const;
  // Parts stand 12 mm apart, beginning at -60. Routing is off, since only the names of the pins
  // matter.
  const parts = rows.map(
    ([part], index) => `<${part} name="Q${index}" pcbX={${index * 12 - 60}} />`,
  );
  const { handle, problems } = await evaluate(`() => (
    <board width="150mm" height="20mm" routingDisabled>${parts.join('\n')}</board>
  )`);
  const ports = elementsOf(handle.circuitJson, 'source_port');
  // Ports are sorted by pin number before their names are joined, so the result doesn't depend on
  // the order in which the compiler lists them.
  const pins = elementsOf(handle.circuitJson, 'source_component').map(
    ({ source_component_id: id }) =>
      ports
        .filter((port) => port['source_component_id'] === id)
        .toSorted((a, b) => Number(a['pin_number']) - Number(b['pin_number']))
        .map(({ name }) => name)
        .join(' '),
  );
  expect(pins).toEqual(rows.map(([, names]) => names));
  // The warnings about pin order come in several wordings, and the pattern takes the name of the
  // part from any of these. Other problems give an empty list and vanish.
  const told = problems.flatMap(
    (problem) =>
      /^warning: (\w+) (?:(?:has|is drawn with|counts) its|is missing in|is drawn the) /.exec(
        problem,
      )?.[1] ?? [],
  );
  // Q5 and Q16 have labels from the circuit, Q12 a numbering of its own, and Q18 pads called anode
  // and cathode, so nothing is left open there. Q19 has the same pads called K and A, and is told.
  // Q6 and Q7 have footprints whose pin order isn't taken for granted.
  expect(told).toEqual(['Q6', 'Q7', 'Q8', 'Q9', 'Q11', 'Q13', 'Q15', 'Q17', 'Q19']);
});

test('all supply pins of one name are connected, and other pins and like nets are told', async () => {
  // GND is the name of pins 1, 4 and 7 of U1, and Y that of pins 2 and 5. Pin 7 has a connection
  // of its own, as pin 4 of U2 has through AGND, and these must win over the shared name.
  const { handle, problems } = await evaluate(`() => (
    <board width="30mm" height="20mm" routingDisabled>
      <chip name="U1" footprint="soic8"
        pinLabels={{ pin1: 'GND', pin2: 'Y', pin4: ['AGND', 'GND'], pin5: 'Y', pin7: 'GND', pin8: 'VCC' }}
        connections={{ GND: 'net.GND', Y: 'net.OUT', VCC: 'net.VCC', pin7: 'net.OTHER' }} />
      <chip name="U2" footprint="soic8" pcbX={10}
        pinLabels={{ pin1: ['GND', 'DGND'], pin4: ['AGND', 'GND'], pin5: 'OUT', pin6: 'OUT' }}
        internallyConnectedPins={[['pin5', 'pin6']]}
        connections={{ GND: 'net.GND', AGND: 'net.ANALOG', OUT: 'net.OUT' }} />
      <resistor name="R1" resistance="1k" footprint="0402" connections={{ pin1: 'net.Gnd' }} />
      <trace from="net.OUT" to="net.Out" />
    </board>
  )`);
  const ports = new Map(
    elementsOf(handle.circuitJson, 'source_port').map((port) => [port['source_port_id'], port]),
  );
  const pins = elementsOf(handle.circuitJson, 'source_trace').flatMap((trace) => {
    // The trace from net.OUT to net.Out touches no port, so it has no id here and is left out. The
    // part and the net are read from the display name.
    const [id] = trace['connected_source_port_ids'] as string[];
    const [, part, net] = /^\.(\w+) .* to (.*)/.exec(String(trace['display_name'])) ?? [];
    return id ? [`${part} ${ports.get(id)!['pin_number']} ${net}`] : [];
  });
  // Pin 4 of U1 is connected though the circuit wrote GND once. Pin 5 isn't in the list, since Y
  // is no supply and only its first pin gets the connection.
  expect(pins.toSorted()).toEqual([
    'R1 1 net.Gnd',
    'U1 1 net.GND',
    'U1 2 net.OUT',
    'U1 4 net.GND',
    'U1 7 net.OTHER',
    'U1 8 net.VCC',
    'U2 1 net.GND',
    'U2 4 net.ANALOG',
    'U2 5 net.OUT',
  ]);
  // Pin 6 of U2 is joined to pin 5 inside the chip, so OUT gives no warning. The nets OUT and Out
  // differ in case as GND and Gnd do, but a trace connects them.
  expect(problems.filter((problem) => /several pins|The nets/.test(problem))).toEqual([
    expect.stringMatching(/U1 has several pins named Y, and only pin 2 is connected.*: 5\.$/),
    expect.stringContaining("The nets GND and Gnd aren't connected"),
  ]);
});

test('a net may be called as a part or its copper is, but not as a trace, and no two holes', async () => {
  const { handle, problems } = await evaluate(`() => (
    <board width="30mm" height="20mm">
      <pushbutton name="SW1" footprint="pushbutton" connections={{ pin1: 'net.R1', pin3: 'net.C1' }} />
      <resistor name="R1" resistance="1k" footprint="0603" pcbX={-10} connections={{ pin1: 'net.R1' }} />
      <resistor name="R2" resistance="1k" footprint="0603" pcbX={10} connections={{ pin1: 'net.C1' }} />
      <trace name="JOIN" from="R1.pin2" to=".R2 > .pin2" />
      <net name="JOIN" />
      <net name="GND" />
      <copperpour name="GND" layer="bottom" connectsTo="net.GND" />
      <hole name="H1" diameter="2mm" pcbX={-10} pcbY={6} />
      <hole name="H1" diameter="2mm" pcbX={10} pcbY={6} />
    </board>
  )`);
  // The nets R1 and C1 share names with a part or stand alone, and GND names both a net and its
  // copper, which is allowed. A trace and a net called JOIN can't be told apart, and neither can
  // two holes called H1.
  expect(problems.filter((problem) => problem.startsWith('error'))).toEqual([
    expect.stringContaining('name "JOIN"'),
    expect.stringContaining('name "H1"'),
  ]);
  // Three traces are due: from SW1 to R1, from SW1 to R2, and JOIN between the resistors. The
  // errors about names don't keep the board from being routed.
  expect(elementsOf(handle.circuitJson, 'pcb_trace')).toHaveLength(3);
});

test('pins of a plug that share a pad are told to be connected both', async () => {
  const problemsWith = async (connections: string) => {
    const { problems } = await evaluate(`() => (
      <board width="30mm" height="20mm">
        <connector name="J1" connections={{ ${connections} }}
          footprint="kicad:Connector_USB/USB_C_Receptacle_GCT_USB4105-xx-A_16P_TopMnt_Horizontal" />
        <resistor name="R1" resistance="1k" footprint="0603" pcbX={-10}
          connections={{ pin1: 'net.GND', pin2: 'net.VBUS' }} />
      </board>
    )`);
    return problems.filter((problem) => problem.startsWith('error'));
  };
  // On this plug a pad serves two pins, such as A1 and B12. The first set names one pin of each
  // shared pad, and the second set the partners of the same pads with the same nets.
  const oneOfEach = "A1: 'net.GND', B1: 'net.GND', A4: 'net.VBUS', B4: 'net.VBUS'";
  const others = "A12: 'net.GND', B12: 'net.GND', A9: 'net.VBUS', B9: 'net.VBUS'";
  const [first] = await problemsWith(oneOfEach);
  // Only the first error is looked at, as it has to give the cause. Once both pins of each pad
  // have the same net, no error may be left.
  expect(first).toContain('A1 and B12 of J1 lie at the same place');
  expect(await problemsWith(`${oneOfEach}, ${others}`)).toEqual([]);
});

test('pads at one place that belong to no pin are told as the compiler tells them', async () => {
  // Two equal pads at one place without portHints. With no pin to name, the message about shared
  // pads would have nothing to say, so the compiler's own wording has to stay.
  const pad = '<smtpad shape="rect" width="1mm" height="1mm" pcbX={0} pcbY={0} />';
  const { problems } = await evaluate(`() => <board width="9mm" height="9mm">${pad}${pad}</board>`);
  expect(problems).toContainEqual(expect.stringContaining('are too close'));
  expect(problems).not.toContainEqual(expect.stringContaining('at the same place'));
});

test('headers for cables are told a footprint that counts from side to side, and sockets its mirror', async () => {
  const { problems } = await evaluate(`() => (
    <board width="90mm" height="20mm">
      <pinheader name="J1" pinCount={6} doubleRow pcbX={-30} />
      <pinheader name="J2" pinCount={6} doubleRow gender="female" />
      <pinheader name="J3" pinCount={6} footprint="pinrow6_p2mm_rows2_pinnumbering(columnmajor)" pcbX={30} />
    </board>
  )`);
  // Six pins counted from side to side make three rows of two, hence rows3 with rowmajor. The
  // female J2 gets two rows with columnmajor instead. J3 keeps its pitch of 2 mm in the footprint
  // that is proposed.
  expect(problems.flatMap((problem) => / counts its .*"(.*)"/.exec(problem)?.[1] ?? [])).toEqual([
    'pinrow6_rows3_pinnumbering(rowmajor)',
    'pinrow6_rows2_pinnumbering(columnmajor)',
    'pinrow6_p2mm_rows3_pinnumbering(rowmajor)',
  ]);
});

test('pins that the board has no pad for are told, and crystals with a case have both ends', async () => {
  const { handle, problems } = await evaluate(`() => (
    <board width="30mm" height="20mm">
      <chip name="U1" footprint="soic8" pinLabels={{ pin8: 'VCC', pin9: 'GND', pin10: 'NC' }}
        connections={{ VCC: 'net.VCC', GND: 'net.GND' }} />
      <capacitor name="C1" capacitance="1uF" footprint="0603" pcbX={8}
        connections={{ pin1: 'net.VCC', pin2: 'net.GND' }} />
      <capacitor name="C2" capacitance="1uF" footprint="0603" pcbX={8} pcbY={4}
        connections={{ pin1: 'net.VCC', pin2: 'net.GND' }} />
      <crystal name="X1" frequency="16MHz" loadCapacitance="18pF" pcbX={-8}
        footprint="kicad:Crystal/Crystal_SMD_3225-4Pin_3.2x2.5mm" />
      <diode name="D1" pcbY={-6} pinLabels={{ pin1: 'cathode', pin2: 'anode' }} footprint={
        <footprint><smtpad shape="rect" width="1mm" height="1mm" portHints={['K']} /></footprint>
      } connections={{ cathode: 'net.VCC' }} />
      <resistor name="R1" resistance="1k" pcbY={6} footprint={
        <footprint><smtpad shape="rect" width="1mm" height="1mm" portHints={[undefined]} /></footprint>
      } />
    </board>
  )`);
  const told = /has no pad|Could not create smtpad/;
  // A soic8 ends at pin 8. Pin 9 is connected and therefore told, while pin 10 is called NC, has
  // no connection, and is passed over. The only pad of D1 is called K, which isn't matched to the
  // label cathode.
  expect(problems.filter((problem) => told.test(problem))).toEqual([
    expect.stringMatching(/^error: U1 has no pad for GND \(pin 9\), so nothing connects it/),
    expect.stringMatching(/^error: D1 has no pad for cathode \(pin 1\), so nothing connects it.$/),
    expect.stringContaining('portHints'),
  ]);
  // The second end of the crystal is found by its hint X2. It has to be pin 3, since pins 2 and 4
  // of such a housing belong to the case and not to the crystal.
  const end = elementsOf(handle.circuitJson, 'source_port').find(
    ({ port_hints: hints }) => Array.isArray(hints) && hints.includes('X2'),
  );
  expect(end).toMatchObject({ pin_number: 3 });
});

test('a potentiometer is drawn with all that it is connected to', async () => {
  const pads = [1, 2, 3].map(
    (pin) => `<platedhole shape="circle" holeDiameter="1mm" outerDiameter="2mm"
      pcbX={${pin * 2.5}} portHints={['pin${pin}']} />`,
  );
  // Once with a named footprint and once with pads drawn by the circuit. Pin 3 is connected by a
  // trace and not among the connections, so a symbol built from the connections alone would lack
  // it.
  for (const footprint of ['"pinrow3"', `{<footprint>${pads.join('')}</footprint>}`]) {
    const { handle } = await evaluate(`() => (
      <board width="20mm" height="20mm" routingDisabled>
        <potentiometer name="RV1" maxResistance="10k" footprint=${footprint}
          connections={{ pin1: 'net.VCC', pin2: 'net.LEVEL' }} />
        <trace from=".RV1 > .pin3" to="net.GND" />
      </board>
    )`);
    const sides = elementsOf(handle.circuitJson, 'schematic_port').map((port) => [
      port['pin_number'],
      port['facing_direction'],
    ]);
    // The ends face left and right and the wiper, pin 2, faces down. The comparison of whole
    // objects also proves that the symbol has three ports and no more.
    expect(Object.fromEntries(sides)).toEqual({ 1: 'left', 2: 'down', 3: 'right' });
  }
});

test('only connectors that take their cable from the side are told to face the edge', async () => {
  const { problems } = await evaluate(`() => (
    <board width="60mm" height="40mm" routingDisabled>
      <connector name="J1" footprint="jst3_ph" pcbX={-25} pcbRotation={90} />
      <connector name="J2" footprint="kicad:Connector_JST/JST_PH_B2B-PH-K_1x02_P2.00mm_Vertical" pcbY={15} />
      <connector name="J3" footprint="kicad:Connector_JST/JST_PH_S2B-PH-K_1x02_P2.00mm_Horizontal" pcbY={-15} />
      <connector name="J4" footprint="kicad:Connector_JST/JST_PH_S2B-PH-K_1x02_P2.00mm_Horizontal" pcbX={25} />
      <connector name="J5" footprint="jst_ph_2" pcbX={-25} pcbY={10} pcbRotation={90} />
    </board>
  )`);
  const told = problems.filter((problem) => problem.includes('accessible from the board edge'));
  // J3 and J4 have the same footprint and the same turn, but J3 lies near the lower edge and J4
  // near the right one, so only J4 faces the wrong way. J2 takes its cable from above, and J1 and
  // J5 have footprints that don't call for an edge.
  expect(told).toEqual([expect.stringContaining('J4 is inferred')]);
});

test('parts have the values that people write, and those that the compiler misreads are told', async () => {
  // Texts with the ohms that they mean. The comma counts as a decimal point, and a letter may
  // stand in its place, so 4k7 is 4700 and R47 is 0.47. JavaScript lists the key '0' first, which
  // does no harm, as keys and values share that order.
  const values = {
    '4k7': 4700,
    '4,7k': 4700,
    '0,047k': 47,
    '2R2Ω': 2.2,
    R47: 0.47,
    '10k\u2126': 10_000, // the sign for ohms, and not the Greek letter
    '4.7 kOhm': 4700,
    '100R': 100,
    '+5k': 5000,
    '0': 0,
  };
  // Texts that must not be guessed at. '1,000' could be one or a thousand, unlike '0,047k' above.
  const misread = ['1k 5%', '1,000', '1e3', 'ten', '1meg', '4.7kohms'];
  // The ten readable values become R0 to R9 and the six others R10 to R15. The last capacitor has
  // no name, which tries the wording for such a part.
  const { handle, problems } = await evaluate(`() => (
    <group>
      ${[...Object.keys(values), ...misread]
        .map((value, index) => `<resistor name="R${index}" resistance="${value}" />`)
        .join('')}
      <capacitor name="C1" capacitance="4u7" />
      <capacitor name="C2" capacitance="0,1µF 50V" />
      <capacitor name="C3" capacitance="104" />
      <capacitor name="C4" capacitance="10uF 16V" maxVoltageRating={10} />
      <crystal name="X1" frequency={16} loadCapacitance="18pF" />
      <voltagesource name="V1" frequency={60} />
      <fuse name="F1" currentRating="0,5A" voltageRating="1V5" />
      <fuse name="F2" currentRating="T500mA" />
      <capacitor capacitance="100nf" />
    </group>
  )`);
  const parts = elementsOf(handle.circuitJson, 'source_component');
  const resistances = new Map(parts.map(({ name, resistance }) => [name, resistance]));
  expect(Object.keys(values).map((_, index) => resistances.get(`R${index}`))).toEqual(
    Object.values(values),
  );
  const partOf = (name: string) => parts.find((part) => part['name'] === name);
  expect(partOf('C1')).toMatchObject({ capacitance: 4.7e-6 });
  // The 50 V within the text become the rating of C2. C4 has 16 V in its text and 10 as a
  // property, and there the property wins.
  expect(partOf('C2')).toMatchObject({ capacitance: 1e-7, max_voltage_rating: 50 });
  expect(partOf('C4')).toMatchObject({ capacitance: 1e-5, max_voltage_rating: 10 });
  // A bare 104 can be read, as a number of farads, so it is no misread text. The size gives it
  // away and is told instead.
  expect(problems).toContainEqual(expect.stringContaining('C3 has a capacitance of 104 F'));
  // A bare 16 is taken as hertz. That is far too slow for a crystal, while 60 Hz is usual for the
  // voltage source V1, which isn't mentioned.
  expect(problems.filter((problem) => problem.includes('has a frequency'))).toEqual([
    expect.stringContaining('X1 has a frequency of 16 Hz'),
  ]);
  expect(partOf('F1')).toMatchObject({ current_rating_amps: 0.5, voltage_rating_volts: 1.5 });
  // Texts that can't be read are told in the order of the parts: first the resistors, then the
  // fuse, then the capacitor with a small f.
  expect(
    problems.flatMap((problem) => /^warning: .* can't be read: "(.*?)"/.exec(problem)?.[1] ?? []),
  ).toEqual([...misread, 'T500mA', '100nf']);
  expect(problems).toContainEqual(expect.stringContaining('A part has a capacitance that can'));
});

test('lengths are as long as people write them, and those that can’t be read are told', async () => {
  // Each text has its length in millimetres, with an inch as 25.4: -1/4in is -6.35 and 1 1/2 in is
  // 38.1. '5 Mm' counts as millimetres, and a number without a unit does, too.
  const lengths = {
    '12,5mm': 12.5,
    '-1/4in': -6.35,
    '1 1/2 in': 38.1,
    '½"': 12.7,
    '0.5 inches': 12.7,
    '100thou': 2.54,
    '5 Mm': 5,
    '.5': 0.5,
    '0,254mm': 0.254,
    '0.25in': 6.35,
  };
  const misread = ['5mm wide', '1,000mm', '5%'];
  // The texts are passed on as JSON strings within braces, so that the inch sign among them
  // doesn't end the attribute.
  const { handle, problems } = await evaluate(`() => (
    <board width="0,2m" outline={[{ x: '-4"', y: -9 }, { x: '4"', y: -9 }, { x: 0, y: 50 }]}>
      ${[...Object.keys(lengths), ...misread]
        .map((length) => `<hole diameter="1mm" pcbX={${JSON.stringify(length)}} />`)
        .join('')}
      <silkscreentext text='5"' pcbY="1cm" />
      <crystal frequency="16MHz" loadCapacitance="18pF" footprint="hc49" />
      <voltagesource frequency="1kHz" pulseWidth="10ms" />
      <led wavelength="460-470nm" footprint="0603" />
    </board>
  )`);
  const holes = elementsOf(handle.circuitJson, 'pcb_hole').map(({ x }) => x);
  // The three lengths that can't be read still give holes, which stand last and are cut off here.
  // Conversions from inches aren't exact, hence the comparison with some play.
  expect(holes.slice(0, -misread.length)).toEqual(
    Object.values(lengths).map((length) => expect.closeTo(length)),
  );
  expect(elementsOf(handle.circuitJson, 'pcb_board')).toMatchObject([
    { outline: [{ x: expect.closeTo(-101.6) }, { x: expect.closeTo(101.6) }, { x: 0 }] },
  ]);
  const texts = elementsOf(handle.circuitJson, 'pcb_silkscreen_text').map(({ text }) => text);
  // The text to be printed looks like a length of five inches but is no length, so it has to stay
  // as written.
  expect(texts).toContain('5"');
  // The list holds the misread lengths and nothing else, so the times, frequencies and the range
  // of wavelengths in the same circuit must not be taken for lengths.
  expect(
    problems.flatMap(
      (problem) => /^warning: .* that can't be read: "(.*?)"/.exec(problem)?.[1] ?? [],
    ),
  ).toEqual(misread);
  expect(problems.join()).not.toContain('expression="0.25in"');
});

test('letters that a board house would leave out are told', async () => {
  const { problems } = await evaluate(`() => (
    <board width="60mm" height="20mm">
      <silkscreentext text="Tür 5% ü" />
      <silkscreentext text="Door 5/2" pcbY={5} />
    </board>
  )`);
  // The ü occurs twice in the text and is named once. The second text has a slash, which can be
  // printed, and gives no warning.
  expect(problems).toEqual([
    expect.stringContaining('"Tür 5% ü" is printed on the board without "ü", "%".'),
  ]);
});

const bodies = ['to252', 'to220_2'];
test.for(bodies)('a diode in a "%s" is printed as other parts are there', async (footprint) => {
  const { handle } = await evaluate(`() => (
    <board width="60mm" height="20mm">
      <diode name="D1" footprint="${footprint}" pcbX={-15} />
      <chip name="U1" footprint="${footprint}" pcbX={15} />
    </board>
  )`);
  // Gives the printed lines around one part, with places counted from its middle and rounded to
  // tenths, so that two parts at different places can be compared. With the parts at -15 and 15, a
  // reach of 15 mm splits the board at 0.
  const linesAt = (middle: number) =>
    elementsOf(handle.circuitJson, 'pcb_silkscreen_path')
      .map(({ route }) => pointsOf(route))
      .filter(([start]) => Math.abs(start!.x - middle) < 15)
      .map((route) => route.map(({ x, y }) => `${(x - middle).toFixed(1)} ${y.toFixed(1)}`).join());
  // The diode may have lines beyond those of the chip, such as a mark of its own, but none of the
  // chip's may be missing.
  expect(linesAt(-15)).toEqual(expect.arrayContaining(linesAt(15)));
});

test('holes along which the boards of a panel are broken apart are as they should be', async () => {
  const { handle, problems, draw } = await evaluate(`() => (
    <panel layoutMode="grid" panelizationMethod="tab-routing">
      <board width="20mm" height="15mm" thickness="0.8mm"><hole diameter="1mm" pcbX={9.4} /></board>
      <board width="20mm" height="15mm" />
    </panel>
  )`);
  expect(elementsOf(handle.circuitJson, 'pcb_hole').length).toBeGreaterThan(10);
  // The one hole that is told belongs to the first board and leaves 10 - 9.4 - 0.5 = 0.1 mm. The
  // holes along the tabs lie at the edges on purpose and stay silent.
  expect(problems.filter((problem) => problem.includes('The hole at'))).toHaveLength(1);

  // The converter's plate has none of these holes.
  const scene = await readGltfDocument((await draw('board')).content as Uint8Array);
  const plates = scene
    .getRoot()
    .listNodes()
    .filter((node) => node.getMesh());
  const [panel] = elementsOf(handle.circuitJson, 'pcb_panel');
  // The scene is in metres with y up, so x and z span the plate, and a thousand turns them into
  // whole millimetres.
  const sizes = plates.map((node) => {
    const { min, max } = getBounds(node);
    return [max[0] - min[0], max[2] - min[2]].map((meters) => Math.round(meters * 1000));
  });
  // One size in the list means that a single mesh is left, as large as the panel, and not a plate
  // for each board beside it.
  expect(sizes).toEqual([
    [panel!['width'], panel!['height']].map((size) => Math.round(Number(size))),
  ]);
});

test('a footprint that the circuit imports from a file is told to be missing by its name', async () => {
  // The name within the file differs from the file's own name, key.kicad_mod. The message has to
  // give the first, with the prefix "file:" that marks an imported footprint.
  const kernel = await startKernel<TscircuitHandle>(tscircuit(), {
    'key.kicad_mod': '(footprint "SW_Key_1.00u" (layer "F.Cu"))',
    'a.circuit.tsx': `
      import key from './key.kicad_mod';
      export default () => <board width="20mm" height="20mm"><pushbutton name="S1" footprint={key} /></board>;`,
  });
  const { circuitJson } = await kernel.evaluate('a.circuit.tsx');
  expect(elementsOf(circuitJson, 'external_footprint_load_error')).toMatchObject([
    { message: expect.stringMatching(/"file:SW_Key_1\.00u": Qiv reads no footprint files\./) },
  ]);
});

test('tells where holes belong over lights and buttons that are placed by their first leg', async () => {
  const { problems } = await evaluate(`() => (
    <board width="40mm" height="30mm" routingDisabled>
      <led name="D1" color="red" footprint="kicad:LED_THT/LED_D5.0mm" pcbX={5} pcbRotation={90} />
      <pushbutton name="S1" footprint="kicad:Button_Switch_THT/SW_PUSH_6mm" pcbX={-10} />
      <pushbutton name="S2" footprint="pushbutton" pcbX={-10} pcbY={9} />
      <led name="D2" color="red" footprint="0805" pcbX={12} />
      <led name="D3" footprint="kicad:LED_THT/LED_D5.0mm" pcbX={12} pcbY={9} pcbPositionAnchor="center" />
      <led name="D4" pcbX={12} pcbY={-9} footprint={
        <footprint>
          <smtpad shape="rect" width="1mm" height="1mm" pcbX={1} portHints={['1']} />
          <smtpad shape="rect" width="1mm" height="1mm" pcbX={3} portHints={['2']} />
        </footprint>
      } />
    </board>
  )`);
  // D1 is turned by 90 degrees, so half of its leg spacing of 2.54 mm goes to y: 1.27. The middle
  // of S1 lies 3.25 mm right of its first leg and 2.25 below. S2 is placed by its middle, D3 asks
  // for that, and D2 and D4 have no legs in holes.
  expect(problems.filter((problem) => problem.includes('first leg'))).toEqual([
    'warning: These parts are placed by their first leg. A case needs its holes over their middles: D1 at 5, 1.27; S1 at -6.75, -2.25. With pcbPositionAnchor="center", pcbX and pcbY place the middle.',
  ]);
});

test('tells the middle of a key whose legs are at one side, if its footprint tells that, and of no lying LED', async () => {
  // The room is text that goes into the key's footprint, so the same key can be tried with and
  // without an area that is kept free. The light has its area 5 mm beside its legs, as a light has
  // that lies on the board.
  const evaluateKey = (room: string) =>
    evaluate(`() => (
      <board width="40mm" height="30mm" routingDisabled>
        <pushbutton name="S1" pcbRotation={90} footprint={
          <footprint>
            <platedhole shape="circle" holeDiameter="1.5mm" outerDiameter="2.2mm" portHints={['1']} />
            <platedhole shape="circle" holeDiameter="1.5mm" outerDiameter="2.2mm" portHints={['2']} pcbX={-6.35} pcbY={-2.54} />
            <hole diameter="4mm" pcbX={-2.54} pcbY={-5.08} />
            ${room}
          </footprint>
        } />
        <led name="D1" pcbX={-10} footprint={
          <footprint>
            <platedhole shape="circle" holeDiameter="0.9mm" outerDiameter="1.8mm" portHints={['1']} />
            <platedhole shape="circle" holeDiameter="0.9mm" outerDiameter="1.8mm" portHints={['2']} pcbX={2.54} />
            <courtyardrect width="6.5mm" height="12mm" pcbX={1.27} pcbY={5} />
          </footprint>
        } />
      </board>
    )`);
  const room = '<courtyardrect width="14mm" height="13mm" pcbX={-2.54} pcbY={-5.08} />';
  const [told, untold] = await Promise.all([room, ''].map(evaluateKey));
  // The area's middle is -2.54, -5.08 before the turn, and 90 degrees to the left make it 5.08,
  // -2.54. It isn't the middle of legs and holes, so the message must end without the advice about
  // pcbPositionAnchor.
  expect(told!.problems.filter((problem) => problem.includes('first leg'))).toEqual([
    'warning: These parts are placed by their first leg. A case needs its holes over their middles: S1 at 5.08, -2.54.',
  ]);
  // Without the area, a hole beside the legs leaves the middle unknown, and then nothing is told
  // rather than a wrong place.
  expect(untold!.problems.join()).not.toContain('first leg');
});

// Angles count to the left and lie between 0 and 360: 90 clockwise is 270, and 22.625 clockwise is
// 360 - 22.625 = 337.375. Texts come in quotes and a number in braces, as they stand in an
// attribute.
test.each([
  ['"90deg cw"', 270],
  ['"1.5708rad"', 90],
  ['"22.625deg"', 22.625],
  ['"22.625deg cw"', 337.375],
  ['{-90}', 270],
])('a part that is turned by %s stands at %i°, as its holes do', async (rotation, degrees) => {
  const { handle } = await evaluate(`() => (
    <board width="30mm" height="30mm" routingDisabled>
      <resistor name="R1" resistance="1k" footprint="0402" pcbRotation=${rotation} />
      <hole shape="pill" width="4mm" height="2mm" pcbX={-10} pcbRotation=${rotation} />
    </board>
  )`);
  const [part] = elementsOf(handle.circuitJson, 'pcb_component');
  // The part and the long hole take the same text and must agree, or a slot would stand askew
  // beside its part.
  expect(part!['rotation']).toBeCloseTo(degrees, 4);
  const [hole] = elementsOf(handle.circuitJson, 'pcb_hole');
  expect(hole!['ccw_rotation']).toBeCloseTo(degrees, 4);
});

test('a long hole with round ends is turned by any angle', async () => {
  const { handle } = await evaluate(`() => (
    <board width="30mm" height="30mm" routingDisabled>
      <hole shape="oval" width="4mm" height="2mm" pcbRotation={30} />
    </board>
  )`);
  const [hole] = elementsOf(handle.circuitJson, 'pcb_hole');
  // The size stays as it was written, and the angle is kept apart from it. Swapping width and
  // height would do for quarter turns only.
  expect(hole).toMatchObject({ hole_width: 4, hole_height: 2 });
  expect(hole!['ccw_rotation']).toBeCloseTo(30);
});

test('holes with corners turn with their part', async () => {
  const { handle } = await evaluate(`() => (
    <board width="60mm" height="30mm" routingDisabled>
      <hole shape="rect" width="4mm" height="2mm" pcbX={-20} />
      <hole shape="rect" width="4mm" height="2mm" pcbX={-10} pcbRotation={90} />
      <chip name="U1" pcbRotation={270} footprint={
        <footprint>
          <smtpad shape="rect" width="1mm" height="1mm" portHints={['1']} />
          <hole shape="rect" width="4mm" height="2mm" pcbX={5} />
        </footprint>
      } />
      <chip name="U2" pcbX={15} layer="bottom" footprint={
        <footprint>
          <smtpad shape="rect" width="1mm" height="1mm" portHints={['1']} />
          <hole shape="rect" width="4mm" height="2mm" pcbX={5} />
        </footprint>
      } />
    </board>
  )`);
  const holes = elementsOf(handle.circuitJson, 'pcb_hole').map(({ x, hole_width, hole_height }) => [
    Math.round(Number(x)) + 0, // no -0
    hole_width,
    hole_height,
  ]);
  // A quarter turn swaps width and height here. U1 is turned by 270 degrees, which brings its hole
  // from x = 5 to x = 0 and makes it upright. U2 lies on the bottom and is mirrored, so its hole
  // is at 15 - 5 = 10 and keeps its size.
  expect(holes.toSorted((a, b) => Number(a[0]) - Number(b[0]))).toEqual([
    [-20, 4, 2],
    [-10, 2, 4],
    [0, 2, 4],
    [10, 4, 2],
  ]);
});
