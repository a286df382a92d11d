/*
 * Runs small models through a started kernel and checks what becomes of the interfaces and
 * mechanisms that they declare. Most models are put together from a text that is set into a common
 * frame, with a drilled plate as the part to look at. Declarations that are written wrongly must
 * stop the evaluation, while well-written ones that the geometry doesn't bear out must only cost a
 * warning.
 */
import { readCadTopology, readGlbChunks } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import type { ReplicadHandle } from '../handle.ts';
import { replicad } from '../index.ts';
import { offersFor } from '../offers.ts';

/** Starts the kernel with a model of this body, in which "plate" is 20 × 10 × 2 mm and has two holes of 4 mm. */
const start = (body: string, others = '') =>
  startKernel<ReplicadHandle>(replicad(), {
    'a.ts': `
      import { draw, drawCircle, makeBaseBox, makeCylinder } from 'replicad';
      import { axis, datum, face, group } from '@zorlen/replicad/annotations';
      const plate = () =>
        makeBaseBox(20, 10, 2)
          .cut(makeCylinder(2, 2, [-5, 0, 0]))
          .cut(makeCylinder(2, 2, [5, 0, 0]));
      const hole = (x) => axis((f) => f.ofSurfaceType('CYLINDRE').containsPoint([x, 2, 1]));
      export default () => { ${body} };
      ${others}`,
  });

/**
 * The text is pasted into the model's source, so it may use the helpers that are declared there,
 * such as hole().
 */
async function resolve(interfaces: string) {
  const kernel = await start(
    `return { shape: plate(), name: 'Plate', interfaces: ${interfaces} };`,
  );
  return (await kernel.evaluate('a.ts')).shapes[0]!;
}

test('finds the faces and frames that a model names', async () => {
  // hole(5) looks for the point [5, 2, 1], which lies on the wall of the hole: 2 mm from its axis
  // at x = 5, and halfway up the plate.
  const { resolvedInterfaces } = await resolve(`{
    top: face((f) => f.inPlane('XY', 2)),
    side: face((f) => f.not((g) => g.ofSurfaceType('CYLINDRE')).when(({ normal }) => normal.x > 0.9)),
    hole: group([hole(5), hole(-5)]),
    mount: datum({ origin: [0, 0, 2], xAxis: [1, 0, 0], zAxis: [0, 0, 1] }),
    later: { kind: 'edge' },
  }`);
  // The numbers follow the order in which the faces are explored, so no particular one is
  // expected.
  const faceIndex = expect.any(Number);
  // Group members keep the order in which they are written, and "later" is left out without a
  // complaint because its kind is unknown.
  expect(resolvedInterfaces).toEqual([
    { kind: 'face', name: 'top', faceIndex },
    { kind: 'face', name: 'side', faceIndex },
    { kind: 'axis', name: 'hole[1]', faceIndex },
    { kind: 'axis', name: 'hole[2]', faceIndex },
    { kind: 'datum', name: 'mount', origin: [0, 0, 2], xAxis: [1, 0, 0], zAxis: [0, 0, 1] },
  ]);
  // With nothing to resolve, the shape keeps neither the declarations nor an empty list of
  // results.
  expect(await resolve('{}')).toEqual({ name: 'Plate', shape: expect.anything() });
});

// The planes differ because the copies do: the top at 2 comes to 2 + 50 = 52 for the second, and
// half a turn about the X axis takes it to -2 for the third.
test('copies of a solid are looked at where they are', async () => {
  const kernel = await start(`
    const top = (z) => ({ interfaces: { top: face((f) => f.inPlane('XY', z)) } });
    return [
      { shape: plate().translate(9, 0, 1 / 3), ...top(2 + 1 / 3) },
      { shape: plate().translate(0, 0, 50), ...top(52) },
      { shape: plate().rotate(180, [0, 0, 0], [1, 0, 0]), ...top(-2) },
    ];`);
  const { shapes } = await kernel.evaluate('a.ts');
  const [top] = shapes.flatMap(({ resolvedInterfaces }) => resolvedInterfaces);
  // Placing a solid doesn't change the order of its faces, so the face index found on the first
  // copy is expected of them all.
  expect(shapes).toMatchObject(shapes.map(() => ({ resolvedInterfaces: [top] })));
});

// The first filter moves a clone of each face, and outerWire() uses its face up, yet the
// declarations after them must still find the faces alive. Only the top and bottom have an outline
// of 2 × (20 + 10) = 60 mm, and their height tells them apart; the back at y = 5 comes to 0 when
// its clone is moved by -5.
test('filters may use faces up, and move copies of them', async () => {
  const { resolvedInterfaces } = await resolve(`{
    back: face((f) => f.when(({ element }) => element.clone().translateY(-5).center.y === 0)),
    hole: hole(5),
    top: face((f) => f.when(({ element }) => element.outerWire().length > 59 && element.center.z > 1)),
    bottom: face((f) => f.when(({ element }) => element.outerWire().length > 59 && element.center.z < 1)),
  }`);
  // A name without its face would be missing from the list, so four entries mean that each was
  // found.
  expect(resolvedInterfaces).toHaveLength(4);
});

// Faults in the declarations themselves. In the third, group() gets two arguments and takes the
// first, which is no list; in the fifth, "void" makes the function return undefined. The axis [0,
// 0.1, 1] is √1.01 ≈ 1.005 long, though it is perpendicular to the other.
test.for([
  [
    "{ 'hole[1]': hole(5) }",
    "Metrova interface key 'hole[1]' on entry 'Plate' is invalid: authoring keys are index-free; indices come only from group() membership",
  ],
  [
    "{ 'a b': hole(5) }",
    "Metrova interface key 'a b' on entry 'Plate' is invalid: it does not match the Metrova interface-name grammar",
  ],
  [
    '{ hole: group(hole(5), hole(-5)) }',
    "Metrova interface 'hole' on entry 'Plate': group() takes a list of its members",
  ],
  [
    '{ hole: group([hole(5), datum({})]) }',
    "Metrova interface 'hole[2]' on entry 'Plate': this needs face() or axis() with a function that filters faces",
  ],
  [
    "{ top: face((f) => void f.inPlane('XY', 2)) }",
    "Metrova interface 'top' on entry 'Plate': the function in face() returns no finder",
  ],
  [
    '{ mount: datum({ origin: [0, 0, 0], xAxis: [1, 0, 0], zAxis: [0, 0.1, 1] }) }',
    "Metrova interface 'mount' on entry 'Plate': datum axes must be orthonormal unit vectors within 1e-6 (|xAxis|=1, |zAxis|=1.004987562112089, xAxis.dot(zAxis)=0)",
  ],
  [
    '{ mount: datum({ origin: [0, 0], xAxis: [1, 0, 0], zAxis: [0, 0, 1] }) }',
    "Metrova interface 'mount' on entry 'Plate': a datum's origin, xAxis and zAxis are three numbers each",
  ],
] as const)('refuses the interfaces %s', async ([interfaces, message]) => {
  await expect(resolve(interfaces)).rejects.toMatchObject({ issues: [{ message }] });
});

// These are written well, but the plate has two cylinders, nothing at height 9 and a flat top.
test.for([
  [
    "{ hole: group([face((f) => f.ofSurfaceType('CYLINDRE'))]) }",
    "Metrova interface 'hole[1]' on entry 'Plate': face finder matched 2 faces, expected exactly 1; candidates: CYLINDRE at (5, 0, 1), CYLINDRE at (-5, 0, 1)",
  ],
  [
    "{ top: face((f) => f.inPlane('XY', 9)) }",
    "Metrova interface 'top' on entry 'Plate': face finder matched 0 faces, expected exactly 1",
  ],
  [
    "{ top: axis((f) => f.inPlane('XY', 2)) }",
    "Metrova interface 'top' on entry 'Plate': axis() requires a cylindrical or conical face, but the resolved face is PLANE at (0, 0, 2)",
  ],
] as const)('shows a model that lacks the interfaces %s', async ([interfaces, message]) => {
  // Only the first brace is replaced, which puts a correct declaration before the faulty one. It
  // must survive.
  const all = interfaces.replace('{', "{ bottom: face((f) => f.inPlane('XY', 0)), ");
  const kernel = await start(`return { shape: plate(), name: 'Plate', interfaces: ${all} };`);
  expect(await kernel.warningsOf('a.ts')).toMatchObject([{ message, severity: 'warning' }]);
  const [plate] = (await kernel.evaluate('a.ts')).shapes;
  expect(plate!.resolvedInterfaces).toMatchObject([{ name: 'bottom' }]);
});

// The first drawing has a hole and a separate disc, all closed, so it can become solid. In the
// second, one open outline takes the export away from the whole list.
test.for([
  ['drawCircle(5).cut(drawCircle(1)).fuse(drawCircle(1).translate(20, 0))', ['step']],
  ['[drawCircle(5), draw().lineTo([1, 1]).lineTo([2, 0]).done()]', []],
] as const)('%s has the exports %s', async ([drawings, exports]) => {
  const kernel = await start(`return ${drawings};`);
  expect(offersFor(await kernel.evaluate('a.ts'))).toMatchObject({ exports });
});

const readTopology = (glb: unknown) => readCadTopology(readGlbChunks(glb as Uint8Array)!);

/**
 * The hinge is written in millimetres with Z up, and the lid's link refers to a shape by its name.
 */
const mechanism = (lid: string) => `
  export const mechanism = {
    schemaVersion: 1,
    units: { length: 'mm', angle: 'deg' },
    root: 'base',
    links: { base: { shapes: ['Base'] }, lid: { shapes: ['${lid}'] } },
    joints: {
      hinge: { type: 'revolute', parent: 'base', child: 'lid', origin: [0, 5, 10], axis: [0, 0, 1] },
    },
  };`;

test('a mechanism is told in the frame and unit of its GLB, and a faulty one costs no geometry', async () => {
  const boxes = `return [
    { shape: makeBaseBox(20, 10, 10), name: 'Base' },
    { shape: makeBaseBox(20, 10, 1).translateZ(10), name: 'Lid' },
  ];`;
  const kernel = await start(boxes, mechanism('Lid'));
  const handle = await kernel.evaluate('a.ts');
  const content = { includeTopology: true };
  const { content: glb } = await kernel.render(handle, { content });
  // Metres and Y up turn the origin [x, y, z] into [x, z, -y] / 1000, so [0, 5, 10] becomes [0,
  // 0.01, -0.005]. The axis is turned too, but not scaled.
  expect(readTopology(glb)).toMatchObject({
    components: [{ id: 'component:base' }, { id: 'component:lid' }],
    mechanism: {
      units: { length: 'm', angle: 'deg' },
      links: { base: { components: ['component:base'] }, lid: { components: ['component:lid'] } },
      joints: { hinge: { origin: [0, 0.01, -0.005], axis: [0, 1, 0] } },
    },
  });
  // In the model's own frame and unit, the origin comes out as it was written.
  const options = { coordinateSystem: 'z-up', unit: { length: 'millimeter' } };
  const { files } = await kernel.export('glb', handle, { content, options });
  expect(readTopology(files[0]!.bytes)).toMatchObject({
    mechanism: { units: { length: 'mm' }, joints: { hinge: { origin: [0, 5, 10] } } },
  });

  // No shape has this name, so the mechanism is dropped while the GLB is still made.
  const faulty = await start(boxes, mechanism('Top'));
  const faultyHandle = await faulty.evaluate('a.ts');
  const rendered = await faulty.render(faultyHandle, { content });
  expect(readTopology(rendered.content)).not.toHaveProperty('mechanism');
  expect(rendered.issues).toMatchObject([
    { message: expect.stringContaining('No returned shape is named "Top".'), severity: 'warning' },
  ]);
  // The warning doesn't depend on whether the topology was asked for.
  expect((await faulty.render(faultyHandle)).issues).toEqual(rendered.issues);
});
