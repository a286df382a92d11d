/*
 * Runs a list of small models twice on one OpenCascade instance, first with the library as
 * imported and then with the one that `loadReplicadLibrary` returns. Both passes finish while the
 * module loads, and their results are kept in the order of the examples. A test for each example
 * then looks up its two results by index: the prepared library has to give the right value, and
 * the bare one has to give something else.
 */
import { readFileSync } from 'node:fs';
import { messageOf } from '@zorlen/core';
import { builtInOcctBuild, initOcct } from '@zorlen/opencascade';
import type { Drawing, Plane, Shape3D, Sketch } from 'replicad';
import { expect, test, vi } from 'vitest';
import { loadReplicadLibrary } from './load-library.ts';
import type { ReplicadLibrary } from './replicad-library.ts';

/**
 * May return a value or a promise, or throw; `runExamples` turns all of these into one result to
 * compare.
 */
type Example = (library: ReplicadLibrary) => unknown;

/**
 * With a height of 1, the volume of the solid equals the area of the drawing, so examples can
 * check areas with `measureVolume`.
 */
const extrude = (drawing: Drawing) => (drawing.sketchOnPlane() as Sketch).extrude(1) as Shape3D;
/**
 * Counts the drawing commands in the SVG paths: "M 0 0 L 1 0 L 1 1" gives 2, as moves aren't
 * counted. Without a match, `match` gives null, which becomes 0.
 */
const countLines = (drawing: Drawing) =>
  drawing
    .toSVGPaths()
    .flat()
    .join('')
    .match(/[ACLQ]/g)?.length ?? 0;

/** For each step that changes results, what is right and an example that the library alone has wrong. */
const examples: readonly (readonly [step: string, right: unknown, example: Example])[] = [
  [
    'passOverPointEdges',
    0,
    ({ EdgeFinder, makeBaseBox, makeCylinder }) => {
      // The boss runs from z = -6 to 14, so its top lies in the plane that the finder searches,
      // above the plate's top at 8.
      const boss = makeCylinder(15, 20, [-30, 0, -6]);
      const part = makeBaseBox(60, 20, 8).fuse(boss);
      const rounded = part.fillet(1, (edges) => edges.inPlane('XY', 8));
      const logged = vi.spyOn(console, 'error').mockReturnValue();
      new EdgeFinder().inPlane('XY', 14).find(rounded);
      // Read before the spy is restored, so that the count doesn't depend on what restoring does
      // to the recorded calls.
      const { length } = logged.mock.calls;
      logged.mockRestore();
      return length;
    },
  ],
  [
    'findTurnedElements',
    1,
    ({ FaceFinder, makeBaseBox, Plane }) => {
      const plate = makeBaseBox(20, 10, 2).rotate(4, [0, 0, 0], [1, 0, 0]);
      const angle = (4 * Math.PI) / 180;
      // This normal is the z axis turned by the same 4 degrees around x. The underside of the
      // plate goes through the origin, which the turn leaves in place, so exactly that face lies
      // in the plane.
      const floor = new Plane([0, 0, 0], [1, 0, 0], [0, -Math.sin(angle), Math.cos(angle)]);
      return new FaceFinder().inPlane(floor).find(plate).length;
    },
  ],
  [
    'combineWithoutTraces',
    0,
    ({ makeBaseBox, makeCylinder, measureVolume }) => {
      const [block, untouched] = [0, 1].map(() => makeBaseBox(20, 16, 8).cut(makeCylinder(3, 10)));
      // The result is dropped on purpose: what counts is whether the cut leaves something behind
      // in `block`. The tool almost coincides with the bore, with a radius larger by 5e-7 and an
      // axis moved by as much in x and y.
      block!.cut(makeCylinder(3 + 5e-7, 4, [5e-7, 5e-7, 4]));
      const drill = (part: Shape3D) => measureVolume(part.cut(makeCylinder(2, 20, [8, 3, -1])));
      // Both blocks are built alike and drilled alike, so any difference comes from the dropped
      // cut.
      return drill(block!) - drill(untouched!);
    },
  ],
  [
    'combineWithoutTraces',
    expect.closeTo(1000 - 53),
    ({ makeBox, makeCompound, measureVolume }) => {
      // The cubes have a volume of 27 each and share the unit cube from 3 to 4, so together they
      // take away 27 + 27 - 1 = 53.
      const parts = makeCompound([makeBox([1, 1, 1], [4, 4, 4]), makeBox([3, 3, 3], [6, 6, 6])]);
      return measureVolume(makeBox([0, 0, 0], [10, 10, 10]).cut(parts as Shape3D));
    },
  ],
  [
    'cutWithBlocks',
    expect.closeTo(0.5, 5),
    ({ draw, measureVolume, Plane }) => {
      const sides = draw([-20, -5]).lineTo([20, -5]).lineTo([20, 5]);
      const outline = sides.threePointsArcTo([-20, 5], [0, 4]).close().sketchOnPlane('XZ', -50);
      const plate = (outline as Sketch).extrude(100) as Shape3D;
      // The plane leans by 1e-6 from x = 0, which moves it by 5e-5 at the ends of the plate, 50
      // from the middle. The plate is symmetrical about the origin, so each side still has half of
      // the volume.
      const half = plate.cutPlane(new Plane([0, 0, 0], [1e-6, 1, 0], [1, -1e-6, 0]));
      return measureVolume(half!) / measureVolume(plate);
    },
  ],
  [
    'shareMovedGeometry',
    true,
    ({ makeBaseBox }) => {
      const box = makeBaseBox(1, 1, 1);
      // `IsPartner` ignores the location and compares the underlying geometry, so it holds for a
      // moved copy that shares it.
      return box.clone().translate(1, 2, 3).wrapped.IsPartner(box.wrapped);
    },
  ],
  [
    'selectBeforeChange',
    expect.closeTo(1000),
    ({ makeBaseBox, measureVolume }) =>
      measureVolume(makeBaseBox(10, 10, 10).fillet(0, (edges) => edges.inDirection('Z'))),
  ],
  [
    'selectBeforeChange',
    expect.closeTo(46, 1),
    ({ draw, sketchHelix }) => {
      // The tooth reaches 3 outwards from a helix of radius 20, so the thread is 2 * (20 + 3) = 46
      // wide.
      const tooth = draw([0, -1]).lineTo([3, 0]).lineTo([0, 1]).close();
      const place = (plane: Plane) => tooth.sketchOnPlane(plane) as Sketch;
      return sketchHelix(4, 8, 20).sweepSketch(place, { frenet: true }).boundingBox.width;
    },
  ],
  [
    'protectDrawings',
    expect.closeTo(2, 5),
    ({ drawCircle }) => {
      const circle = drawCircle(1);
      // `add` enlarges the box it is called on. If that box were the drawing's own, the width read
      // next would be 18 instead of 2.
      circle.boundingBox.add(drawCircle(9).boundingBox);
      return circle.boundingBox.width;
    },
  ],
  [
    'combineByFaces',
    expect.closeTo(4000 - 100),
    ({ drawRectangle, measureVolume }) => {
      // The plate's edge is at y = 25, through the middle of each notch, so each takes away 10 * 5
      // = 50.
      const notch = (x: number) => drawRectangle(10, 10).translate(x, 25);
      return measureVolume(extrude(drawRectangle(80, 50).cut(notch(-20).fuse(notch(20)))));
    },
  ],
  [
    'offsetWholeOutlines',
    true,
    ({ drawCircle, drawRoundedRectangle, measureVolume }) => {
      const lens = drawRoundedRectangle(30, 20, 5).intersect(drawCircle(10).translate(5, -8));
      // Compares the two volumes instead of naming a number: an outline moved outwards has to
      // enclose more.
      return measureVolume(extrude(lens.offset(0.5))) > measureVolume(extrude(lens));
    },
  ],
  [
    'roundAllCorners',
    expect.closeTo(200 + 100 * Math.PI),
    ({ drawRectangle, measureVolume }) => measureVolume(extrude(drawRectangle(30, 20).fillet(10))),
  ],
  [
    'meshEdgesAnew',
    true,
    ({ makeCylinder }) => {
      const rod = makeCylinder(10, 10);
      const countPoints = () => rod.meshEdges({ tolerance: 1, angularTolerance: 1 }).lines.length;
      const before = countPoints();
      // A much finer mesh between two equal requests; the second must give as many values as the
      // first.
      rod.mesh({ tolerance: 0.001, angularTolerance: 0.01 });
      return countPoints() === before;
    },
  ],
  [
    'drawWithoutSeams',
    4,
    ({ drawProjection, makeBaseBox, makeCylinder }) => {
      // The corners of the box are about 14.1 from the axis, within the radius of 15, so the
      // pocket doesn't break through the side. Seen from the right, what is visible is a plain
      // rectangle of four lines.
      const half = makeCylinder(15, 10).cut(makeBaseBox(20, 20, 5));
      return countLines(drawProjection(half, 'right').visible);
    },
  ],
  [
    'drawWithoutSeams',
    0,
    ({ drawProjection, makeSphere }) => countLines(drawProjection(makeSphere(10), 'XY').hidden),
  ],
  [
    'useProfileCopies',
    true,
    ({ basicFaceExtrusion, sketchCircle, Vector }) => {
      const face = sketchCircle(4).face();
      // The serialized text is a snapshot, so it can be compared after the extrusion even if the
      // face itself has changed.
      const before = face.serialize();
      basicFaceExtrusion(face, new Vector([0, 0, 3]));
      return face.serialize() === before;
    },
  ],
  [
    'drawUprightSlots',
    expect.closeTo(300 + 25 * Math.PI),
    ({ drawRoundedRectangle, measureVolume }) =>
      measureVolume(extrude(drawRoundedRectangle(10, 40, 5))),
  ],
  [
    'makeDownwardCylinders',
    expect.closeTo(1000 - 20 * Math.PI),
    ({ makeBaseBox, makeCylinder, measureVolume }) =>
      measureVolume(makeBaseBox(10, 10, 10).cut(makeCylinder(2, -5, [0, 0, 10]))),
  ],
  [
    'allowZeroSizes',
    expect.closeTo(100),
    ({ drawCircle, drawRectangle, measureVolume }) =>
      measureVolume(extrude(drawRectangle(10, 10).cut(drawCircle(0)))),
  ],
  [
    'refuseOtherSizes',
    expect.stringContaining('-2'),
    ({ drawPolysides }) => drawPolysides(-2, 6).boundingBox.width,
  ],
  [
    'createFontFunctions',
    expect.closeTo(69, 1),
    ({ drawText }) => drawText('I', { fontSize: 100 }).boundingBox.height,
  ],
  [
    'createStepImport',
    3,
    async ({ importSTEP }) => {
      const file = new URL(
        '../../../../opencascade/src/fixtures/skewed-cone.step',
        import.meta.url,
      );
      // Counts the face groups of the mesh, not the listed faces, so the example also depends on
      // the faces being meshed.
      return (await importSTEP(new Blob([readFileSync(file)]))).mesh().faceGroups.length;
    },
  ],
  [
    'createStlImport',
    6,
    async ({ importSTL, makeBaseBox }) =>
      (await importSTL(makeBaseBox(10, 10, 10).blobSTL({ binary: true }))).faces.length,
  ],
];

/** What the examples give; a failure is its message. */
async function runExamples(library: ReplicadLibrary): Promise<readonly unknown[]> {
  // Examples run one after another, which keeps results at the index of their example and keeps
  // the spy on `console.error` from counting calls of another one.
  const results: unknown[] = [];
  for (const [, , example] of examples) {
    // `Promise.try` also turns an error thrown at once into a rejection, so one failing example
    // doesn't stop the others. Its message can even be the right result, as for
    // `refuseOtherSizes`.
    results.push(await Promise.try(example, library).catch(messageOf));
  }
  return results;
}

const bare: ReplicadLibrary = await import('replicad');
/**
 * Both passes use this instance, so their results differ because of the steps and not because of
 * the build. The empty handlers keep its output out of the test log.
 */
const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput() {}, onError() {} });
bare.setOC(oc);
const wrong = await runExamples(bare); // first: the steps change the classes of the library itself
const results = await runExamples(await loadReplicadLibrary(oc));

test.for(examples.map(([step, right], index) => ({ step, right, index })))(
  'the library needs $step',
  ({ right, index }) => {
    // `toEqual` accepts matchers such as `expect.closeTo` as the right value. Without a second
    // argument that one compares to two decimals, so 947 allows a difference below 0.005.
    expect(results[index]).toEqual(right);
    // Once the library has all examples of a step right, the step can go.
    expect(wrong[index]).not.toEqual(right);
  },
);
