/*
 * Runs whole modelling programs through one engine and compares the solids they leave with sizes
 * worked out by hand. The helpers at the top are pieces of program text, which the tests join into
 * sources, so names such as `body` and tags such as `front` must agree between a piece and what is
 * added to it. Expected volumes are written as formulas in cubic millimetres. Because the engine
 * and its heap are shared by all tests, the last ones also check that a refused program doesn't
 * disturb the next one and that repeated edits don't make the heap grow.
 */
import { expect, test } from 'vitest';
import { startPrograms, type MeasuredSolid } from '../fixtures/start-programs.ts';
import { helpersFor } from './native-helpers.ts';

/**
 * Started once for the whole file. The tests rely on `run` giving the solids of its own program
 * alone: `toMatchObject` also compares the length of a list, so a body left over from an earlier
 * program would fail them.
 */
const { engine, heap, meshedVolumes, oc, run } = await startPrograms();

/**
 * Runs counterclockwise from the origin, so front lies at y = 0, right at x = 20, back at y = 10
 * and left at x = 0. The directions and boxes expected further down depend on this.
 */
const rectangle = `startSketchOn(XY)
  |> startProfile(at = [0, 0])
  |> line(end = [20, 0], tag = $front)
  |> line(end = [0, 10], tag = $right)
  |> line(end = [-20, 0], tag = $back)
  |> close(tag = $left)`;
/** A block of 20 × 10 × 10 mm. */
const body = `body = extrude(${rectangle}, length = 10, tagEnd = $top)`;
/**
 * A cylinder as high as the block, with a volume of 10πr². Standing in the middle, `post(10, 5,
 * 2)` takes 40π from the block; `post(10, 0, 2)` has its axis on the front side and takes half of
 * that, 20π.
 */
const post = (x: number, y: number, radius: number) =>
  `extrude(circle(startSketchOn(XY), center = [${x}, ${y}], radius = ${radius}), length = 10)`;
/**
 * A rectangle 2 wide and 3 high whose left side is at `x`. Turned about the sketch's Y axis, x = 5
 * gives a ring of π(49 - 25) · 3 = 72π, x = 0 a full cylinder of 12π, and x = -1 lies on both
 * sides of the axis, which is refused.
 */
const onAxis = (x: number) => `startSketchOn(XZ)
  |> startProfile(at = [${x}, 0])
  |> line(end = [2, 0])
  |> line(end = [0, 3])
  |> line(end = [-2, 0])
  |> close()`;

/**
 * Only a sketch, to be extruded, swept or copied by the caller. Its centre is the origin, where
 * the paths of `corner` and `bentPipe` begin.
 */
const disc = (radius: number) => `circle(startSketchOn(XY), center = [0, 0], radius = ${radius})`;
/**
 * Two lines of 10 mm that meet at a right angle. A ring of radii 2 and 1 swept along them has an
 * area of 3π and a middle line of 20 mm, hence the 60π.
 */
const corner = `path = startSketchOn(XZ) |> startProfile(at = [0, 0]) |> line(end = [0, 10]) |> line(end = [10, 0])`;
/**
 * The bend has a radius of only 3 mm. A disc of radius 4 reaches past its centre, and a square
 * with a corner 3 mm from the path touches it; both are refused.
 */
const bentPipe = (profile: string) => `path = startSketchOn(XZ)
  |> startProfile(at = [0, 0])
  |> line(end = [0, 10])
  |> tangentialArc(angle = -90, radius = 3)
  sweep(${profile}, path = path)`;

/**
 * The result starts with a settings line, so it is used as a whole program and not put into
 * another one. At 30° a disc of radius 5 shrinks to a tip after 5 / tan 30° ≈ 8.66 mm: a length of
 * 2 leaves a cut-off cone, and a length of 9 is refused.
 */
const drafted = (profile: string, length: number, degrees: number) =>
  `@settings(experimentalFeatures = allow)
  extrude(${profile}, length = ${length}, draftAngle = ${degrees}deg)`;
/** The radius of 5 mm after 2 mm of a draft of 30°. */
const END = 5 - 2 * Math.tan(Math.PI / 6);

/** What a curve through (-50, 0), (0, 1) and (50, 0) covers to both sides of its middle. */
const lens = (half: number) =>
  1250.5 ** 2 * Math.asin(half / 1250.5) + half * Math.sqrt(1250.5 ** 2 - half ** 2) - 2499 * half;

/** A plate with a gently curved top, and a window of which one side almost follows it. */
const curvedPlate = `plate = startSketchOn(XZ)
    |> startProfile(at = [-50, -5])
    |> line(endAbsolute = [50, -5])
    |> line(endAbsolute = [50, 5])
    |> arc(interiorAbsolute = [0, 6], endAbsolute = [-50, 5])
    |> close()
    |> extrude(length = 100, symmetric = true)
  window = startSketchOn(XY)
    |> startProfile(at = [-30, 0])
    |> line(endAbsolute = [30, 0])
    |> line(endAbsolute = [30.001, 10])
    |> line(endAbsolute = [-30, 10])
    |> close()
    |> extrude(length = 60, symmetric = true)`;
/** What the window takes out of the plate. */
const WINDOW = 10 * (600 + lens(30)) + 0.005 * (10 + 0.64);

/** What a fillet of 1 mm takes from each millimetre of a right-angled edge. */
const FILLET = 1 - Math.PI / 4;

// The volumes follow from the geometry, not from earlier results. The box without a lid, for
// example, loses a room of 18 × 8 × 9 mm, because 1 mm stays at each side and at the bottom: 2000
// - 1296 = 704. The hollow box keeps a lid too, so its room is only 8 mm high: 2000 - 1152 = 848.
// A chamfer of 1 mm takes half a cubic millimetre from each millimetre of an edge, so two edges of
// 20 mm cost 20 and leave 1980. Rows without a box have only their volume and soundness checked.
test.for<[what: string, source: string, volume: number, box?: number[][]]>([
  [
    'an extrusion to both sides',
    `extrude(${rectangle}, length = 4, bidirectionalLength = 2)`,
    1200,
    [
      [0, 0, -2],
      [20, 10, 4],
    ],
  ],
  [
    'a revolution',
    `revolve(${onAxis(5)}, axis = Y)`,
    Math.PI * (49 - 25) * 3,
    [
      [-7, -7, 0],
      [7, 7, 3],
    ],
  ],
  ['a quarter of a revolution', `revolve(${onAxis(5)}, axis = Y, angle = 90)`, Math.PI * 18],
  ['a revolution about its own side', `revolve(${onAxis(0)}, axis = Y)`, Math.PI * 12],
  [
    'an intersection',
    `${body}
    intersect([body, ${post(0, 0, 1)}])`,
    Math.PI * 2.5,
  ],
  [
    'a union of bodies that lie apart',
    `union([${post(0, 0, 1)}, ${post(10, 0, 1)}])`,
    Math.PI * 20,
  ],
  [
    'a body that was moved, turned and scaled',
    `${body}
    |> translate(x = 5)
    |> rotate(axis = Z, angle = 90, global = true)
    |> scale(factor = 2)`,
    16_000,
    [
      [-20, 5, 0],
      [0, 45, 20],
    ],
  ],
  [
    'a pin on a face that was cut before',
    `${body}
    cut = subtract([body], tools = [${post(10, 0, 2)}])
    extrude(circle(startSketchOn(cut, face = top), center = [5, 5], radius = 1), length = 5)`,
    2000 - Math.PI * 20 + Math.PI * 5,
  ],
  [
    'a fillet after a cut',
    `${body}
    subtract([body], tools = [${post(10, 5, 2)}])
    |> fillet(radius = 1, tags = [getNextAdjacentEdge(front)])`,
    2000 - Math.PI * 40 - FILLET * 10,
  ],
  [
    'a fillet after a union',
    `${body}
    union([body, ${post(20, 5, 2)}])
    |> fillet(radius = 1, tags = [getNextAdjacentEdge(front)])`,
    2000 + Math.PI * 20 - FILLET * 10,
  ],
  [
    'a chamfer on opposite edges',
    `${body}
    |> chamfer(length = 1, tags = [front, getOppositeEdge(front)])`,
    1980,
  ],
  ['a cone', drafted(disc(5), 2, 30), (Math.PI * 2 * (25 + END ** 2 + 5 * END)) / 3],
  [
    'a double cone',
    drafted(disc(5), 4, 30).replace('length = 4', 'length = 4, symmetric = true'),
    (Math.PI * 4 * (25 + END ** 2 + 5 * END)) / 3,
  ],
  [
    'a sweep round a corner',
    `${corner}
    sweep(${disc(2)} |> subtract2d(tool = ${disc(1)}), path = path)`,
    Math.PI * 60,
  ],
  [
    'a sweep along a smooth path',
    `path = startSketchOn(XZ)
      |> startProfile(at = [0, 0])
      |> line(end = [0, 10])
      |> tangentialArc(angle = -90, radius = 10)
    sweep(${disc(1)}, path = path)`,
    Math.PI * (10 + 5 * Math.PI),
  ],
  [
    'a spring',
    `coil = helix(axis = Z, radius = 10, length = 20, revolutions = 2, angleStart = 0)
    sweep(circle(startSketchOn(XZ), center = [10, 0], radius = 1), path = coil)`,
    Math.PI * Math.hypot(2 * 2 * Math.PI * 10, 20),
  ],
  [
    'a bar that was turned, and moved along its own axes',
    `${body} |> rotate(yaw = 90) |> translate(x = 50)`,
    2000,
    [
      [-10, 50, 0],
      [0, 70, 10],
    ],
  ],
  [
    'a ring that was scaled after a whole turn',
    `revolve(${onAxis(5)}, axis = Y) |> scale(factor = 2)`,
    Math.PI * (49 - 25) * 3 * 8,
  ],
  [
    'what is cut out of a hidden blank',
    `blank = ${body.replace('body = ', '')}
    part = subtract([hide(blank)], tools = [${post(10, 5, 2)}])`,
    2000 - Math.PI * 40,
  ],
  [
    'a wedge between constraints whose sizes are rounded',
    `@settings(defaultLengthUnit = mm)
    s = sketch(on = XY) {
      base = line(start = [var 0mm, var 0mm], end = [var 30mm, var 0mm])
      side = line(start = [var 30mm, var 0mm], end = [var 30mm, var 10mm])
      top = arc(start = [var 30mm, var 10mm], end = [var 0mm, var 0mm], center = [var 30mm, var -40mm])
      coincident([base.end, side.start])
      coincident([side.end, top.start])
      coincident([top.end, base.start])
      horizontalDistance([ORIGIN, side.end]) == 30mm
      verticalDistance([ORIGIN, side.end]) == 10mm
      horizontalDistance([ORIGIN, top.center]) == 30mm
      verticalDistance([ORIGIN, top.center]) == -40mm
      radius(top) == 50.00001mm
    }
    wedge = extrude(region(point = [25mm, 3mm], sketch = s), length = 1)`,
    // The sector below the arc without the triangle between its centre and the sketch
    (50 ** 2 * Math.asin(3 / 5)) / 2 - (30 * 40) / 2,
  ],
  [
    'a loft',
    `loft([${rectangle}, startSketchOn(offsetPlane(XY, offset = 10))
      |> startProfile(at = [0, 0])
      |> line(end = [20, 0])
      |> line(end = [0, 10])
      |> line(end = [-20, 0])
      |> close()])`,
    2000,
  ],
  [
    'a twisted extrusion',
    `extrude(startSketchOn(XY)
      |> startProfile(at = [-5, -5])
      |> line(end = [10, 0])
      |> line(end = [0, 10])
      |> line(end = [-10, 0])
      |> close(), length = 10, twistAngle = 90)`,
    1000,
  ],
  [
    'a pattern of a pocket alone',
    `${body}
    pocket = extrude(circle(startSketchOn(body, face = top), center = [3, 5], radius = 1), length = -5)
    patternLinear3d(pocket, instances = 3, distance = 6, axis = [1, 0, 0], useOriginal = true)`,
    2000 - Math.PI * 15,
  ],
  ['a box without a lid', `${body} |> shell(faces = [top], thickness = 1)`, 704],
  ['a hollow box', `${body} |> hollow(thickness = 1)`, 848],
  [
    'a rounded box that is open at a side',
    `${body}
    |> fillet(radius = 2, tags = [getNextAdjacentEdge(front), getPreviousAdjacentEdge(front)])
    |> shell(faces = [front], thickness = 1)`,
    2000 - 2 * 4 * FILLET * 10 - (18 * 8 - 2 * FILLET) * 8 - 16 * 8,
  ],
  [
    'a body that was stretched',
    `${body} |> scale(x = 2, z = 0.5)`,
    2000,
    [
      [0, 0, 0],
      [40, 10, 5],
    ],
  ],
  [
    'a chamfer on a stretched body',
    `${body} |> scale(x = 2) |> chamfer(length = 1, tags = [front])`,
    4000 - 20,
  ],
  [
    'the chamfered corner of a body that was stretched and mirrored',
    `${body} |> scale(x = -2) |> chamfer(length = 1, tags = [getNextAdjacentEdge(front)])
    intersect([body, ${post(-40, 0, 1)}])`,
    10 * (Math.PI / 4 - 1 / 2),
  ],
  [
    'a chamfer on a stretched copy',
    `fn stretch(@i) { return { scale = [2, 1, 1] } }
    original = ${body.replace('body = ', '')}
    copy = patternTransform(original, instances = 2, transform = stretch)[1]
    delete(original)
    chamfer(copy, length = 1, tags = [front])`,
    4000 - 20,
  ],
  ['a body that a scale has mirrored', `${body} |> scale(x = -1) |> flipSurface()`, 2000],
  [
    'a pin on a stretched body',
    `${body}
    |> scale(x = 2, z = 0.5)
    extrude(circle(startSketchOn(body, face = top), center = [5, 5], radius = 1), length = 5)`,
    2000 + Math.PI * 5,
  ],
  [
    'a cube of joined surfaces',
    `fn square(@plane, offset, isUpright) {
      at = if isUpright { [-offset, 0] } else { [0, offset] }
      return startSketchOn(plane)
        |> startProfile(at)
        |> if isUpright { yLine(length = 4) } else { xLine(length = 4) }
        |> extrude(length = if isUpright { -4 } else { 4 }, bodyType = SURFACE)
    }
    joinSurfaces([
      square(XY, offset = 0, isUpright = false),
      square(XZ, offset = 0, isUpright = true),
      square(YZ, offset = 0, isUpright = false),
      square(XY, offset = 4, isUpright = false),
      square(XZ, offset = -4, isUpright = true),
      square(YZ, offset = 4, isUpright = false),
    ])`,
    64,
  ],
  [
    'a bolt whose thread runs out of it',
    `path = helix(angleStart = 0, ccw = true, revolutions = 3, length = 3, radius = 3,
      axis = { origin = [0, 0, -0.5], direction = [0, 0, 1] })
    groove = startSketchOn(XZ)
      |> startProfile(at = [2, -0.5])
      |> line(end = [1.1, 0.44])
      |> line(end = [0, -0.88])
      |> close()
      |> sweep(path = path, relativeTo = sweep::SKETCH_PLANE)
    subtract([extrude(${disc(3)}, length = 2)], tools = [groove])`,
    Math.PI * (18 - 64 / 15),
  ],
  [
    'a curved plate with a window of which one side almost follows it',
    `${curvedPlate}
    subtract([plate], tools = [window])`,
    100 * (1000 + lens(50)) - WINDOW,
  ],
])('%s is as large as it should be', async ([, source, volume, box]) => {
  const solids = await run(source);
  // The list has one entry, so each program must leave exactly one solid, even the union of two
  // posts that lie apart. `closeTo` allows a difference of less than 0.005 by default.
  expect(solids).toMatchObject([
    { volume: expect.closeTo(volume), isSound: true, ...(box && { box }) },
  ]);
});

/** In which direction each side of a block looks, and where its middle lies in a sketch on it. */
const sides = [
  { outward: [0, -1, 0], middle: [10, 5] },
  { outward: [1, 0, 0], middle: [5, 5] },
  { outward: [0, 1, 0], middle: [-10, 5] },
  { outward: [-1, 0, 0], middle: [-5, 5] },
  { outward: [0, 0, -1], middle: [-10, 5] },
  { outward: [0, 0, 1], middle: [10, 5] },
];
/**
 * `middle` is given in the coordinates of the sketch on the face, not in those of the world. On
 * the back the sketch's x runs against the world's, so the point at x = 10 is written as -10.
 */
type Side = (typeof sides)[number] & { readonly face: string };
/** Sides by their names in the same order. Whatever turns or scales the block about itself, its middle stays. */
const sidesOf = (...faces: string[]) =>
  faces.map((face, index): Side => ({ face, ...sides[index]! }));
/**
 * The names must follow the order of `sides`: -y, +x, +y, -x, -z, +z. After a quarter turn the
 * left side looks to -y and the front to +x, so that row lists left, front, right, back.
 */
const unturned = sidesOf('front', 'right', 'back', 'left', 'START', 'END');

// Each source must leave one solid under the name `body`, since the test adds sketches on `body`
// to it. That is why the mirrored row deletes its original. The turned, mirrored and stretched
// blocks are moved back so that the middles in `sides` still fit, and the cylinder keeps only its
// two ends.
test.for<[what: string, source: string, sides: readonly Side[]]>([
  ['an extrusion', body, unturned],
  [
    'a loft',
    `body = loft([${rectangle}, startSketchOn(offsetPlane(XY, offset = 10))
      |> startProfile(at = [0, 0])
      |> line(end = [20, 0])
      |> line(end = [0, 10])
      |> line(end = [-20, 0])
      |> close()])`,
    unturned,
  ],
  [
    'a quarter of a revolution',
    `body = revolve(startSketchOn(XZ)
      |> startProfile(at = [5, 0])
      |> line(end = [4, 0], tag = $bottom)
      |> line(end = [0, 10])
      |> line(end = [-4, 0], tag = $top)
      |> close(), axis = Y, angle = 90)`,
    [
      { face: 'START', outward: [0, -1, 0], middle: [7, 5] },
      { face: 'END', outward: [-1, 0, 0], middle: [-7, 5] },
      { face: 'bottom', outward: [0, 0, -1], middle: [-5, 5] },
      { face: 'top', outward: [0, 0, 1], middle: [5, 5] },
    ],
  ],
  [
    'a sweep round a bend',
    `path = startSketchOn(XZ)
      |> startProfile(at = [0, 0])
      |> line(end = [0, 10])
      |> tangentialArc(angle = -90, radius = 10)
    body = startSketchOn(XY)
      |> startProfile(at = [0, 0])
      |> line(end = [4, 0], tag = $front)
      |> line(end = [0, 4])
      |> line(end = [-4, 0], tag = $back)
      |> close(tag = $left)
      |> sweep(path = path)`,
    [
      { face: 'START', outward: [0, 0, -1], middle: [-2, 2] },
      { face: 'END', outward: [1, 0, 0], middle: [2, 18] },
      { face: 'front', outward: [0, -1, 0], middle: [2, 5] },
      { face: 'back', outward: [0, 1, 0], middle: [-2, 5] },
      { face: 'left', outward: [-1, 0, 0], middle: [-2, 5] },
    ],
  ],
  [
    'a body that was turned',
    `${body} |> rotate(yaw = 90) |> translate(x = 15, y = -5, global = true)`,
    sidesOf('left', 'front', 'right', 'back', 'START', 'END'),
  ],
  [
    'a mirrored body',
    `original = ${body.replace('body = ', '')}
    body = mirror3d(original, across = offsetPlane(YZ, offset = 10))[0]
    delete(original)`,
    sidesOf('front', 'left', 'back', 'right', 'START', 'END'),
  ],
  ['a scaled body', `${body} |> scale(factor = 2)`, unturned],
  [
    'a body that was stretched and mirrored',
    `${body} |> scale(x = -2, z = 1.5) |> translate(x = 30, z = -2.5, global = true)`,
    sidesOf('front', 'left', 'back', 'right', 'START', 'END'),
  ],
  [
    'a stretched cylinder',
    `body = extrude(circle(startSketchOn(XY), center = [10, 5], radius = 4), length = 10)
      |> scale(x = 2) |> translate(x = -10, global = true)`,
    unturned.slice(-2),
  ],
])('pins and pockets are made in the faces of %s', async ([, source, faces]) => {
  const [
    {
      box: [min, max],
    },
  ] = (await run(source)) as [MeasuredSolid];
  // Read before the loop, because `meshedVolumes` speaks of the latest run and the pins and
  // pockets below replace it.
  const [volume] = meshedVolumes();
  for (const { face, outward, middle } of faces) {
    // A square with corners 1 mm from its centre has diagonals of 2 mm and so an area of 2. At a
    // length of 3 it adds or removes 6 cubic millimetres.
    const square = `polygon(startSketchOn(body, face = ${face}), radius = 1, numSides = 4, center = [${middle}])`;
    const pin = await run(`${source}\nextrude(${square}, length = 3)`);
    // The box may grow only where the face looks. For the front, with its outward direction of -y,
    // the least y falls by 3 and the greatest stays, since Math.max(0, -3) is 0. A pin that grew
    // inwards or sideways would show here.
    const grown = [
      min.map((least, axis) => least + Math.min(0, 3 * outward[axis]!)),
      max.map((most, axis) => most + Math.max(0, 3 * outward[axis]!)),
    ];
    // One solid of one piece means that the pin has joined the body. The second argument of
    // `expect` puts the face's name into the failure message.
    expect(pin, face).toMatchObject([{ box: grown, pieceCount: 1, isSound: true }]);
    expect(meshedVolumes(), face).toEqual([expect.closeTo(volume! + 6, 1)]);

    // A negative length goes into the body, so the box stays as it was and only the volume tells
    // that the pocket exists.
    const pocket = await run(`${source}\nextrude(${square}, length = -3)`);
    expect(pocket, face).toMatchObject([{ box: [min, max], pieceCount: 1, isSound: true }]);
    expect(meshedVolumes(), face).toEqual([expect.closeTo(volume! - 6, 1)]);
  }
});

test('a stretched ring is whole', async () => {
  const ring = 'revolve(circle(startSketchOn(XZ), center = [5, 0], radius = 2), axis = Y)';
  expect(await run(`${ring} |> scale(x = 2)`)).toMatchObject([{ isSound: true }]);
  // The tube's area of 4π times the way of its centre, 2π · 5, gives 40π²; the stretch doubles
  // this to about 789.6. A precision of 0 digits allows a difference of less than 0.5.
  expect(meshedVolumes()).toEqual([expect.closeTo(2 * Math.PI * 5 * Math.PI * 4 * 2, 0)]);
});

test('a surface that was sketched on a face is a body of its own', async () => {
  const solids = await run(`${body}
    startSketchOn(body, face = top)
      |> startProfile(at = [5, 5])
      |> line(end = [5, 0])
      |> extrude(length = 3, bodyType = SURFACE)`);
  // The block keeps its 2000 and the swept line is listed beside it as a sheet with a single face,
  // instead of being joined to the block it was drawn on.
  expect(solids).toMatchObject([{ volume: 2000 }, { faceCount: 1 }]);
});

// The first two changes go on with the pipeline that makes `post`; the third is a statement of its
// own. There the helix must still follow the wide cylinder of radius 5 and length 20, not the
// thinner one of length 7 on top.
test.for([
  ['that leans up', '|> rotate(pitch = 45)'],
  ['that leans down', '|> rotate(pitch = 135)'],
  [
    'with a thinner one on it',
    'extrude(circle(startSketchOn(post, face = END), center = [0, 0], radius = 2), length = 7)',
  ],
])('a helix is as long as the cylinder %s', async ([, change]) => {
  await run(`post = extrude(${disc(5)}, length = 20)
    ${change}
    helix(cylinder = post, revolutions = 2, angleStart = 0)`);
  const curves = engine.scene.entities.values().filter((one) => one.kind === 'curve');
  const lengths = curves.map(({ shape }) => helpersFor(oc).length(shape)).toArray();
  // Unrolled, the helix is the slanted side of a right triangle: two turns of 2π · 5 make about
  // 62.8 mm one way and the cylinder's 20 mm the other, together about 65.9 mm. The list of one
  // length also proves that there is just one curve.
  expect(lengths).toEqual([expect.closeTo(Math.hypot(2 * 2 * Math.PI * 5, 20))]);
});

/**
 * Radius 1 and length 1 make a volume of π, which each copy must keep. Standing 10 mm off the
 * origin, it shows turns and mirrors by its place.
 */
const bolt = `extrude(circle(startSketchOn(XY), center = [10, 0], radius = 1), length = 1)`;

// The centres are compared in order, so a row also fixes which copy comes first.
test.for<[what: string, source: string, centers: number[][]]>([
  [
    'a row',
    `patternLinear3d(${bolt}, instances = 3, distance = 5, axis = [0, 1, 0])`,
    [
      [10, 0],
      [10, 5],
      [10, 10],
    ],
  ],
  [
    'a circle',
    `patternCircular3d(${bolt}, instances = 4, axis = Z, center = [0, 0, 0])`,
    [
      [10, 0],
      [0, 10],
      [-10, 0],
      [0, -10],
    ],
  ],
  [
    'a half circle',
    `patternCircular3d(${bolt}, instances = 3, axis = Z, center = [0, 0, 0], arcDegrees = 180deg)`,
    [
      [10, 0],
      [0, 10],
      [-10, 0],
    ],
  ],
  [
    'a row of sketches',
    `extrude(patternLinear2d(${disc(1)}, instances = 3, distance = 5, axis = [1, 0]), length = 1)`,
    [
      [0, 0],
      [5, 0],
      [10, 0],
    ],
  ],
  [
    'a mirror',
    `bolt = ${bolt}
    mirror3d(bolt, across = YZ)`,
    [
      [10, 0],
      [-10, 0],
    ],
  ],
  [
    'a clone',
    `bolt = ${bolt}
    clone(bolt) |> translate(x = 5)`,
    [
      [10, 0],
      [15, 0],
    ],
  ],
])('copies in %s stand where they should', async ([, source, centers]) => {
  const solids = await run(source);
  expect(solids.every(({ isSound }) => isSound)).toBe(true);
  expect(solids.map(({ volume }) => volume)).toEqual(centers.map(() => expect.closeTo(Math.PI)));
  // Only x and y are compared. With a radius of 1, a centre at (0, 10) must give a box from (-1,
  // 9) to (1, 11).
  expect(
    solids.map(({ box: [min, max] }) => [min, max].map((corner) => corner.slice(0, 2))),
  ).toEqual(
    centers.map(([x, y]) => [
      [x! - 1, y! - 1],
      [x! + 1, y! + 1],
    ]),
  );
});

test('copies of a sketch are extruded one by one, and chamfered by the tags of the first', async () => {
  const row = `row = patternLinear2d(${rectangle}, instances = 3, distance = 30, axis = [1, 0])`;
  // Takes the middle copy alone: it starts at x = 30, one distance from the first, and 20 × 10 × 5
  // makes 1000.
  const one = await run(`${row}\nextrude(row[1], length = 5)`);
  expect(one).toMatchObject([{ volume: 1000, box: [[30, 0, 0], expect.anything()] }]);
  const all = await run(`${row}
    extrude(row[2], length = 3) |> chamfer(length = 1, tags = [front])
    extrude(row[0], length = 4) |> chamfer(length = 1, tags = [front])
    extrude(row[1], length = 5)`);
  // The solids come in the order of the row, not in that of the extrusions. Each chamfer takes 20
  // / 2 = 10, so the lengths 4, 5 and 3 give 800 - 10, 1000 and 600 - 10.
  expect(all.map(({ volume }) => volume)).toEqual([790, 1000, 590]);
});

test('mirrored sketches are extruded to the same side', async () => {
  // A mirror reverses the way in which a sketch runs round, which could turn its normal over. The
  // highest corner at z = 1 shows that the disc still rises upwards.
  const mirrored = await run(`${disc(1)} |> scale(x = -1) |> extrude(length = 1)`);
  expect(mirrored).toMatchObject([{ box: [expect.anything(), [1, 1, 1]], isSound: true }]);
  const solids = await run(`triangle = sketch(on = XY) {
      base = line(start = [var 1, var 0], end = [var 5, var 0])
      slope = line(start = [var 5, var 0], end = [var 1, var 4])
      side = line(start = [var 1, var 4], end = [var 1, var 0])
      coincident([base.end, slope.start])
      coincident([slope.end, side.start])
      coincident([side.end, base.start])
    }
    image = mirror2d(region(segments = [triangle.base, triangle.slope]), axis = Y)
    extrude(image, length = 1)`);
  // The triangle (1, 0), (5, 0), (1, 4) has an area of 8 and lands between x = -5 and x = -1 after
  // the mirror.
  const box = [
    [-5, 0, 0],
    [-1, 4, 1],
  ];
  expect(solids).toMatchObject([{ volume: 8, box, isSound: true }]);
});

test('the faces and edges of a clone have their own names', async () => {
  const solids = await run(`${body}
    clone(body) |> fillet(radius = 1, tags = [getNextAdjacentEdge(front)])`);
  // `front` was given to the original, yet the fillet must change the clone alone. It takes about
  // 0.215 × 10 ≈ 2.15 from an upright edge, while the first solid keeps its full 2000.
  expect(solids).toMatchObject([{ volume: 2000 }, { volume: expect.closeTo(2000 - FILLET * 10) }]);
});

test('a body is split where another one crosses it, also a hidden one', async () => {
  const solids = await run(`${body}
    split([hide(body)], tools = [${post(0, 0, 5)}])`);
  // The post stands on a corner of the block, so a quarter of its 250π lies inside, about 196.3.
  // The hidden block is split all the same, and its two pieces add up to 2000.
  const quarter = (Math.PI * 250) / 4;
  expect(solids).toMatchObject([
    { volume: expect.closeTo(quarter), isSound: true },
    { volume: expect.closeTo(2000 - quarter), isSound: true },
  ]);
});

test('a piece of a body is rounded by the tags of the whole', async () => {
  const solids = await run(`${body}
    pieces = split([body], tools = [${post(20, 0, 5)}])
    fillet(pieces[0], radius = 1, tags = [getCommonEdge(faces = [right, back])])`);
  // This post stands on the corner of front and right. The edge between right and back is 10 mm
  // away from its axis and so beyond its radius of 5: it stays whole in the larger piece and loses
  // its full 10 mm of fillet.
  const quarter = (Math.PI * 250) / 4;
  const volumes = [2000 - quarter - FILLET * 10, quarter];
  expect(solids).toMatchObject(volumes.map((volume) => ({ volume: expect.closeTo(volume) })));
});

test('a plate is split by a window of which one side almost follows it', async () => {
  const solids = await run(`${curvedPlate}
    split([plate], tools = [window])`);
  // The plate is 100 mm deep; its section is a rectangle of 100 × 10 mm with the curved cap above
  // it. What the window covers is one piece, and the rest of the plate the other, so both add up
  // to the plate.
  const volumes = [100 * (1000 + lens(50)) - WINDOW, WINDOW];
  expect(solids).toMatchObject(volumes.map((volume) => ({ volume: expect.closeTo(volume) })));
});

/**
 * The four upright edges of the block, each 10 mm long. The first two are those at x = 20, at both
 * ends of the right side.
 */
const corners = ['front', 'right', 'back', 'left'].map((side) => `getNextAdjacentEdge(${side})`);
/**
 * The upper front edge, 20 mm long.
 */
const rim = 'getCommonEdge(faces = [front, top])';

// Each row leaves no flat strip beside the cut. Two fillets of radius 5 use up the whole 10 mm of
// the right side; what a fillet takes grows with the square of its radius, hence the factor 25.
// The chamfer is as wide as the wall is thick, and its 20 / 2 = 10 leave 694 of the open box's
// 704.
test.for<[what: string, source: string, volume: number]>([
  [
    'a wall as thick as the corners are round',
    `fillet(radius = 1, tags = [${corners}]) |> shell(faces = [top], thickness = 1)`,
    2000 - 4 * FILLET * 10 - 18 * 8 * 9,
  ],
  [
    'two fillets that make half a circle',
    `fillet(radius = 5, tags = [${corners.slice(0, 2)}])`,
    2000 - 2 * FILLET * 25 * 10,
  ],
  [
    'a chamfer over the whole rim of a wall',
    `shell(faces = [top], thickness = 1) |> chamfer(length = 1, tags = [${rim}])`,
    2000 - 18 * 8 * 9 - 20 / 2,
  ],
])(
  'edges are cut and bodies hollowed where nothing is left beside: %s',
  async ([, steps, volume]) => {
    const [solid] = await run(`${body} |> ${steps}`);
    expect(solid!.isSound).toBe(true);
    // The difference is measured in proportion to the volume: at 694 cubic millimetres, just under
    // 1.4 are allowed.
    expect(Math.abs(solid!.volume / volume - 1)).toBeLessThan(2e-3); // walls may be a little thicker
  },
);

test('a body is rounded by its tags after it was copied', async () => {
  const solids = await run(`${body}
    copies = patternLinear3d(body, instances = 3, distance = 30, axis = X)
    fillet(copies[0], radius = 1, tags = [getNextAdjacentEdge(front)])
    fillet(copies[1], radius = 1, tags = [${rim}])`);
  // The same tags must find their edges in the copy that is named. The first loses an upright
  // edge's 10 mm of fillet, the second 20 mm along its rim, and the third stays as it was.
  const volumes = [2000 - FILLET * 10, 2000 - FILLET * 20, 2000];
  expect(solids).toMatchObject(volumes.map((volume) => ({ volume: expect.closeTo(volume) })));
});

// A message need only be part of the error's text, since `toThrow` looks for a given string inside
// it.
test.for<[what: string, source: string, message: string]>([
  ['a cone beyond its tip', drafted(disc(5), 9, 30), 'draft angle is too large'],
  ['a wall that is too thick', `${body} |> shell(faces = [top], thickness = 6)`, 'too thick'],
  ['a fillet that is too large', `${body} |> fillet(radius = 30, tags = [front])`, 'Try a smaller'],
  [
    'a fillet where two sides go on smoothly',
    `pill = startSketchOn(XY)
      |> startProfile(at = [0, 0])
      |> line(end = [20, 0], tag = $front)
      |> tangentialArc(angle = 180, radius = 5)
      |> line(end = [-20, 0])
      |> tangentialArc(angle = 180, radius = 5)
      |> close()
      |> extrude(length = 10)
    fillet(pill, radius = 1, tags = [getNextAdjacentEdge(front)])`,
    'whatever the size',
  ],
  ['a fillet without a radius', `${body} |> fillet(radius = 0, tags = [front])`, 'greater than 0'],
  ['an extrusion without a length', `extrude(${rectangle}, length = 0)`, 'zero length'],
  ['a circle without a radius', `x = ${post(0, 0, 0)}`, 'greater than 0'],
  ['a cut that leaves nothing', `subtract([${post(0, 0, 1)}], tools = [${post(0, 0, 2)}])`, 'left'],
  ['a revolution across its axis', `revolve(${onAxis(-1)}, axis = Y)`, 'one side of the axis'],
  [
    'a pattern of 100,000 bodies',
    `patternLinear3d(${post(0, 0, 1)}, instances = 100000, distance = 5, axis = X)`,
    'at most 20000 copies',
  ],
  [
    'a sketch on the chamfer of another body',
    `${body}
    chamfer(body, length = 1, tags = [front], tag = $slope)
    startSketchOn(body, face = slope) |> circle(center = [10, 5], radius = 1)`,
    'no such face',
  ],
  [
    'a sketch on the start of a whole ring',
    `ring = revolve(${onAxis(5)}, axis = Y)
    startSketchOn(ring, face = START) |> circle(center = [6, 1], radius = 1)`,
    'Expected a start face',
  ],
  ['a pipe that is thicker than its bend', bentPipe(disc(4)), 'reaches the centre of a bend'],
  [
    'a pipe with a corner in the centre of its bend',
    bentPipe('polygon(startSketchOn(XY), center = [0, 0], radius = 3, numSides = 4)'),
    'reaches the centre of a bend',
  ],
  ['an endless recursion', 'fn f(@x) { return f(x) }\nf(1)', 'Call depth limit'],
])('%s is refused', async ([, source, message]) => {
  // Awaited before the next run, so that the plain block is made by an engine that has just
  // failed. Its exact 2000 shows that no state of the refused program has stayed.
  await expect(run(source)).rejects.toThrow(message);
  // The next program isn't touched by it.
  expect(await run(body)).toMatchObject([{ volume: 2000 }]);
});

// Compares the heap after ten edits with that after two. The radius of the tool ends at 1 + 1 = 2
// both times, so the last programs are the same and any difference in size must come from the
// edits before them.
test('edits leave nothing behind', async () => {
  const sizeAfter = async (edits: number) => {
    for (let edit = 1; edit <= edits; edit += 1) {
      await run(`${body}
        subtract([body], tools = [${post(10, 5, 1 + edit / edits)}])
        |> fillet(radius = 1, tags = [front])`);
    }
    // The heap is swept before its size is read, so that both counts are taken in the same state.
    heap.sweep();
    return heap.size;
  };
  expect(await sizeAfter(10)).toBe(await sizeAfter(2));
});
