/*
 * Runs small Python models through the real kernel and examines what comes out: volumes, normals,
 * outlines, sizes, names, mechanisms and warnings. The models are files held in one record, and a
 * test picks its entry by name. Apart from the check of the version, the tests need the prepared
 * library and share one kernel, which is started once and disposed of at the end. Most go from
 * `evaluate` to `render` and read the GLB, in which lengths are in metres and the second axis
 * points upwards.
 */
import { readFileSync } from 'node:fs';
import { readGlbChunks, readGlbJson, type CircleExtras } from '@zorlen/gltf';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { readCadTopology, type ExactBoundsExtras } from '@zorlen/gltf/topology';
import { startKernel } from '@zorlen/module-vm/testing';
import type { PythonModelHandle } from '@zorlen/native-kernels/python-kernel';
import type { KernelRegistration } from '@zorlen/runtime';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { meshVolumeOf } from './fixtures/mesh-volume.ts';
import { canUseLibrary, prepareMilliseconds, useLibrary } from './fixtures/prepared-library.ts';
import { build123d } from './index.ts';

/**
 * The wheel is used twice under one label, and the assembly is nested and moved at two levels.
 * This gives the test of restoring both repeated names and placements to preserve.
 */
const car = `
from build123d import Box, Color, Compound, Cylinder, Location, Pos

wheel = Cylinder(3, 1)
wheel.label, wheel.color = "Wheel", Color("red", 0.5)
axle = Compound(label="Axle", children=[Pos(0, 0, 5) * wheel, Pos(0, 0, -5) * wheel])
axle.location = Location((20, 0, 0), (90, 0, 30))
body = Box(30, 6, 2)
body.label = "Body"
result = Compound(label="Car", children=[axle, body])
result.location = Location((0, 0, 7))
`;

/**
 * The base is a cube of 9 around the origin, so its top lies at 4.5 and its left side at -4.5. The
 * axis runs along that upper edge, where the lid rests. The record holds only texts, numbers,
 * lists and records, so its JSON is a valid Python literal as well.
 */
const hinge = {
  schemaVersion: 1,
  units: { length: 'mm', angle: 'deg' },
  root: 'base',
  links: { base: { shapes: ['Base'] }, lid: { shapes: ['Lid'] } },
  joints: {
    hinge: {
      type: 'revolute',
      parent: 'base',
      child: 'lid',
      axis: [0, 1, 0],
      origin: [-4.5, 0, 4.5],
    },
  },
};
const box = `
from build123d import Box, Pos

hinge = ${JSON.stringify(hinge)}

def main(lid: str = "Lid"):
    return {"Base": Box(9, 9, 9), lid: Pos(0, 0, 5) * Box(9, 9, 1)}
`;
/**
 * The later `main` replaces the one in `box`. It returns two parts named "Lid", which the kernel
 * shows as "Lid" and "Lid 2".
 */
const twoLids = `${box}
def main():
    return [{"Base": Box(9, 9, 9)}, *({"Lid": Pos(0, 0, z) * Box(9, 9, 1)} for z in (5, 7))]`;

/**
 * Entries below that build on `box` append their own `mechanism` or a new `main`, and Python takes
 * the last definition. "sizes/one" is no model but the file that "measured.py" counts.
 */
const models = {
  'car.py': car,
  'ball.py':
    'from build123d import Rot, Sphere\nresult = Rot(10, 20, 30) * (Sphere(40) - Sphere(39))',
  'templates.py':
    'from build123d import Ellipse, Pos\nresult = [Pos(1500 * n) * Ellipse(700, 400) for n in range(10)]',
  'round.py': `
from build123d import Align, Box, Cylinder, Pos, Sphere, Torus
corner = (Align.MIN, Align.MIN, Align.MIN)
result = {
  "Cup": Cylinder(35, 100) - Pos(0, 0, 2) * Cylinder(32, 100),
  "Ball": Pos(100, 0, 0) * Sphere(7),
  "Ring": Pos(0, 100, 0) * Torus(30, 4),
  "Box": Box(3, 4, 5, align=corner)}`,
  'by-variable.py': `${box}\nmechanism = hinge`,
  'by-function.py': `${box}\ndef mechanism(lid):\n  return {**hinge, "links": {**hinge["links"], "lid": {"shapes": [lid]}}}`,
  'one-of-two.py': `${twoLids}\nmechanism = hinge`,
  'both.py': `${twoLids}\nmechanism = {**hinge, "links": {**hinge["links"], "lid": {"shapes": ["Lid", "Lid 2"]}}}`,
  'alone.py': `${box}\nmechanism = hinge\ndef main(): return {"Lid": Box(9, 9, 1)}`,
  'failing.py': `${box}\ndef mechanism():\n  return hinge["motor"]`,
  'other-function.py': `${box}\ndef mechanism(angle):\n  return Box(1, 1, angle)`,
  'unfit.py': `${box}\nmechanism = {**hinge, "links": {"base": {"shapes": ["Wheel"]}}}`,
  'intent.py': `${box}\ndef main(): return {"shapes": Box(1, 1, 1), "mechanismIntent": {
    "connections": {"hinge": {"playbackCoordinates": {"angle": "hinge"}}},
    "couplings": [{"driver": "hinge", "follower": "door", "ratio": 2}]}}`,
  'ribs.py': `
from build123d import Circle, Rectangle, extrude
ribs = Rectangle(14, 0.5) + Rectangle(0.5, 14) + Circle(2.755) - Circle(2.75)
result = extrude(ribs, 1)`,
  'crossed.py': `
from build123d import Box, Face, Wire, extrude
around = Wire.make_polygon([(0, 0), (8, 0), (8, 8), (0, 8)])
eye = Wire.make_polygon([(5, 3), (10, 3), (10, 5), (5, 5)]) # reaches out of it, as in the letters of some fonts
plate, letter = Box(30, 30, 3), extrude(Face(around, [eye]), 5)
result = {"Raised": plate + letter, "Engraved": plate - letter, "Plate": plate, "Sheets": plate.faces()[:5]}`,
  'drilled.py': `
from build123d import Circle, Plane, Pos, Rectangle, extrude, fillet
plate = Rectangle(40, 20)
plate = fillet(plate.vertices(), 3) - Pos(10, 5) * Circle(0.6)
result = {"Standing": Pos(0, 0, 7) * Plane.XZ.location * plate, "Solid": extrude(plate, 3)}`,
  'measured.py':
    'from build123d import Box\nfrom os import listdir\nresult = Box(1, 2, len(listdir("sizes")))',
  'sizes/one': '1',
  'mesh.py': `
from build123d import Box, export_stl, import_stl
export_stl(Box(1, 2, 3), "box.stl")
result = import_stl("box.stl")`,
};

// Needs no Python, since it only compares the registered version with the pin in the lock.
test('another version of the library is another kernel, which shows no pictures of the last one', () => {
  const lock = readFileSync(new URL('../library.lock', import.meta.url), 'utf8');
  const [, version] = /^build123d==([\d.]+)/m.exec(lock)!;
  const [registration] = build123d().capabilities.kernels as readonly KernelRegistration[];
  expect(registration!.version).toMatch(new RegExp(`\\+${version}$`));
});

type Kernel = Awaited<ReturnType<typeof start>>;
const start = () => startKernel<PythonModelHandle>(build123d(), models);

describe.runIf(canUseLibrary)('a Python model', () => {
  let kernel: Kernel;
  // Preparing the library may take far longer than a usual test, hence the timeout of its own.
  beforeAll(async () => {
    await useLibrary();
    kernel = await start();
  }, prepareMilliseconds);
  // The kernel is undefined if preparing failed, and disposing must not hide that first error.
  afterAll(() => kernel?.dispose());

  const content = { includeEdges: true, includeTopology: true };
  // Asks for edges and topology each time, as the mechanism is read from the topology.
  const glbOf = async (handle: PythonModelHandle, by = kernel, options = {}) =>
    (await by.render(handle, { content, options })).content as Uint8Array;

  test.each([
    ['ball.py', 'medium', (4 / 3) * Math.PI * (40 ** 3 - 39 ** 3)],
    // With the first tolerance that is tried, OpenCascade fills the circle between the ribs.
    ['ribs.py', { linearTolerance: 0.036, angularTolerance: 20 }, 8.584],
  ])('has walls as thick as they are: %s', async (entry, tessellation, exact) => {
    const glb = await glbOf(await kernel.evaluate(entry), kernel, { tessellation });
    // The ball's wall is 1 thick and holds about 19608. A ratio within 0.005 of 1 therefore allows
    // an error of some 98. Were the circle between the ribs filled, about 23.8 would join the
    // 8.584 and the ratio would be nearly 3.8.
    expect(meshVolumeOf(glb) / exact).toBeCloseTo(1, 2);
  });

  /** The corners and normals of the first part, in millimetres and with the second one upwards. */
  const readVertices = async (glb: Uint8Array) => {
    // Takes the first primitive of the first mesh only, so a model with several parts is judged by
    // its first one.
    const [mesh] = (await readGltfDocument(glb)).getRoot().listMeshes();
    const [surface] = mesh!.listPrimitives();
    const [positions, normals] = ['POSITION', 'NORMAL'].map((name) => {
      const accessor = surface!.getAttribute(name)!;
      return Array.from({ length: accessor.getCount() }, (_, at) => accessor.getElement(at, []));
    });
    return {
      positions: positions!.map((point) => point.map((part) => 1000 * part)),
      normals: normals!,
    };
  };

  test('has the highlights of its exact surfaces', async () => {
    const { positions, normals } = await readVertices(
      await glbOf(await kernel.evaluate('ball.py')),
    );
    const misplaced = positions.filter((point, at) => {
      const radius = Math.hypot(...point);
      // The model has two spheres, of radius 40 and 39, and 39.5 tells their points apart. Normals
      // of the outer one point away from the centre; those of the cavity point towards it, out of
      // the material.
      const outwards = radius > 39.5 ? 1 : -1;
      return (
        Math.hypot(...point.map((part, axis) => (outwards * part) / radius - normals[at]![axis]!)) >
        1e-4
      );
    });
    // Without enough points, the empty list expected next would prove nothing.
    expect(positions.length).toBeGreaterThan(500);
    expect(misplaced).toEqual([]);
  });

  test('has outlines that are as exact in a row of templates as alone', async () => {
    const handle = await kernel.evaluate('templates.py');
    const { positions } = await readVertices(await glbOf(handle, kernel, { tessellation: 'high' }));
    // Dividing by the half axes turns the ellipse into a unit circle, so each point has one angle.
    // Sorting puts neighbours side by side. This works because the first template is centred on
    // the origin.
    const turns = positions
      .map(([x, , z]) => Math.atan2(z! / 400, x! / 700))
      .toSorted((a, b) => a - b);
    // After the last point comes the first one again, a full turn later, which closes the outline.
    const steps = turns.map((turn, at) => (turns[at + 1] ?? turns[0]! + 2 * Math.PI) - turn);
    // So far the middle of a straight piece is from the ellipse at most.
    expect(700 * (1 - Math.cos(Math.max(...steps) / 2))).toBeLessThan(0.02);
  });

  test('tells the true size of round parts, whose triangles end short of it', async () => {
    const { meshes } = readGlbJson(await glbOf(await kernel.evaluate('round.py')));
    // The cup has a radius of 35 and a height of 100, hence 70, 100, 70. The ring reaches 30 + 4
    // from its centre, hence 68 across and 8 high. The box tells no exact bounds, as its triangles
    // already reach its corners.
    const sizes = meshes!.map(({ primitives }) => {
      const { qivExactBounds: exact } = primitives[0]!.extras as Partial<ExactBoundsExtras>;
      return exact?.max.map((end, axis) => Number(((end - exact.min[axis]!) * 1000).toFixed(4)));
    });
    // Lengths are in metres there, and the second one is the height.
    expect(sizes).toEqual([[70, 100, 70], [14, 14, 14], [68, 8, 68], undefined]);
  });

  test('tells the round holes of sheets, which a router drills', async () => {
    const { meshes } = readGlbJson(await glbOf(await kernel.evaluate('drilled.py')));
    // The hole lies at 10, 5 in the plate, which stands upright and is raised by 7, so its centre
    // is at height 12. Its radius of 0.6 puts the second point at 10.6. The rounded corners are no
    // whole circles and don't appear, and neither does the hole of the solid.
    const circles = meshes!.map(({ primitives: [surface] }) => {
      const { qivCircles } = surface!.extras as Partial<CircleExtras>;
      return qivCircles?.map((circle) =>
        circle.map((metres) => Number((metres * 1000).toFixed(4))),
      );
    });
    // The second number is the height there.
    expect(circles).toEqual([[[10, 12, 0, 10.6, 12, 0]], undefined]);
  });

  test('has sharp edges where it comes from an STL file', async () => {
    const { tessellation } = await kernel.render(await kernel.evaluate('mesh.py'));
    // A box has 12 triangles, and each keeps three corners of its own. Shared corners would have
    // one normal for several faces, which would blur the edges.
    expect(tessellation).toMatchObject({ triangles: 12, vertices: 3 * 12 });
  });

  test('tells which of its solids are broken', async () => {
    const handle = await kernel.evaluate('crossed.py');
    // The plain plate and the loose sheets are in the same model but not in this list. Since the
    // lengths must match too, a warning about either would fail the test.
    const told = ['Raised', 'Engraved'].map((name) => ({
      severity: 'warning',
      message: expect.stringContaining(`The shape "${name}" is broken`),
    }));
    expect((await kernel.render(handle)).issues).toMatchObject(told);
    expect((await kernel.export('glb', handle)).issues).toMatchObject(told);
  });

  test('is the same when it comes back in another process', async () => {
    const built = await kernel.evaluate('car.py');
    const kept = await kernel.serialize(built);
    // A second kernel has none of the first one's models in memory, so what it shows must come
    // from the serialized bytes.
    const other = await start();
    try {
      const restored = (await other.restore(kept!))!;
      const glb = await glbOf(restored, other);
      // The view has a flat list of parts with numbered names, while the STEP file below still
      // names the assemblies "Car" and "Axle".
      expect(readGlbJson(glb).nodes).toMatchObject(
        ['Wheel', 'Wheel 2', 'Body'].map((name) => ({ name })),
      );
      const { accessors } = readGlbJson(await glbOf(built)); // with the box around each part
      expect(readGlbJson(glb).accessors).toEqual(accessors);
      const [step] = (await other.export('step', restored)).files;
      for (const name of ['Car', 'Axle', 'Wheel'])
        expect(String(Buffer.from(step!.bytes))).toContain(`'${name}'`);
    } finally {
      await other.dispose();
    }
  });

  test('that lists a folder of which nobody knew is kept only when it is known', async () => {
    // The order counts: the first run fails at the unknown folder, and only the run after it can
    // succeed and be serialized. No earlier test may evaluate this entry on the shared kernel.
    await expect(kernel.evaluate('measured.py')).rejects.toThrow('asks for more files');
    expect(await kernel.serialize(await kernel.evaluate('measured.py'))).toBeDefined();
  });

  // "by-function.py" takes `lid` as a parameter in `mechanism` too, so the name of the part and
  // the link that carries it come from the same value.
  test.each(['by-variable.py', 'by-function.py'])('tells how it moves: %s', async (entry) => {
    const topology = readCadTopology(
      readGlbChunks(await glbOf(await kernel.evaluate(entry, { lid: 'Lid' })))!,
    );
    expect(topology).toMatchObject({ mechanism: { joints: { hinge: { type: 'revolute' } } } });
  });

  test('moves all parts of one name that it lists', async () => {
    const handle = await kernel.evaluate('both.py');
    // The link lists both "Lid" and "Lid 2", so no namesake is left behind and no warning follows.
    const lid = { components: ['component:lid', 'component:lid-2'] };
    const topology = readCadTopology(readGlbChunks(await glbOf(handle))!);
    expect(topology).toMatchObject({ mechanism: { links: { lid } } });
    expect((await kernel.render(handle)).issues).toEqual([]);
  });

  // An empty list expects no warnings at all. That holds for a function called `mechanism` that
  // returns a shape, and for a lid shown without its base.
  test.each([
    ['failing.py', [/mechanism\(\) raised "KeyError: 'motor'"/]],
    ['other-function.py', []],
    ['alone.py', []],
    ['one-of-two.py', [/Of 2 parts named "Lid", link "lid" carries only the first/]],
  ])(
    'is shown and exported, and tells what is odd about its mechanism: %s',
    async (entry, messages) => {
      const handle = await kernel.evaluate(entry);
      const warnings = messages.map((message) => ({
        message: expect.stringMatching(message),
        severity: 'warning',
        code: 'INVALID_ANNOTATION',
      }));
      expect((await kernel.render(handle)).issues).toMatchObject(warnings);
      expect((await kernel.export('step', handle)).issues).toMatchObject(warnings);
    },
  );

  test.each([
    ['unfit.py', 'Mechanism /links/base/shapes/0: No returned shape is named "Wheel".'],
    ['intent.py', 'Mechanism intent /couplings/0'],
  ])('fails for motion that cannot be: %s', async (entry, message) => {
    // Evaluating succeeds even here; the motion is refused only once the model is rendered or
    // exported, and both must tell the same error.
    const handle = await kernel.evaluate(entry);
    const failure = { issues: [{ severity: 'error', message: expect.stringContaining(message) }] };
    await expect(kernel.render(handle)).rejects.toMatchObject(failure);
    await expect(kernel.export('step', handle)).rejects.toMatchObject(failure);
  });
});
