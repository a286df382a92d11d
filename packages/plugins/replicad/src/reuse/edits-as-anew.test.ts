/*
 * Checks that models built one after the other with reuse switched on give what each gives in a
 * build of its own with it off. A model here is a list of statements as text, which modelOf turns
 * into the source of a module. That module runs them in order and writes what each gave, or the
 * message of its error, as JSON into the name of its result, so comparing two results compares the
 * statements too. All the tests hand such lists to expectAsAnew, and differ in what could be mixed
 * up: similar arguments, inputs that are used up, or things that change between two models.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { startEdits } from './fixtures/edited-model.ts';

// The void is needed: Vitest takes a function that beforeAll returns for a cleanup and calls it,
// and a spy is a function.
beforeAll(() => void vi.spyOn(console, 'error').mockReturnValue()); // the library reports refused outlines

/** A model that tells what each of its statements gave. */
const modelOf = (statements: readonly string[]) => `
  import * as replicad from 'replicad';
  import {
    basicFaceExtrusion, compoundShapes, drawCircle, drawRectangle, drawRoundedRectangle, FaceFinder, importSTEP, importSTL, loft,
    makeBaseBox, makeCompound, makeCylinder, makeLine, makeSphere, measureVolume, Plane, revolution, Sketches,
    sketchCircle, sketchFaceOffset, sketchRectangle, topMost, Vector,
  } from 'replicad';
  const box = () => makeBaseBox(10, 12, 14);
  const profile = () => sketchRectangle(5, 3, { plane: 'XZ', origin: [9, 0, 0] });
  const ring = () => drawCircle(8).cut(drawCircle(3)).sketchOnPlane();
  const tell = (value) => {
    if (Array.isArray(value)) return value.map(tell);
    if (value instanceof replicad._3DShape) return [value.faces.length, measureVolume(value), value.boundingBox.bounds];
    if (value instanceof replicad.Shape) return value.boundingBox.bounds;
    if (value instanceof replicad.Sketch) return tell(value.wire);
    return value instanceof replicad.Drawing ? value.toSVGPaths() : String(value);
  };
  const attempt = async (run) => {
    try {
      return await run();
    } catch (error) {
      return error.message;
    }
  };
  export default async () => {
    const told = [];
    for (const statement of [
      ${statements.map((statement) => `() => ${statement},`).join('\n      ')}
    ]) {
      const value = await attempt(statement);
      told.push(await attempt(() => tell(value)));
    }
    return { shape: makeSphere(1), name: JSON.stringify(told) };
  };`;

/** Builds the models one after the other, each twice, and compares them with what each gives by itself. */
async function expectAsAnew(models: readonly (readonly string[])[]) {
  // Started once, outside the loop, so that a later model meets whatever the earlier ones left
  // behind. Started for each source, it would have nothing to mix up, and the comparison would
  // show little.
  const build = await startEdits('on');
  for (const source of models.map(modelOf)) {
    // Started afresh for each source, so that the expected result can't depend on the models
    // before it.
    const { result } = await (await startEdits('off'))(source);
    // The first build of a source, which may still find results of the models before it.
    expect((await build(source)).result).toEqual(result);
    // The same source once more, now after a build that went through the same statements. A result
    // that the first build altered or used up afterwards would differ here.
    expect((await build(source, { again: true })).result).toEqual(result);
  }
}

/**
 * A call and the arguments that it is tried with: 'makeCylinder' and '"3", 4' become the statement
 * makeCylinder("3", 4). Neighbours differ in little, such as 3 and "3", [1, 2] and [2, 1], or an
 * argument that is left out and one that is undefined or {}, so a name that blurs two of them
 * would give one the other's result. An empty text calls without arguments. Arguments that the
 * library refuses are welcome too, as the message is then compared.
 */
const calls: readonly (readonly [call: string, args: readonly string[]])[] = [
  [
    'box().translate',
    ['1, 2, 3', '[1, 2, 3]', '[1, 2]', '1, 2', '', 'null', 'new Vector([3, 2, 1])'],
  ],
  ['box().rotate', ['30', '30, [1, 0, 0]', '30, undefined, "X"', '30, [1, 0, 0], [0, 1, 0]', '-0']],
  [
    'box().mirror',
    ['', '"XZ"', '[0, 0, 1]', 'new Plane([0, 0, 1])', '"XY", 1', '[1, 1, 1], [1, 0, 0]'],
  ],
  ['box().scale', ['2', '2, [1, 1, 1]', '0', '"2"', '']],
  ['box().cutPlane', ['', '"XY", 2', '"XY", 2, "negative"', 'new Plane([0, 0, 3])', '"XY", 20']],
  [
    'box().draft',
    ['5, (f) => f.parallelTo("XZ")', '5, (f) => f.parallelTo("XZ"), new Plane([0, 0, 9])'],
  ],
  ['box().fillet', ['1', '[1, 2]', '[2, 1]', '[1, 2], (e) => e.inDirection("Z")']],
  [
    'makeCylinder',
    ['3, 4', '3, 4, [0, 0, 1]', '3, 4, [0, 0, 1], "X"', '3, 4, undefined, "-X"', '"3", 4'],
  ],
  [
    'makeLine',
    ['[0, 0, 0], [1, 2, 3]', '[0, 0, 0], ["1", 2, 3]', '[0, 0, 0], [1, 2]', '[0, 0, 0], {}'],
  ],
  [
    'profile().extrude',
    ['2', '2, { twistAngle: 20 }', '2, { extrusionDirection: [0, 1, 1] }', '-2', '2, {}'],
  ],
  [
    'drawRoundedRectangle',
    ['9, 9, 2', '9, 9, { rx: 2 }', '9, 9, { ry: 2 }', '9, 9', '9, 9, { rx: 2, ry: 1 }'],
  ],
  [
    'drawRectangle(3, 4).sketchOnPlane',
    ['', '"XY", 2', '"XZ", 2', '"back", 2', 'new Plane([0, 0, 2])'],
  ],
  [
    'drawRectangle(9, 8).fillet',
    ['1', '1, (c) => c.atPoint([4.5, 4])', '1, (c) => c.inBox([0, -9], [9, 9])'],
  ],
  [
    'drawCircle(2).punchHole',
    ['box(), (f) => f.inPlane("XY", 14)', 'box(), box().faces[2], { height: 3 }'],
  ],
];

// All the calls go into one model, so that similar ones already meet within a single build, not
// just from one build to the next.
test('calls that differ a little give what each of them gives', () =>
  expectAsAnew([calls.flatMap(([call, args]) => args.map((given) => `${call}(${given})`))]));

/** "use" does something with the inputs "a" and "b", which are looked at afterwards. */
const inputsOf = (a: string, b: string, use: string) => `(async (a, b) => {
  const given = await attempt(async () => tell(await ${use}));
  return [given, await attempt(() => tell(a)), await attempt(() => tell(b))];
})(${a}, ${b})`;

// Each statement tells three things: what the use gave, then "a" and "b" as they are after it.
// They are looked at one by one, so an input that was deleted gives its message and doesn't hide
// the other. Where there is no second input, "b" is 0 and told as "0". Some uses take the same
// object twice, as in compoundShapes([a, a]) and a.loftWith(a).
test('calls leave and use up the same inputs, also those that fail', () =>
  expectAsAnew([
    [
      inputsOf('box()', '0', 'compoundShapes([a, a])'),
      inputsOf('box()', 'makeSphere(6)', 'makeCompound([a, b])'),
      inputsOf('box()', 'makeSphere(6)', 'a.split("XY", 2).positive.fuse(b)'),
      inputsOf('box().faces[1]', '0', 'sketchFaceOffset(a, -19)'),
      inputsOf('box()', 'box().blobSTEP()', 'importSTEP(b)'),
      inputsOf('box()', 'box().blobSTL()', 'importSTL(b)'),
      inputsOf('profile()', 'sketchCircle(2, { origin: 20 })', 'a.loftWith(b)'),
      inputsOf('profile()', '0', 'a.loftWith(a)'),
      inputsOf('profile()', 'sketchCircle(0.2)', 'a.sweepSketch(() => b)'),
      inputsOf('profile().wire', 'sketchCircle(2, { origin: 20 }).wire', 'loft([a, b])'),
      inputsOf('ring().sketches[0]', 'profile()', 'new Sketches([a, b]).extrude(2)'),
    ],
  ]));

// The first model comes back after the second, so what the second left must not show in it either.
// The pairs are alike but for what a name could miss. The counting callback has the same text in
// both: started at 0 it picks edges[1] in its first run, started at 1 it picks edges[2], and a run
// too many would move on to the next edge. Likewise "z" is 0 in one model and 14 in the other, at
// the bottom and the top of the box, though the callback reads the same. In the last rows a
// drawing or a plane is changed after it was made, so a name from its making alone would no longer
// fit.
test.for([
  [
    'a profile was turned about a wrong axis',
    [
      'profile().revolve([0, 1, 0], { angle: 90 })',
      'revolution(profile().face(), [0, 0, 0], [0, 1, 0], 90)',
    ],
    [
      'profile().revolve([0, 0, 1], { origin: [-1, 0, 0], angle: 90 })',
      'revolution(profile().face(), [0, 0, 0], [0, 0, 1], 90)',
      'basicFaceExtrusion(profile().face(), new Vector([0, 5, 0]))',
    ],
  ],
  [
    'a callback counts how often it runs',
    ['((n) => box().fillet(1, (e, s) => { n += 1; return e.inList([s.edges[n]]); }))(0)'],
    ['((n) => box().fillet(1, (e, s) => { n += 1; return e.inList([s.edges[n]]); }))(1)'],
  ],
  [
    'a callback reads other things',
    [
      '((z) => box().fillet(1, (e) => e.inPlane("XY", z)))(0)',
      'box().shell(1, (f, s) => f.when(topMost(s)))',
    ],
    [
      '((z) => box().fillet(1, (e) => e.inPlane("XY", z)))(14)',
      'box().chamfer(2, (e, s) => e.when(topMost(s)))',
    ],
  ],
  [
    'a solid was meshed more finely',
    ['makeCylinder(5, 5).meshEdges({ angularTolerance: 0.01 }).lines.length'],
    ['makeCylinder(5, 5).meshEdges({ angularTolerance: 0.5 }).lines.length'],
  ],
  [
    'a drawing gets another outline',
    ['((d) => d.sketchOnPlane())(drawCircle(2))'],
    [
      '((d) => { d.innerShape = drawRectangle(3, 4).innerShape; return d.sketchOnPlane(); })(drawCircle(2))',
    ],
  ],
  [
    'a drawing loses a line',
    ['((d) => d.translate(1, 2))(drawRectangle(3, 4))'],
    ['((d) => { d.innerShape.curves.pop(); return d.translate(1, 2); })(drawRectangle(3, 4))'],
  ],
  [
    'a plane is moved',
    ['((p) => drawCircle(2).sketchOnPlane(p))(new Plane([0, 0, 0]))'],
    [
      '((p) => { p.origin = new Vector([0, 0, 5]); return drawCircle(2).sketchOnPlane(p); })(new Plane([0, 0, 0]))',
    ],
  ],
] as const)('a model is as if built anew after %s', ([, first, second]) =>
  expectAsAnew([first, second, first]),
);
