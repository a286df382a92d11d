/*
 * Builds small models one after the other with the same builder, to see what a later build takes
 * from an earlier one and whether that is right. Each test gets its builders from `startEdits`,
 * and the order of its builds matters, as the first fills the store for those that follow. Some
 * tests count hits, misses and failures. Others compare the result with that of a builder whose
 * reuse is off, or let the model report through the name of its shape what it saw while it ran.
 */
import {
  clearAbortContext,
  KernelBuildError,
  setAbortContext,
} from '@zorlen/runtime/kernel-services';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { startEdits } from './fixtures/edited-model.ts';

// The library complains of edges without a length.
beforeAll(() => void vi.spyOn(console, 'error').mockReturnValue());
// The abort context is set outside of any builder, so a stop test that fails halfway would
// otherwise stop the tests after it.
afterEach(clearAbortContext);

const modelOf = (body: string) => `
  import {
    assembleWire, draw, drawCircle, Drawing, drawParametricFunction, drawRectangle, exportSTEP, FaceFinder, getOC, importSTEP, makeBaseBox,
    makeCompound, makeCylinder, makeLine, makeSphere, makeThreePointArc, revolution, Sketch, sketchCircle, Sketcher, sketchFaceOffset, sketchRectangle, topMost,
  } from 'replicad';
  export default async ({ size = 1 }) => {
    const box = makeBaseBox(10, 10, 10);
    ${body}
  };
  function isLeft(shape) {
    try {
      return shape.isNull === false;
    } catch {
      return false;
    }
  }`;

/**
 * Only the beginning of a body: the rows append to it, as in `return box.fillet(1)`.
 */
const box = 'return box';
// The number is how many operations the second model has to compute after the first. A callback is
// known by what it asks of the finder or, if it looks at the shape, by what it selects. So in the
// chamfer row the cube's 12 edges make the bound 12 - 3 = 9, which selects the same as `topMost`,
// and nothing is computed. In the last row both ways to the top face give it one name, so that
// only the longer extrusion is new.
test.for([
  [1, 'another radius', `${box}.fillet(1)`, `${box}.fillet(2)`],
  [1, 'the sign of a zero', `${box}.translate(0, 0, 1)`, `${box}.translate(-0, 0, 1)`],
  [
    0,
    'the order of settings',
    `${box}.cut(sketchCircle(2).extrude(9, { twistAngle: 9, origin: [0, 0, 0] }))`,
    `${box}.cut(sketchCircle(2).extrude(9, { origin: [0, 0, 0], twistAngle: 9 }))`,
  ],
  [
    0,
    'a callback that asks for the same',
    `${box}.fillet(1, (e) => e.inPlane("XY", 10))`,
    `const z = 10; ${box}.fillet(1, (edges) => edges.inPlane("XY", z))`,
  ],
  [
    1,
    'what a callback reads',
    `const z = 0; ${box}.fillet(1, (e) => e.inPlane("XY", z))`,
    `const z = 10; ${box}.fillet(1, (e) => e.inPlane("XY", z))`,
  ],
  [
    0,
    'a callback that looks at the shape and selects the same',
    `${box}.chamfer(1, (e, shape) => e.when(topMost(shape)))`,
    `${box}.chamfer(1, (e, { edges }) => e.when(({ element }) => element.endPoint.z > edges.length - 3))`,
  ],
  [
    1,
    'what such a callback selects',
    `${box}.shell(1, (f, shape) => f.inList([shape.faces[4]]))`,
    `${box}.shell(1, (f, shape) => f.inList([shape.faces[5]]))`,
  ],
  [
    0,
    'how a pen came to an outline',
    'return draw().hLine(5).vLine(5).close().sketchOnPlane().extrude(1)',
    'return draw([0, 0]).lineTo([5, 0]).lineTo([5, 5]).lineTo([0, 0]).close().sketchOnPlane().extrude(1)',
  ],
  [
    1,
    "a sketch's direction",
    'const sketch = sketchRectangle(1, 2); sketch.defaultDirection = [0, 1, 1]; return sketch.extrude(3)',
    'const sketch = sketchRectangle(1, 2); sketch.defaultDirection = [0, 1, 2]; return sketch.extrude(3)',
  ],
  [
    1,
    'the height of what stands on a found face',
    `const [top] = new FaceFinder().inPlane("XY", 10).find(box);
    ${box}.fuse(drawCircle(2).sketchOnFace(top, "original").extrude(1))`,
    `const top = box.faces.find((face) => face.center.z > 9);
    return drawCircle(2).sketchOnFace(top, "original").extrude(2)`,
  ],
] as const)('runs %i operations anew after an edit of %s', async ([misses, , first, second]) => {
  const build = await startEdits('on');
  await build(modelOf(first));
  // An empty `opaque` shows that no operation went without a name. Such a call is computed without
  // being counted as a miss, so `misses` alone would hide it.
  expect((await build(modelOf(second))).build).toMatchObject({ misses, opaque: {} });
});

// Two corners rounded by 16 need 32 on a side of 30, hence the warning. In the second build only
// the translation is computed; the fillet comes from the store, which has to give its warnings
// again along with the drawing.
test('a reused drawing warns again of corners that stay sharp', async () => {
  const build = await startEdits('on');
  const drawn = 'const plate = drawRectangle(40, 30).fillet(16); return';
  const { warnings } = (await build(modelOf(`${drawn} plate`))).result;
  expect(warnings).toEqual([expect.stringContaining('stay sharp')]);
  const edited = await build(modelOf(`${drawn} plate.translate(1, 2)`));
  expect(edited).toMatchObject({ result: { warnings }, build: { misses: 1 } });
});

test('a warning follows its line when only lines are added', async () => {
  const build = await startEdits('on');
  const source = modelOf('return drawRectangle(40, 30).fillet(16);');
  const [line] = (await build(source)).result.lines;
  // The comment and the empty line move the call down by 2. Warnings are stored as bare texts, so
  // their line has to come from where the model calls the operation now.
  const { result } = await build(`// A plate\n\n${source}`);
  expect(result.lines).toEqual([line! + 2]);
});

// With a 1, the sphere is taken from the first build and only its translation is new. A row
// without a number expects no count of hits: a model that holds OpenCascade can change a shape
// without any operation of the library, and the shape's name would no longer fit it.
test.for([
  ["import * as library from 'replicad'; const { makeSphere } = library; export default", 1],
  ["const { makeSphere } = require('replicad'); module.exports =", 1],
  ['const { makeSphere } = replicad; module.exports =', 1],
  ["import * as library from 'replicad'; const { getOC, makeSphere } = library; export default"],
  ["const { getOC, makeSphere } = require('replicad'); module.exports ="],
  ["import { makeSphere } from 'replicad'; const { oc } = makeSphere(2); export default"],
] as const)('"%s" reuses solids unless it takes OpenCascade', async ([beginning, hits]) => {
  const build = await startEdits('on');
  await build(`${beginning} () => makeSphere(1);`);
  const edited = await build(`${beginning} () => makeSphere(1).translate(1, 2, 3);`);
  expect(edited.build?.hits).toBe(hits);
});

const ball = 'const ball = makeSphere(2); return';
/**
 * Adds a sphere to the model's `pair` in place. No operation of the library sees this, so the name
 * of `pair` would stay that of the compound with the box alone.
 */
const native = `
  const { TopoDS_Builder } = getOC();
  new TopoDS_Builder().Add(pair.wrapped, makeSphere(1).wrapped);`;
/**
 * A U whose floor is 1 thick, too thin for 0.7 from both sides. The rows count on the offset
 * throwing, as the model returns only from the `catch`. The text stops inside the returned object;
 * each row adds the name and both closing braces.
 */
const narrow = `
  const outline = draw().hLine(9).vLine(9).hLine(-4).vLine(-8).hLine(-1).vLine(8).hLine(-4).close();
  const { wire } = outline.sketchOnPlane();
  try {
    wire.offset2D(-0.7);
  } catch {
    return { shape: box, name:`;
// The first model leaves results that the second could wrongly take for its own. Where a getter or
// a callback counts, naming the call must not run it an extra time: the library would then get `z`
// as 1 instead of 0. The moved point has to be noted as it was when the finder was asked, at
// height 0 and not 10. A failure that has used up its inputs isn't kept, since repeating the error
// alone would leave the wire usable.
test.for([
  [
    'a copy in place of a used shape',
    `${ball} makeCompound([ball, ball])`,
    `${ball} makeCompound([ball, ball.clone()])`,
  ],
  ['what a failure has used up', `${narrow} 'failed' } }`, `${narrow} String(isLeft(wire)) } }`],
  [
    'an operation that gives its input',
    'return new Drawing().punchHole(box)',
    'return { shape: box, name: String(new Drawing().punchHole(box) === box) }',
  ],
  [
    'a hidden setting',
    'return sketchCircle(2, Object.defineProperty({}, "origin", { value: 1 })).extrude(1)',
    'return sketchCircle(2, Object.defineProperty({}, "origin", { value: 2 })).extrude(1)',
  ],
  [
    'a setting that counts its readers',
    box,
    'let z = 0; return sketchCircle(2, { get origin() { return z++; } }).extrude(1)',
  ],
  [
    'a callback that counts its runs',
    box,
    `let z = 0; ${box}.fillet(1, (e) => e.inPlane('XY', z++).when(() => true))`,
  ],
  [
    'a point that moves after a finder was asked for it',
    box,
    `${box}.fillet(1, (e) => { const at = [5, 5, 0]; e.containsPoint(at); at[2] = 10; return e; })`,
  ],
  [
    'a box that others were added to',
    'const { blueprint } = drawCircle(1); return new Drawing(blueprint).scale(2)',
    `const { blueprint } = drawCircle(1);
    blueprint.boundingBox.add(drawCircle(1).translate(30, 0).boundingBox);
    return new Drawing(blueprint).scale(2)`,
  ],
  [
    'a sketch that is changed on the way',
    'const s = sketchCircle(2); drawParametricFunction((t) => [t, t]); return s.extrude(1)',
    'const s = sketchCircle(2); drawParametricFunction((t) => { s.defaultDirection = [0, 1, 1]; return [t, t]; }); return s.extrude(1)',
  ],
  [
    'a sketch that the model made itself',
    'return new Sketch(sketchCircle(2).wire, { defaultDirection: [0, 1, 1] }).extrude(1)',
    'return new Sketch(sketchCircle(2).wire, { defaultDirection: [0, 1, 2] }).extrude(1)',
  ],
  [
    'a pen of the model',
    'return new Sketcher().hLine(2).vLine(2).close().extrude(1)',
    `class Pen extends Sketcher { buildWire() { return super.buildWire().translateZ(5); } }
    return new Pen().hLine(2).vLine(2).close().extrude(1)`,
  ],
  [
    'a shape that was changed by OpenCascade itself',
    `const pair = makeCompound([box]); ${native} return pair`,
    'const pair = makeCompound([box]); return pair',
  ],
] as const)('%s counts as in a model that is built anew', async ([, first, second]) => {
  const [reuse, anew] = [await startEdits('on'), await startEdits('off')];
  // The first model may fail, as with a ball that is used up twice. It matters only for what it
  // leaves behind.
  await reuse(modelOf(first)).catch(() => {});
  const shown = (await reuse(modelOf(second))).result;
  expect(shown).toEqual((await anew(modelOf(second))).result);
});

test('a kept result uses up the same inputs as its computation', async () => {
  // Each run notes a digit for each of its inputs: 1 if it can still be used afterwards, 0 if the
  // operation has used it up.
  const source = modelOf(`
    const left = [];
    const run = (inputs, operation) => {
      operation(...inputs);
      left.push(inputs.map((input) => (isLeft(input.wire ?? input) ? 1 : 0)).join(''));
    };
    const face = () => box.faces[0];
    const sketch = () => sketchRectangle(2, 3);
    run([makeSphere(1)], (ball) => ball.translate(1, 2, 3));
    run([makeSphere(1)], (ball) => ball.rotate(5).mirror('XY').scale(2));
    run([makeSphere(1), makeSphere(2)], (ball, other) => ball.cut(other));
    run([makeSphere(1), makeSphere(2)], (...balls) => makeCompound(balls));
    run([face()], (side) => side.outerWire().offset2D(1));
    run([face()], (side) => side.innerWires());
    run([face()], (side) => sketchFaceOffset(side, -1));
    run([sketch()], (profile) => profile.extrude(1));
    run([sketch()], (profile) => profile.face());
    run([sketch()], (profile) => profile.revolve([1, 0, 0], { origin: [0, 9, 0] }));
    run([sketch(), sketchCircle(1, { origin: 5 })], (profile, end) => profile.loftWith(end));
    run([sketch()], (path) => path.sweepSketch((plane) => drawCircle(0.1).sketchOnPlane(plane)));
    return { shape: box, name: left.join(' ') };`);
  const build = await startEdits('on');
  const first = await build(source);
  // The third group, 11, is the cut, which leaves both balls; the fourth, 00, is the compound,
  // which takes both. Of the sketches only the one asked for its face stays.
  expect(first.result.names).toEqual(['0 0 11 00 0 0 0 0 1 0 00 0']);
  // The model doesn't read `size`. Another value only makes it run again instead of being answered
  // as a whole, so that each operation is a hit and has to use up its inputs without computing.
  const second = await build(source, { size: 2 });
  expect(second).toEqual({ result: first.result, build: expect.objectContaining({ misses: 0 }) });
});

// A kept shape and the copies given to models may share geometry, so an operation that changes its
// input in place could spoil what later builds get.
test.for([
  ['sketchCircle(2)', 'kept.clone().extrude(size)'],
  ['sketchCircle(2)', 'kept.clone().revolve([0, 1, 0], { origin: [9, 0, 0], angle: size })'],
  ['sketchCircle(2)', 'kept.clone().loftWith(sketchRectangle(size, 2, { origin: 5 }))'],
  ['box', 'revolution(kept.faces[0], [50, 50, 0], [0, 0, 1], size)'],
  ['box', 'kept.cut(makeCylinder(size, 20))'],
  [
    `sketchRectangle(4, 1)
      .loftWith(sketchCircle(5, { origin: 5 }), { ruled: false, endPoint: [0, 0, 9] }, true)
      .fillet(2 / 3, (e) => e.inBox([-9, -9, -6], [9, 6, 5]))`,
    'kept.faces[1].outerWire().offset2D(-1.2 - size / 100)',
  ],
  [
    'makeThreePointArc([1, 2, 3], [4, 7, 1], [0.3, 0.1, 0.7])',
    'assembleWire([kept, makeLine([0.3, 0.1, 0.7], [size, 2, 3 * size])])',
  ],
])('a kept %s stays as it was after %s', async ([kept, operation]) => {
  const build = await startEdits('on');
  // The name is taken before the operation runs, so it shows the shape as it came from the store,
  // with any traces of earlier builds but none of this one.
  const source = modelOf(`
    const kept = ${kept};
    const name = (kept.wire ?? kept).serialize();
    return { shape: ${operation}, name };`);
  const names = new Set<string>();
  for (const size of [1, 2, 3]) names.add((await build(source, { size })).result.names[0]!);
  expect(names.size).toBe(1);
});

test('a file is read once, and what is made of it is reused', async () => {
  const build = await startEdits('on');
  const exported = await build(
    modelOf('return { shape: box, name: await box.blobSTEP().text() };'),
  );
  // As JSON the file's text becomes a string literal that can stand in the source of the next
  // model.
  const text = JSON.stringify(exported.result.names[0]);
  const sourceOf = (file: string, radius: number) =>
    modelOf(`
      exportSTEP([{ shape: box }], { unit: 'INCH' });
      const read = await importSTEP(${file});
      return { shape: read.fillet(${radius}), name: read.boundingBox.width.toFixed(3) };`);
  await build(sourceOf(`new Blob([${text}])`, 1));
  const imported = `new TextEncoder().encode(${text})`;
  // The file comes as a `Blob` first and as bytes now, with the same content, so reading it is a
  // hit and the new radius is the only miss. The width of 10 shows that the export in inches just
  // before doesn't disturb the reading.
  const { result, build: second } = await build(sourceOf(imported, 2));
  expect(result.names).toEqual(['10.000']);
  expect(second).toMatchObject({ misses: 1, costliest: [{ operation: 'Shape.fillet' }] });
});

test('a failure comes again without the operation, where the model calls it now', async () => {
  const build = await startEdits('on');
  const caught = `
    const messages = [-80, -80, -70].map((radius) => {
      try {
        return box.fillet(radius);
      } catch (error) {
        return error.message;
      }
    });
    return { shape: box, name: String(new Set(messages).size) };`;
  const first = await build(modelOf(caught));
  // The misses are the box, the first -80 and the -70; the second -80 repeats the stored failure.
  // All three messages are alike, which leaves one in the set.
  expect(first).toMatchObject({ result: { names: ['1'] }, build: { failureHits: 1, misses: 3 } });

  for (const line of [8, 10]) {
    const source = modelOf(`${'\n'.repeat(line - 8)}return box.fillet(-80);`);
    const failure = await build(source).catch((error: unknown) => error);
    expect(failure).toBeInstanceOf(KernelBuildError);
    expect((failure as KernelBuildError).issues).toMatchObject([
      { code: 'KERNEL_BINDING_FAILED', location: { fileName: 'a.ts', startLineNumber: line } },
    ]);
  }
});

test('an operation that failed because the model was stopped runs again', async () => {
  const build = await startEdits('on');
  const lever = (length: number) =>
    build(
      `export default () => replicad.makeBaseBox(${length}, 10, 5).fillet(5, (edges) => edges.inDirection('Z'));`,
    );
  // Reports a stop once the signal has been asked more than `most` times, and returns a function
  // that tells how often it was asked.
  const stopAfter = (most: number) => {
    let calls = 0;
    const isStopped = () => (calls += 1) > most;
    setAbortContext({
      signal: {
        get aborted() {
          return isStopped();
        },
      } as AbortSignal,
    });
    return () => calls;
  };
  // Never stops, and only counts how often a whole build asks.
  const countCalls = stopAfter(Infinity);
  await lever(40);
  const calls = countCalls();
  // Each length is new, so nothing of it is stored yet, and the stop moves through the build by
  // tenths: with 200 questions, length 43 would be stopped after 60.
  for (const length of [41, 42, 43, 44, 45, 46, 47, 48, 49]) {
    stopAfter((calls * (length - 40)) / 10);
    await expect(lever(length)).rejects.toThrow('stopped');
    clearAbortContext();
    // Had the stop been stored as a failure of the operation, it would be thrown again here,
    // though nothing stops the model any more.
    expect((await lever(length)).result.meshes).toHaveLength(1);
  }
});

test('a model that was built before is answered without running', async () => {
  const build = await startEdits('on');
  // The name counts the runs of the model, so an answer given without running repeats the old
  // number.
  const source = modelOf(
    'return { shape: box, name: String(globalThis.runs = (globalThis.runs ?? 0) + 1) };',
  );
  const first = await build(source, { size: 0, color: 'red' });
  expect(await build(source, { color: 'red', size: 0 })).toEqual({
    result: first.result,
    build: { reused: true },
  });
  // The order of the parameters made no difference, but -0 is not 0. This is the second run, not
  // the third, as the build in between didn't run the model.
  expect((await build(source, { size: -0, color: 'red' })).result.names).toEqual(['2']);
});

test('a model that changes its parameters is known by those that it was given', async () => {
  const build = await startEdits('on');
  const source = `
    import { makeBaseBox } from 'replicad';
    export default ({ size }) => ({ shape: makeBaseBox(1, 1, 1), name: String(size) });
    export const mechanism = (parameters) => void (parameters.size = 5);`;
  // The model sets its `size` to 5 while it is built. If its result were filed under the
  // parameters as they are afterwards, the next build with 5 would be answered with the name 1.
  await build(source, { size: 1 });
  expect((await build(source, { size: 5 })).result.names).toEqual(['5']);
});

test('holes of an STL file are told also when its solid is used again', async () => {
  const build = await startEdits('on');
  // The digits are corners of a cube of side 20, one bit for each axis: 6 is 110 in binary, so x =
  // 0, y = 20, z = 20. Ten of the twelve triangles are listed; the two between corners 4, 5, 6 and
  // 7 are left out, which opens the top.
  const modelWith = (hole: number) => `
    import { importSTL, makeBox } from 'replicad';
    const cornerOf = (name) => [name & 1, (name >> 1) & 1, name >> 2].map((part) => 20 * part).join(' ');
    const withoutTop = ['026', '064', '157', '173', '045', '051', '237', '276', '013', '032']
      .map((names) => [...names].toReversed().map((name) => 'vertex ' + cornerOf(Number(name))).join('\\n'))
      .map((corners) => 'facet normal 0 0 0\\nouter loop\\n' + corners + '\\nendloop\\nendfacet\\n');
    const file = new Blob(['solid a\\n' + withoutTop.join('') + 'endsolid a\\n']);
    export default async () => (await importSTL(file)).cut(makeBox([1, 1, -1], [${hole}, ${hole}, 30]));`;
  const told = [expect.stringContaining('has holes')];
  expect((await build(modelWith(5))).result.warnings).toEqual(told);
  // Only the size of the cut differs, so the imported solid can come from the store, and its
  // warning has to come with it.
  expect((await build(modelWith(6))).result.warnings).toEqual(told);
});
