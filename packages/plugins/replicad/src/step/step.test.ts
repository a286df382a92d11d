/*
 * Exports small models through a kernel and checks the resulting STEP files from outside. Most
 * tests get their file from exportModel, which takes the model's result as source text. readPlaces
 * then reads the file back to show where its geometry ends up, while readEntities searches its
 * text for names, colours and densities. Volumes are measured where a box wouldn't show that a
 * rounding was lost.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { builtInOcctBuild, initOcct, withScratchFile } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { readStepEvidence } from '../../../../metrova/src/evidence/brep-evidence.ts';
import { readSolidVolumes } from '../../../morphex/src/fixtures/solid-volumes.ts';
import type { ReplicadHandle } from '../handle.ts';
import { replicad } from '../index.ts';

const ignore = () => undefined;
const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });

/** Exports a model that returns this, where "rod" is a solid from (0, 0, 0) to (1, 2, 3). */
async function exportModel(returned: string, options = {}): Promise<Uint8Array> {
  // The argument is pasted into the module as source, so it can use the names declared there, such
  // as "rod", "end" and "frameAt". A kernel of its own keeps each export apart from earlier ones.
  const kernel = await startKernel<ReplicadHandle>(replicad(), {
    'a.ts': `
      import { cast, drawCircle, drawRectangle, drawRoundedRectangle, getOC, makeBox, makeCylinder, makeVertex } from 'replicad';
      import { datum, face } from '@zorlen/replicad/annotations';
      const rod = makeBox([0, 0, 0], [1, 2, 3]);
      const end = face((f) => f.inPlane('XY', 3));
      const frameAt = (...origin) => datum({ origin, xAxis: [1, 0, 0], zAxis: [0, 0, 1] });
      const placeRod = (change) => {
        const oc = getOC();
        const placement = new oc.gp_Trsf();
        change(placement, oc);
        return cast(rod.wrapped.Located(new oc.TopLoc_Location(placement)));
      };
      export default () => ${returned};`,
  });
  const { files } = await kernel.export('step', await kernel.evaluate('a.ts'), { options });
  return files[0]!.bytes;
}

/** Where another program finds the solids or faces of a file, in millimetres. */
function readPlaces(file: Uint8Array, kind: 'SOLID' | 'FACE' = 'SOLID'): string[] {
  const reader = new oc.STEPControl_Reader();
  withScratchFile(oc, (path) => {
    oc.FS.writeFile(path, file);
    reader.ReadFile(path);
  });
  reader.TransferRoots(new oc.Message_ProgressRange());
  const places: string[] = [];
  const { [`TopAbs_${kind}` as const]: type } = oc.TopAbs_ShapeEnum;
  const explorer = new oc.TopExp_Explorer(reader.OneShape(), type);
  for (; explorer.More(); explorer.Next()) {
    const box = new oc.Bnd_Box();
    // The two flags leave out triangulation and tolerances, so the box follows the exact geometry.
    // Tolerances would widen it, and the whole numbers that the tests expect might not come out.
    oc.BRepBndLib.AddOptimal(explorer.Current(), box, false, false);
    const least = [box.GetXMin(), box.GetYMin(), box.GetZMin()];
    const most = [box.GetXMax(), box.GetYMax(), box.GetZMax()];
    places.push([least, most].map((corner) => corner.map(roundOff).join(' ')).join(' to '));
  }
  return places;
}

const roundOff = (value: number) => Math.round(value * 1000) / 1000 + 0;

/** What the entities of one type say, without the numbers of others. */
function readEntities(file: Uint8Array, type: string): string[] {
  // The writer breaks long entities into lines, so these are joined first. As a bracket has to
  // follow the type, "PRODUCT" doesn't find PRODUCT_DEFINITION as well.
  const text = new TextDecoder().decode(file).replaceAll(/\n */g, '');
  const entities = text.matchAll(new RegExp(`= ${type}\\(([^;]*)\\);`, 'g'));
  return Array.from(entities, ([, values = '']) => values.replaceAll(/#\d+/g, '#'));
}

test('copies of a solid are one product, and each has its name, place and colour', async () => {
  const file = await exportModel(`[
    { shape: rod.clone().translate(5, 0, 0), name: 'Größe 1', color: '#336699' },
    { shape: rod.clone().rotate(90), name: "Rod's", color: 'blue', opacity: 0.25 },
    { shape: makeBox([0, 0, 0], [1, 1, 1]), name: 'assembly' },
  ]`);
  // A quarter turn about z takes (x, y) to (-y, x), so the base of the second rod, 1 by 2, comes
  // to span -2 to 0 in x and 0 to 1 in y.
  expect(readPlaces(file)).toEqual(['5 0 0 to 6 2 3', '-2 0 0 to 0 1 3', '0 0 0 to 1 1 1']);
  const [size, rod] = [String.raw`'Gr\X2\00F600DF\X0\e 1'`, String.raw`'Rod\X2\0027\X0\s'`];
  // Three products in all: the assembly, one for both rods, which is named after the first copy,
  // and the box, which may have the same name as the assembly.
  expect(readEntities(file, 'PRODUCT')).toEqual(
    ["'assembly'", size, "'assembly'"].map((name) => `${name},${name},'',(#)`),
  );
  // The second rod's own name appears only here, on its place in the assembly.
  expect(readEntities(file, 'NEXT_ASSEMBLY_USAGE_OCCURRENCE')).toEqual(
    [size, rod, "'assembly'"].map((name) => expect.stringContaining(`${name},${name},''`)),
  );
  // The hexadecimal pairs 33, 66 and 99 are 51, 102 and 153 of 255, hence 0.2, 0.4 and 0.6.
  expect(readEntities(file, 'COLOUR_RGB')).toEqual(["'',0.2,0.4,0.6", "'',0.,0.,1."]);
  // An opacity of 0.25 is a transparency of 1 - 0.25 = 0.75. The opaque copy has no such entity.
  expect(readEntities(file, 'SURFACE_STYLE_TRANSPARENT')).toEqual(['0.75']);
  // The product has its first copy's colour.
  expect(readEntities(file, 'STYLED_ITEM')).toHaveLength(1);
  expect(readEntities(file, 'OVER_RIDING_STYLED_ITEM')).toHaveLength(2);
});

test('letters of long names have their codes in one line', async () => {
  const file = await exportModel(`[{ shape: rod, name: '𝒳' + 'Шестерня'.repeat(9) }]`);
  // Four digits for each of the eight letters, so nine repeats make a run of 288 digits.
  const letters = '042804350441044204350440043D044F';
  const name = `'\\X4\\0001D4B3\\X0\\\\X2\\${letters.repeat(9)}\\X0\\'`;
  // Seven pieces mean that the name occurs six times. The text is searched as it was written,
  // because readEntities joins broken lines and would hide a break within the codes.
  expect(new TextDecoder().decode(file).split(name)).toHaveLength(7); // the assembly of a single part has its name
});

test('a product has its density, and names of faces and frames in its own frame', async () => {
  // Each frame lies 1/3 past the corner of its own copy, so both copies describe the same point
  // once their places are taken off. Otherwise they couldn't share one product.
  const file = await exportModel(
    `[5, 1 / 3].map((x) => ({
      shape: rod.clone().translate(x, 0, 0),
      density: 7.85,
      interfaces: { end, mount: frameAt(x + 1 / 3, 0, 3) },
    }))`,
    { unit: { length: 'meter' } },
  );
  expect(readEntities(file, 'MANIFOLD_SOLID_BREP')).toHaveLength(1); // and none of earlier exports
  expect(readEntities(file, 'MEASURE_REPRESENTATION_ITEM')).toEqual([
    "'g/cm3',POSITIVE_RATIO_MEASURE(7.85),#",
  ]);
  // One named face for two copies, since the name belongs to the product that they share.
  expect(readEntities(file, 'ADVANCED_FACE').filter((name) => !name.startsWith("''"))).toEqual([
    expect.stringMatching(/^'end',/),
  ]);
  expect(readEntities(file, 'AXIS2_PLACEMENT_3D')).toContain("'mount',#,#,#");
  // The frame's origin in metres: 1/3 mm from the product's corner along x, and 3 mm up.
  expect(readEntities(file, 'CARTESIAN_POINT')).toContain("'',(0.000333333333,0.,0.003)");
  expect(readEntities(file, 'ADVANCED_BREP_SHAPE_REPRESENTATION')).toEqual(["'',(#,#,#),#"]);
  expect(readPlaces(file)).toEqual(['5 0 0 to 6 2 3', '0.333 0 0 to 1.333 2 3']);
});

test('the top of an outline with round corners keeps its name', async () => {
  const file = await exportModel(`[['Box', 20], ['Lid', 10]].map(([name, width]) => ({
    shape: drawRoundedRectangle(width, 10, 2).sketchOnPlane('XY').extrude(3),
    name,
    interfaces: { end, foot: face((f) => f.inPlane('XY', 0)) },
  }))`);
  const model = (await readStepEvidence(file))!;
  for (const part of [model.part('Box'), model.part('Lid')]) {
    // The highest z of each named face tells the two apart: 3 for the top and 0 for the bottom.
    // Both parts use the same names, so each has to be looked up within its own part.
    const heights = ['end', 'foot'].map((name) => part.place(name).bounds.value.max[2]);
    expect(heights).toEqual([expect.closeTo(3), expect.closeTo(0)]);
  }
});

test('equal parts of two calls may have two densities, also when the second call is answered', async () => {
  // Takes the model through a snapshot and back before the export, so what tells equal solids
  // apart has to survive that too.
  const exportReused = async (returned: string) => {
    const kernel = await startKernel<ReplicadHandle>(replicad(), {
      'a.ts': `
        import { makeBox } from 'replicad';
        const cube = () => makeBox([0, 0, 0], [1, 1, 1]);
        const rod = () => makeBox([0, 0, 0], [1, 2, 6]).split('XY', 3).negative;
        export default () => ${returned};`,
    });
    Object.assign(kernel.runtime, { compute: { status: 'on' } });
    const snapshot = await kernel.serialize(await kernel.evaluate('a.ts'));
    const { files } = await kernel.export('step', (await kernel.restore(snapshot!))!);
    return files[0]!.bytes;
  };
  // The rods at 0 and 15 have density 2 and share a product, the one at 10 has density 1 and gets
  // its own, and the cube is the third. That makes three solids for four places.
  const file = await exportReused(`[rod, cube, rod, rod].map((make, index) => ({
    shape: make().translate(5 * index, 0, 0),
    density: [2, 3, 1, 2][index],
  }))`);
  expect(readEntities(file, 'MANIFOLD_SOLID_BREP')).toHaveLength(3);
  expect(readEntities(file, 'MEASURE_REPRESENTATION_ITEM')).toEqual(
    [2, 3, 1].map((density) => expect.stringContaining(`(${density}.)`)),
  );
  // Sorted as text, so the test doesn't depend on the order in which the reader finds the solids.
  expect(readPlaces(file).toSorted()).toEqual([
    '0 0 0 to 1 2 3',
    '10 0 0 to 11 2 3',
    '15 0 0 to 16 2 3',
    '5 0 0 to 6 1 1',
  ]);
  // Here the solid is made by one call and then cloned, so both entries are copies of the same one
  // and can't differ in density.
  const copied = `[rod()].flatMap((one) => [
    { shape: one.clone().translate(5, 0, 0), density: 1 },
    { shape: one, density: 2 },
  ])`;
  await expect(exportReused(copied)).rejects.toMatchObject({
    issues: [{ message: expect.stringMatching(/conflicting densities$/) }],
  });
});

test('mirrored and scaled solids keep their form', async () => {
  const file = await exportModel(`[
    rod,
    placeRod((placement, oc) =>
      placement.SetMirror(new oc.gp_Ax2(new oc.gp_Pnt(0, 0, 0), new oc.gp_Dir(1, 0, 0))),
    ),
    placeRod((placement) => placement.SetScaleFactor(2)),
  ]`);
  // A gp_Ax2 mirrors in the plane across its main direction, here x, so 0 to 1 becomes -1 to 0.
  // Doubling takes 1, 2, 3 to 2, 4, 6.
  expect(readPlaces(file)).toEqual(['0 0 0 to 1 2 3', '-1 0 0 to 0 2 3', '0 0 0 to 2 4 6']);
});

test('hollow parts keep their round corners, also mirrored', async () => {
  const corner = ((10 - 3 * Math.PI) / (4 - Math.PI)) * (1 / 3); // how far what a round takes lies from the edge
  // A cylinder less the ring that rounding its bottom edge takes away. The ring's section is a
  // square less a quarter circle, (1 - π/4) · round², and its volume is that area times the path
  // of its centroid, which lies about 0.223 · round inside the wall.
  const rounded = (radius: number, height: number, round: number) =>
    Math.PI * radius ** 2 * height -
    2 * Math.PI * (radius - corner * round) * (1 - Math.PI / 4) * round ** 2;
  const file = await exportModel(`[false, true].map((isMirrored) => {
    const cup = makeCylinder(6, 30)
      .fillet(3, (edges) => edges.inPlane('XY'))
      .shell(1, (faces) => faces.inPlane('XY', 30));
    return isMirrored ? cup.mirror('YZ', [20, 0, 0]) : cup;
  })`);
  // Walls of 1 leave a hollow of radius 5 and height 29, whose round is 3 - 1 = 2. The cup comes
  // to about 3328 - 2253 = 1075; a lost round on either side would change that.
  const volume = rounded(6, 30, 3) - rounded(5, 29, 2);
  expect(await readSolidVolumes({ name: 'cups.step', bytes: file })).toEqual([
    expect.closeTo(volume),
    expect.closeTo(volume),
  ]);
});

test('a rim keeps its volume where a spoke is joined to its seam and rounded', async () => {
  // The spoke's tilt lifts its outer end to about 55 · sin 12° = 11.4, which brings it into the
  // rim, whose centre runs at radius 55 and height 13. The rim is revolved from the XZ plane, so
  // its seam lies where the spoke enters. Only edges that are neither lines nor circles are
  // rounded, which picks the joint.
  const file = await exportModel(`makeBox([0, -7, -4], [55, 7, 4])
    .rotate(-12, [0, 0, 0], [0, 1, 0])
    .fuse(drawCircle(7.5).translate(55, 13).sketchOnPlane('XZ').revolve())
    .fillet(1, (e) => e.not((f) => f.ofCurveType('LINE')).not((f) => f.ofCurveType('CIRCLE')))`);
  // With 0 digits, the volume may be off by less than 0.5.
  expect(await readSolidVolumes({ name: 'rim.step', bytes: file })).toEqual([
    expect.closeTo(66_601.5, 0),
  ]);
});

test('an export leaves a mirrored solid as it was', async () => {
  const kernel = await startKernel<ReplicadHandle>(replicad(), {
    'a.ts': `
      import { makeBaseBox } from 'replicad';
      export default () => makeBaseBox(1, 2, 3).mirror('XZ', [9, 0, 0]);`,
  });
  const handle = await kernel.evaluate('a.ts');
  const { shape } = handle.shapes[0]!;
  // The handle still holds this shape after the export, so a change made to it while writing would
  // show up in later uses.
  const before = shape.serialize();
  await kernel.export('step', handle);
  expect(shape.serialize()).toBe(before);
});

test('a solid without a size is left out', async () => {
  // The flat shape also declares a face at height 3, which it doesn't have. That mustn't make the
  // export fail.
  const file = await exportModel(
    "[rod, { shape: drawRectangle(1, 1).sketchOnPlane('XY').extrude(0), interfaces: { end } }]",
  );
  expect(readPlaces(file)).toEqual(['0 0 0 to 1 2 3']);
});

test('the axes are those that the export asks for', async () => {
  const file = await exportModel('rod', { coordinateSystem: 'y-up' });
  // With y up, (x, y, z) is written as (x, z, -y): the height of 3 becomes the extent in y, and
  // the depth of 2 runs from 0 down to -2 in z.
  expect(readPlaces(file)).toEqual(['0 0 -2 to 1 3 0']);
});

test('drawings are written as the faces that they bound', async () => {
  const file = await exportModel(`[
    {
      shape: drawRectangle(4, 2).cut(drawCircle(0.5)),
      interfaces: { plate: face((f) => f), mount: frameAt(0, 0, 0) },
    },
    drawCircle(1).fuse(drawCircle(1).translate(9, 0)),
  ]`);
  // The second drawing consists of two circles that don't touch, so it gives two faces and the
  // file has three.
  expect(readPlaces(file, 'FACE')).toEqual([
    '-2 -1 0 to 2 1 0',
    '-1 -1 0 to 1 1 0',
    '8 -1 0 to 10 1 0',
  ]);
  expect(readEntities(file, 'ADVANCED_FACE')).toContainEqual(expect.stringMatching(/^'plate',/));
  expect(readEntities(file, 'AXIS2_PLACEMENT_3D')).toContain("'mount',#,#,#");
});

test('points have names', async () => {
  const file = await exportModel("[{ shape: makeVertex([1, 2, 3]), name: 'Start' }]");
  expect(readEntities(file, 'PRODUCT')).toContain("'Start','Start','',(#)");
});

// Pairs of a model's result and the message that refuses it. In the second and third, the clone
// shares its solid with "rod", so leaving out the density or the interface counts as a difference.
// In the last, both names pick the same face.
test.for([
  [
    '[{ shape: rod, density: -1 }]',
    'Metrova: entry 0 must declare a finite positive density in g/cm3',
  ],
  [
    "[{ shape: rod, name: 'A', density: 1 }, { shape: rod.clone(), name: 'B' }]",
    "Metrova: prototypeHash 1 is shared by occurrences 'A' and 'B' with conflicting densities",
  ],
  [
    "[{ shape: rod, name: 'A' }, { shape: rod.clone(), name: 'B', interfaces: { end } }]",
    "Metrova: prototypeHash 1 is shared by occurrences 'A' and 'B' but their resolved interface sets differ",
  ],
  [
    "[{ shape: rod, name: 'A', interfaces: { end, other: end } }]",
    "Metrova interface 'other' on entry 'A': two interfaces cannot share one face",
  ],
] as const)('refuses %s', async ([returned, message]) => {
  // The list has to match in full, so a second issue would fail the test.
  await expect(exportModel(returned)).rejects.toMatchObject({ issues: [{ message }] });
});
