/*
 * Compares assemblies whose copies are placed by the text of the STEP file with the same files as
 * the importer reads them whole. Both models get the looks from the text and become scenes, whose
 * parts are then compared by look and by measures of each face that don't depend on the triangles.
 * A second measure compares the number of triangles. The last test holds files for which
 * `readStepCopies` has to give nothing.
 */
import type { FaceGroup, GlbScenePrimitive } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { createBrepScene } from './brep-scene.ts';
import { writeRandomAssembly } from './fixtures/random-assembly.ts';
import { loadOcctBackend, type OcctModel, type ReadModel } from './load-occt-backend.ts';
import { readStepCopies } from './step-copies.ts';
import { readText, withLooksOfText, type ReadText } from './step-looks.ts';

const backend = await loadOcctBackend();
const settings = {
  linearUnit: 'millimeter',
  linearDeflectionType: 'absolute_value',
  linearDeflection: 0.05,
  angularDeflection: 0.35,
} as const;

function drawnParts(model: OcctModel | undefined, { looks }: ReadText) {
  // Fails here with a clear message if there is no model, which also makes the cast below hold.
  expect(model).toMatchObject({ success: true });
  const { nodes } = createBrepScene(withLooksOfText(model as ReadModel, looks), {
    includeEdges: true,
    includeTopology: true,
    coordinateSystem: 'z-up',
    unit: { length: 'millimeter' },
  });
  return nodes.map(({ name, primitives: [surface, edges] }) => ({
    look: {
      name,
      color: surface!.material.pbrMetallicRoughness!.baseColorFactor!.map((part) =>
        part.toFixed(4),
      ),
      isClosed: !surface!.material.doubleSided,
      edges: edges!.positions.length,
    },
    faces: facesOf(surface!),
  }));
}

/** The size, middle, direction and colour of each face, however it is divided into triangles. */
function facesOf({ positions, normals, colors, indices, extras }: GlbScenePrimitive): number[][] {
  const at = (values: Float32Array | undefined, index: number) =>
    values ? [...values.subarray(index * 3, index * 3 + 3)] : [];
  return (extras!['faceGroups'] as FaceGroup[]).map(({ start, count }) => {
    // Place 0 holds the area, 1 to 3 the position, 4 to 6 the normal and 7 to 9 the colour, if
    // there is one.
    const sums = Array.from({ length: colors ? 10 : 7 }, () => 0);
    for (let corner = start; corner < start + count; corner += 1) {
      // Goes back to the first corner of the triangle: corner 7 belongs to the one that starts at
      // 6.
      const first = corner - (corner % 3);
      const [a, b, c] = [0, 1, 2].map((end) => at(positions, indices![first + end]!)) as Triangle;
      // Each of x, y and z holds that coordinate of the two sides that leave corner a, ready for
      // the cross product.
      const [x, y, z] = [0, 1, 2].map((axis) => [
        b[axis]! - a[axis]!,
        c[axis]! - a[axis]!,
      ]) as Sides;
      const normal = [
        y[0] * z[1] - z[0] * y[1],
        z[0] * x[1] - x[0] * z[1],
        x[0] * y[1] - y[0] * x[1],
      ];
      // The cross product is twice as long as the area, and each corner gets a third of that.
      // Sides of 3 and 4 at a right angle give 12 / 6 = 2 for each corner, which add up to the
      // area of 6.
      const area = Math.hypot(...normal) / 6;
      const own = [positions, normals, colors].flatMap((values) => at(values, indices![corner]!));
      // The leading 1 adds the weight itself at place 0, so that the area is summed along with the
      // rest.
      for (const [place, value] of [1, ...own].entries()) sums[place]! += value * area;
    }
    // Dividing by the area turns the sums into averages, which stay the same when a flat face is
    // cut into other triangles.
    return sums.map((sum, place) => (place === 0 ? sum : sum / sums[0]!));
  });
}

type Triangle = [number[], number[], number[]];
type Sides = [x: [number, number], y: [number, number], z: [number, number]];

test.for([1, 7, 20, 33])(
  'copies that are placed by the text look as the importer shows them (%i)',
  (seed) => {
    const bytes = writeRandomAssembly(seed);
    const text = readText(bytes)!;
    const whole = drawnParts(backend.ReadStepFile(bytes, settings), text);
    const copies = drawnParts(readStepCopies(backend, text, settings), text);
    expect(copies.length).toBeGreaterThan(10);
    // The lists are compared in order, so the copies must also come in the importer's order.
    expect(copies.map(({ look }) => look)).toEqual(whole.map(({ look }) => look));
    for (const [index, { faces }] of copies.entries()) {
      const expected = whole[index]!.faces.flat();
      // Numbers are paired by their place in the flat lists, which relies on both models having
      // their faces in the same order.
      const misses = faces.flat().map((value, at) => Math.abs(value - expected[at]!));
      expect(Math.max(...misses)).toBeLessThan(0.01);
    }

    // Passes if the counts differ by less than 5 percent.
    expect(finenessOf(bytes)).toBeCloseTo(1, 1);
  },
);

/** The triangles of copies by those that the importer makes, where they are to be as fine as the whole is large. */
function finenessOf(bytes: Uint8Array): number {
  // The ratio refers to the size of the whole model. Applied to a part alone it would mesh too
  // finely: 3e-4 of 1000 mm is 0.3 mm, but of a part of 50 mm only 0.015 mm.
  const bySize = {
    ...settings,
    linearDeflectionType: 'bounding_box_ratio',
    linearDeflection: 3e-4,
  } as const;
  // The lengths count corners, three for each triangle, which cancels out in the quotient.
  const [own, importer] = [
    readStepCopies(backend, readText(bytes)!, bySize)!,
    backend.ReadStepFile(bytes, bySize) as ReadModel,
  ].map(({ meshes }) => meshes.reduce((sum, { index }) => sum + index.array.length, 0));
  return own! / importer!;
}

test('balls, which have one corner, are meshed for their own size', () => {
  // Turns every shell into one spherical face of radius 90 around (0, 0, 90). Its only vertex is
  // at the origin, so a box around the corners has no size, although the ball is 180 wide.
  const balls = new TextDecoder()
    .decode(writeRandomAssembly(1))
    .replaceAll('FACETED_BREP', 'MANIFOLD_SOLID_BREP')
    .replaceAll(/CLOSED_SHELL\('',\(.*?\)\)/g, "CLOSED_SHELL('',(#9001))")
    .replace(
      'ENDSEC;\nEND',
      `#9001=ADVANCED_FACE('',(#9002),#9005,.T.);
      #9002=FACE_BOUND('',#9003,.T.); #9003=VERTEX_LOOP('',#9004); #9004=VERTEX_POINT('',#9007);
      #9005=SPHERICAL_SURFACE('',#9006,90.); #9006=AXIS2_PLACEMENT_3D('',#9008,$,$);
      #9007=CARTESIAN_POINT('',(0.,0.,0.)); #9008=CARTESIAN_POINT('',(0.,0.,90.));
      $&`,
    );
  expect(finenessOf(new TextEncoder().encode(balls))).toBeCloseTo(1, 1);
});

test('scaled copies, and parts that the text doesn’t place, are left to the importer', () => {
  const plain = new TextDecoder().decode(writeRandomAssembly(1));
  // Each text has one obstacle: a placement that scales by 2, a placement that is gone, a solid
  // that belongs to no part, a part told twice, and axes whose reference direction equals the axis
  // itself.
  const changed = [
    plain.replace(
      /ITEM_DEFINED_TRANSFORMATION\('','',#\d+,(#\d+)\)/,
      "CARTESIAN_TRANSFORMATION_OPERATOR_3D('',$,$,$1,2.,$)",
    ),
    plain.replace(/CONTEXT_DEPENDENT_SHAPE_REPRESENTATION\([^)]*\)/, "DIRECTION('',(0.,0.,1.))"),
    plain.replace('ENDSEC;\nEND', "#9999=MANIFOLD_SOLID_BREP('',$);\n$&"),
    plain.replace(/#\d+(=SHAPE_DEFINITION_REPRESENTATION.*\n)/, '$&#9999$1'), // tells a part twice
    plain.replaceAll(/(AXIS2_PLACEMENT_3D\('',#\d+,(#\d+)),#\d+/g, '$1,$2'), // doesn't tell how it is turned
  ];
  for (const text of changed) {
    const read = readText(new TextEncoder().encode(text))!;
    // The text is still read with its looks, so it is `readStepCopies` that declines.
    expect(read.looks.length).toBeGreaterThan(10);
    expect(readStepCopies(backend, read, settings)).toBeUndefined();
  }
});
