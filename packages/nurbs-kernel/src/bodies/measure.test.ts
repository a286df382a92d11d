/*
 * Checks the body measures in four ways: against closed formulas, against the sum of two pieces
 * cut from one body, against a box built directly where a moved copy should lie, and against
 * OpenCascade's own integration. The first three go through the kernel's calls and its numbered
 * bodies. The last builds native shapes with the small makers at the end and hands their data
 * straight to `measureBody`. Both modules are awaited at the top, since the table of solids calls
 * the kernel while the file loads.
 */
import { builtInOcctBuild, initOcct, type TopoDS_Shape } from '@zorlen/opencascade';
import { expect, test } from 'vitest';
import { createKernelModule } from '../index.ts';
import { type KernelCalls } from '../contract.ts';
import { enumerations } from '../records.ts';
import { createBody } from './body.ts';
import { type MassRecord, measureBody } from './measure.ts';

const kernel = (await createKernelModule()) as unknown as KernelCalls;
const ignore = () => undefined;
const oc = await initOcct({
  ...builtInOcctBuild('single'),
  onOutput: ignore,
  onError: ignore,
});

const { PI } = Math;

/**
 * Areas count every bounding face. The cone has a slant of √(5² + 12²) = 13, so 65π for its side
 * and 25π for its base give 90π. The quarter ball has 36π of sphere and two half discs of 18π
 * each.
 */
const solids: readonly (readonly [name: string, id: number, volume: number, area: number])[] = [
  ['box', kernel.create_box([1000, 0, 0], 10, 5, 3), 150, 190],
  ['cylinder', kernel.create_cylinder([0, 0, 0], 5, 10), 250 * PI, 150 * PI],
  ['cone', kernel.create_cone([0, 0, 0], 5, 0, 12), 100 * PI, 90 * PI],
  ['ball', kernel.create_sphere([1, 2, 3], 5), (500 / 3) * PI, 100 * PI],
  ['ring', kernel.create_torus([0, 0, 0], 5, 1), 10 * PI ** 2, 20 * PI ** 2],
  ['quarter of a ball', kernel.create_partial_sphere([0, 0, 0], 6, 30, 90), 72 * PI, 72 * PI],
];

for (const [name, id, volume, area] of solids) {
  test(`a ${name} is as large as its formula says`, () => {
    // The loose accuracy has to come first: a kept record serves any later request that is no
    // stricter, so after 1e-10 the run with 1e-4 would integrate nothing.
    for (const accuracy of [1e-4, 1e-10]) {
      const found = kernel.brep_measure(id, accuracy);
      expect(found.volume / volume).toBeCloseTo(1, 13);
      expect(found.area / area).toBeCloseTo(1, 13);
      expect(found.converged).toBe(true);
    }
  });
}

test('the pieces of a free-form face measure what the whole does', () => {
  const plate = kernel.create_box([0, 0, 0], 20, 20, 5);
  // Only the top lies wholly at z = 5; an interior point of a side face is lower.
  const top = kernel.brep_faces(plate).find((face) => kernel.face_interior_point(face)[2] === 5)!;
  const whole = kernel.push_face(plate, top, [9, 8, 5], [0, 0, 1], [], 6, 2, false);
  const { DIFFERENCE, INTERSECTION } = enumerations.BooleanOp;
  const measured = [DIFFERENCE, INTERSECTION].map((operation) => {
    const drill = kernel.create_cylinder([11, 10, -5], 4, 20); // through the side of the bump
    return kernel.brep_measure(kernel.boolean(kernel.copy_brep(whole), drill, operation), 1e-9);
  });
  const { volume } = kernel.brep_measure(whole, 1e-9);
  // The plain plate has 20 · 20 · 5 = 2000, so this makes sure that the push really added a bump
  // before the pieces are compared.
  expect(volume).toBeGreaterThan(2020);
  expect((measured[0]!.volume + measured[1]!.volume) / volume).toBeCloseTo(1, 9);
});

/** The volume, the centre and the moments about the world's origin. */
function aroundOrigin({ volume, origin, first_moments, second_moments }: MassRecord) {
  const first = origin.map((at, axis) => first_moments[axis]! + volume * at);
  const pairs = [
    [0, 0],
    [1, 1],
    [2, 2],
    [1, 2],
    [2, 0],
    [0, 1],
  ] as const;
  // With x = origin + r, the product of two coordinates integrates to these four terms. For the
  // box at [1, 2, 3], xx is 16 about its middle, and 48 · 2² = 192 more makes 208.
  const second = pairs.map(
    ([a, b], i) =>
      second_moments[i]! +
      origin[a] * first_moments[b] +
      origin[b] * first_moments[a] +
      volume * origin[a] * origin[b],
  );
  return { volume, first, second };
}

test('moments follow a body that is turned and shifted', () => {
  const box = kernel.create_box([1, 2, 3], 2, 4, 6);
  kernel.brep_measure(box, 1e-8); // known before the copy is made
  const copy = kernel.copy_brep(box);
  // x becomes y, y becomes z, z becomes x, then 10 along x.
  kernel.transform_brep(copy, [0, 1, 0, 0, 0, 0, 1, 0, 1, 0, 0, 0, 10, 0, 0, 1]);
  const { first, second } = aroundOrigin(kernel.brep_measure(copy, 1e-8));
  // The box spans 1–3, 2–6 and 3–9, so the copy spans 13–19, 1–3 and 2–6. Three different sides
  // make a mixed-up axis show.
  const placed = aroundOrigin(kernel.brep_measure(kernel.create_box([13, 1, 2], 6, 2, 4), 1e-8));
  for (const [i, moment] of first.entries()) expect(moment).toBeCloseTo(placed.first[i]!, 9);
  for (const [i, moment] of second.entries()) expect(moment).toBeCloseTo(placed.second[i]!, 8);
});

/**
 * Functions rather than shapes, so that each native shape is made inside its own test and released
 * there.
 */
const shapes: readonly (readonly [name: string, make: () => TopoDS_Shape])[] = [
  ['a block with a slanted hole', () => cut(block(), cylinder([10, 10, -5], [0.3, 0.2, 1], 4))],
  [
    'crossing rods',
    () => fuse(cylinder([0, 0, -15], [0, 0, 1], 5), cylinder([-15, 0, 0], [1, 0, 0], 3)),
  ],
  ['a block with rounded edges', () => rounded(block(), 2)],
  [
    'a spline through circles with a hole',
    () => cut(tower(), cylinder([-15, 0, 10], [1, 0, 0], 1.5)),
  ],
];

for (const [name, make] of shapes) {
  test(`${name} is measured as OpenCascade's most careful way does`, () => {
    using shape = make();
    using judged = new oc.GProp_GProps();
    // Gauss–Kronrod integration with a tolerance of 1e-12; at unit density, the mass it yields is
    // the volume.
    oc.BRepGProp.VolumePropertiesGK(shape, judged, 1e-12, false, false, false, false, false);
    const { data } = createBody(oc, shape);
    const found = measureBody(data, 1e-9);
    expect(found.volume / judged.Mass()).toBeCloseTo(1, 10);
    expect(found.converged).toBe(true);
    // The three ways to integrate a volume agree where the faces close up.
    for (const field of found.field_volumes) expect(field / found.volume).toBeCloseTo(1, 9);
  });
}

type Numbers = readonly [number, number, number];

function block(): TopoDS_Shape {
  using maker = new oc.BRepPrimAPI_MakeBox(20, 20, 10);
  return maker.Shape();
}

function axes(origin: Numbers, direction: Numbers) {
  using point = new oc.gp_Pnt(...origin);
  // A `gp_Dir` is normalized, so directions such as [0.3, 0.2, 1] needn't have unit length.
  using along = new oc.gp_Dir(...direction);
  return new oc.gp_Ax2(point, along);
}

function cylinder(origin: Numbers, direction: Numbers, radius: number): TopoDS_Shape {
  using place = axes(origin, direction);
  using maker = new oc.BRepPrimAPI_MakeCylinder(place, radius, 30);
  return maker.Shape();
}

function cut(one: TopoDS_Shape, other: TopoDS_Shape): TopoDS_Shape {
  using progress = new oc.Message_ProgressRange();
  using maker = new oc.BRepAlgoAPI_Cut(one, other, progress);
  return maker.Shape();
}

function fuse(one: TopoDS_Shape, other: TopoDS_Shape): TopoDS_Shape {
  using progress = new oc.Message_ProgressRange();
  using maker = new oc.BRepAlgoAPI_Fuse(one, other, progress);
  return maker.Shape();
}

function rounded(shape: TopoDS_Shape, radius: number): TopoDS_Shape {
  using maker = new oc.BRepFilletAPI_MakeFillet(shape, oc.ChFi3d_FilletShape.ChFi3d_Rational);
  const { TopAbs_EDGE, TopAbs_SHAPE } = oc.TopAbs_ShapeEnum;
  using edges = new oc.TopExp_Explorer(shape, TopAbs_EDGE, TopAbs_SHAPE);
  // The explorer meets an edge once for each face beside it, so the block's 12 edges come up 24
  // times, with the same radius each time.
  for (; edges.More(); edges.Next()) maker.Add(radius, oc.TopoDS.Edge(edges.Current()));
  return maker.Shape();
}

function tower(): TopoDS_Shape {
  // True asks for a solid instead of a shell, false for a smooth surface through the circles
  // instead of ruled pieces between them.
  using maker = new oc.BRepOffsetAPI_ThruSections(true, false, 1e-6);
  for (const [height, radius] of [
    [0, 5],
    [10, 3],
    [20, 6],
    [30, 2],
  ] as const) {
    using place = axes([0, 0, height], [0, 0, 1]);
    using circle = new oc.gp_Circ(place, radius);
    using edge = new oc.BRepBuilderAPI_MakeEdge(circle);
    using wire = new oc.BRepBuilderAPI_MakeWire(edge.Edge());
    maker.AddWire(wire.Wire());
  }
  using progress = new oc.Message_ProgressRange();
  maker.Build(progress);
  return maker.Shape();
}
