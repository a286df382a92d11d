/*
 * Builds bodies from hand-made records of vertices, curves, edges, surfaces and faces, and checks
 * their volume, number of faces and warnings. `bodyOf` turns polygons into such a record, with
 * edges shared between faces or, on request, separate for each face; the curved bodies are written
 * out directly. Some records are spoilt on purpose, by a turned loop, a wrong sense or a gap, to
 * see what is mended and what is reported.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { EdgeData, FaceData, Point } from '@zorlen/nurbs-kernel';
import { Part, Shell, setWarningHandler } from '../../index.ts';
import { _vec } from '../../values/vector.ts';
import { _buildBody } from './build.ts';
import { _turned } from './loops.ts';
import type { BodyData } from './record.ts';

let warnings: string[] = [];
// The handler reads the variable at each call, so a test may put a new list in it halfway and go
// on collecting.
beforeEach(() => {
  warnings = [];
  setWarningHandler((warning) => warnings.push(warning));
});
afterEach(() => setWarningHandler((warning) => console.warn(warning)));

type Polygon = readonly Point[];

/** Flat faces, each by its loops, which run counterclockwise for who looks from outside. */
function bodyOf(shells: readonly (readonly Polygon[])[][], areApart = false): BodyData {
  const vertices: Point[] = [];
  const edges: EdgeData[] = [];
  const known = new Map<string, number>();
  const surfaces: BodyData['surfaces'][number][] = [];
  const faces: FaceData[] = [];
  const addFace = (loops: readonly Polygon[]) => {
    // Faces that are apart put their own number into the vertex keys, so that equal points become
    // separate vertices and no edge of another face is found again; otherwise they all share owner
    // 0.
    const owner = areApart ? faces.length : 0;
    const vertexAt = (point: Point) =>
      known.getOrInsertComputed(`${owner}: ${point}`, () => vertices.push(point) - 1);
    // A neighbour passes a common edge the other way, so the opposite key is looked up: once 0 to
    // 2 is known, 2 to 0 reuses it with `false`.
    const edgeBetween = (from: Point, to: Point) => {
      const [v0, v1] = [vertexAt(from), vertexAt(to)];
      const back = known.get(`${v1} to ${v0}`);
      if (back !== undefined) return [back, false] as const;
      // `edges.length` is read before the push, so a curve and its edge have the same number; the
      // curves are made from the edges in that order at the end.
      const edge = edges.push({ curve: edges.length, v0, v1, same_sense: true }) - 1;
      known.set(`${v0} to ${v1}`, edge);
      return [edge, true] as const;
    };
    const [origin, second, last] = [0, 1, -1].map((at) => loops[0]!.at(at)!) as [
      Point,
      Point,
      Point,
    ];
    const x = _vec(second).sub(origin).normalized();
    // The normal comes from the first corner, which must therefore be convex and not straight. For
    // the cube's first face, the corners 0, 2 and 1 give y × x, which looks down.
    const z = x.cross(_vec(last).sub(origin)).normalized();
    const surface = surfaces.push({ kind: 'plane', origin, x: x.toArray(), z: z.toArray() }) - 1;
    const records = loops.map((loop, at) => ({
      outer: at === 0,
      edges: loop.map((point, place) => edgeBetween(point, loop[(place + 1) % loop.length]!)),
    }));
    return faces.push({ surface, same_sense: true, loops: records, name: '' }) - 1;
  };
  const numbered = shells.map((shell) => ({ faces: shell.map(addFace), reversed: false }));
  return {
    kind: 'solid',
    name: 'block',
    vertices,
    curves: edges.map(({ v0, v1 }) => ({
      kind: 'line',
      origin: vertices[v0]!,
      direction: _vec(vertices[v1]!).sub(vertices[v0]!).toArray(),
    })),
    edges,
    surfaces,
    faces,
    shells: numbered,
    color: null,
    product: '',
    entity: '#1',
    uncertainty: null,
  };
}

function cube(size: number, [x, y, z]: Point = [0, 0, 0]): Polygon[][] {
  const corners = [
    [0, 2, 3, 1],
    [4, 5, 7, 6],
    [0, 1, 5, 4],
    [2, 6, 7, 3],
    [0, 4, 6, 2],
    [1, 3, 7, 5],
  ];
  // The bits of a corner's number choose the sides: 6 is 4 + 2, which with size 2 at the origin is
  // (0, 2, 2).
  const pointOf = (corner: number): Point => [
    x + size * (corner & 1),
    y + (size * (corner & 2)) / 2,
    z + (size * (corner & 4)) / 4,
  ];
  return corners.map((face) => [face.map(pointOf)]);
}

const withFace = (data: BodyData, index: number, change: (face: FaceData) => FaceData) => ({
  ...data,
  faces: data.faces.with(index, change(data.faces[index]!)),
});

/**
 * Turning a loop takes both steps, the edges in reverse order and each one run backwards, or their
 * ends wouldn't meet.
 */
const turnLoops = (face: FaceData): FaceData => ({
  ...face,
  loops: face.loops.map((loop) =>
    'edges' in loop
      ? { ...loop, edges: loop.edges.toReversed().map(([edge, forward]) => [edge, !forward]) }
      : loop,
  ),
});

// A pit with three corners, one of which lies on an edge of the cube.
const [rim, left, right, bottom]: Point[] = [
  [1, 0, 2],
  [1.5, 1, 2],
  [0.5, 1, 2],
  [1, 0.7, 1],
];
/**
 * `rim` splits the edge between the top and the side at y = 0, so both faces list it. The pit is a
 * pyramid on a triangle with an area of 0.5, 1 deep, and takes 1/6 from the volume.
 */
const pitted = cube(2)
  .with(1, [
    [[0, 0, 2], rim!, [2, 0, 2], [2, 2, 2], [0, 2, 2]],
    [rim!, right!, left!],
  ])
  .with(2, [[[0, 0, 0], [2, 0, 0], [2, 0, 2], rim!, [0, 0, 2]]])
  .concat([[[rim!, bottom!, right!]], [[right!, bottom!, left!]], [[left!, bottom!, rim!]]]);

const whole = bodyOf([]);
const axes = { origin: [0, 0, 0], z: [0, 0, 1], x: [1, 0, 0] } as const;
const ball = { kind: 'sphere', radius: 5, ...axes } as const;
const faceOf = (surface: number, loops: FaceData['loops']): FaceData => ({
  surface,
  same_sense: true,
  loops,
  name: '',
});
const roundBall: BodyData = {
  ...whole,
  vertices: [[0, 0, 5]],
  surfaces: [ball],
  faces: [faceOf(0, [{ vertex: 0, outer: false }])],
  shells: [{ faces: [0], reversed: false }],
};
/**
 * At distance 3 from the centre, a ball of radius 5 is cut in a circle of radius √(25 − 9) = 4.
 * The cap beyond it has a volume of 52π/3, which leaves 448π/3.
 */
const side = { origin: [3, 0, 0], z: [1, 0, 0], x: [0, 1, 0] } as const;
const flattenedBall: BodyData = {
  ...whole,
  vertices: [[3, 4, 0]],
  curves: [{ kind: 'circle', radius: 4, ...side }],
  edges: [{ curve: 0, v0: 0, v1: 0, same_sense: true }],
  surfaces: [ball, { kind: 'plane', ...side }],
  faces: [false, true].map((forward, at) => faceOf(at, [{ edges: [[0, forward]], outer: true }])),
  shells: [{ faces: [0, 1], reversed: false }],
};
// One flat side for each axis, so that no seam leads from one to the next along a single circle.
const flatSides = [axes, side, { origin: [0, 3, 0], z: [0, 1, 0], x: [0, 0, 1] } as const].map(
  (plane) => ({ ...plane, origin: _vec(plane.z).mul(4).toArray() }),
);
/**
 * Each cut at distance 4 leaves a circle of radius 3 and removes a cap of 14π/3, so three take
 * 42π/3 from 500π/3.
 */
const threeSidedBall: BodyData = {
  ...whole,
  vertices: flatSides.map(({ origin, x }) => _vec(origin).add(_vec(x).mul(3)).toArray()),
  curves: flatSides.map((plane) => ({ kind: 'circle', radius: 3, ...plane })),
  edges: flatSides.map((_, at) => ({ curve: at, v0: at, v1: at, same_sense: true })),
  surfaces: [ball, ...flatSides.map((plane) => ({ kind: 'plane', ...plane }) as const)],
  faces: [
    faceOf(
      0,
      flatSides.map((_, at) => ({ edges: [[at, false]], outer: at === 0 })),
    ),
    ...flatSides.map((_, at) => faceOf(at + 1, [{ edges: [[at, true]], outer: true }])),
  ],
  shells: [{ faces: [0, 1, 2, 3], reversed: false }],
};

/**
 * The radius shrinks by 0.5 for each unit of height, from 3 at the rim to 0 at the tip, 6 above
 * it. The plane's own normal points up, so `same_sense: false` makes the base look down.
 */
const cone: BodyData = {
  ...whole,
  vertices: [
    [3, 0, 0],
    [0, 0, 6],
  ],
  curves: [{ kind: 'circle', radius: 3, ...axes }],
  edges: [{ curve: 0, v0: 0, v1: 0, same_sense: true }],
  surfaces: [
    { kind: 'cone', radius: 3, semi_angle: -Math.atan(0.5), ...axes },
    { kind: 'plane', ...axes },
  ],
  faces: [
    faceOf(0, [
      { edges: [[0, true]], outer: true },
      { vertex: 1, outer: false },
    ]),
    { ...faceOf(1, [{ edges: [[0, false]], outer: true }]), same_sense: false },
  ],
  shells: [{ faces: [0, 1], reversed: false }],
};

/**
 * A small cube inside the large one takes 8 from 64. Where both have a corner in common, three
 * sides of the large cube lose a part, and three sides of the small one remain inside: 6 + 3 = 9
 * faces.
 */
const solids: Record<string, readonly [data: BodyData, volume: number, faces: number]> = {
  'a plain one': [bodyOf([cube(2)]), 8, 6],
  'one with a loop the wrong way round': [withFace(bodyOf([cube(2)]), 1, turnLoops), 8, 6],
  'one with a face that is told to look inward': [
    withFace(bodyOf([cube(2)]), 1, (face) => ({ ...face, same_sense: false })),
    8,
    6,
  ],
  'one with a hole that touches an edge': [bodyOf([pitted]), 8 - 1 / 6, 9],
  'one with a cavity': [bodyOf([cube(4), cube(2, [1, 1, 1])]), 56, 12],
  'one whose cavity touches a corner': [bodyOf([cube(4), cube(2)]), 56, 9],
  'a ball that is told by a point': [roundBall, (500 * Math.PI) / 3, 1],
  'a ball that is told by the rim of its flat side': [flattenedBall, (448 * Math.PI) / 3, 2],
  'a ball that is told by the rims of three flat sides': [threeSidedBall, (458 * Math.PI) / 3, 4],
  'a cone that is told by its rim and its tip': [cone, 18 * Math.PI, 2],
  'one whose faces have no edges in common': [bodyOf([cube(2)], true), 8, 6],
};
for (const [name, [data, volume, faces]] of Object.entries(solids)) {
  test(`a solid is built from its record: ${name}`, () => {
    const part = _buildBody(data, 'import STEP') as Part;
    expect(part).toBeInstanceOf(Part);
    expect([part.info().faces, part.check()]).toEqual([faces, []]);
    expect(part.volume).toBeCloseTo(volume, 9);
    expect(warnings).toEqual([]);
  });
}

test('gaps are closed up to a thousandth of the size, and the person is told how wide they were', () => {
  // As the faces are apart, the first four vertices belong to the bottom alone, so lowering them
  // with its surface opens a gap to the four sides around it.
  const lowered = (gap: number) => {
    const data = bodyOf([cube(2)], true);
    const lower = ([x, y, z]: Point): Point => [x, y, z - gap];
    return {
      ...data,
      vertices: data.vertices.map((vertex, at) => (at < 4 ? lower(vertex) : vertex)),
      surfaces: data.surfaces.with(0, {
        ...data.surfaces[0]!,
        origin: [0, 0, -gap],
      } as BodyData['surfaces'][number]),
    };
  };
  const closed = _buildBody(lowered(0.0012), 'import STEP') as Part;
  expect(closed.volume).toBeCloseTo(8, 2);
  expect(warnings[0]).toBe(
    "import STEP: the faces of body #1 'block' did not share their edges; stitched them, closing gaps of up to 0.0012 mm",
  );
  for (const [gap, heal] of [
    [0.1, true],
    [0.0012, false],
  ] as const) {
    warnings = [];
    expect(_buildBody(lowered(gap), 'import STEP', heal)).toBeInstanceOf(Shell);
    expect(warnings).toEqual([
      "import STEP: the faces of body #1 'block' do not close up: it is read as a Shell",
    ]);
  }
});

test('faces of a sheet are joined where they lie side by side', () => {
  // Bottom, top and the side at y = 0 have twelve edges, of which two pairs coincide, so ten
  // remain when joined.
  const sides = cube(2).slice(0, 3);
  const sheet = (areApart: boolean) =>
    _buildBody({ ...bodyOf([sides], areApart), kind: 'sheet' }, 'import IGES');
  expect(sheet(false).edges()).toHaveLength(10);
  expect(warnings).toEqual([]);
  expect(sheet(true).edges()).toHaveLength(10);
  expect(warnings).toEqual([
    "import IGES: the faces of body #1 'block' did not share their edges; stitched 2 edges, closing gaps of up to 0 mm",
  ]);
});

test('as few loops as possible are turned, and none where it is no help', () => {
  // `true` links two loops of which just one should be turned. In the second case, turning 1
  // settles both such links and leaves the others as they were. Three loops all at odds can't be
  // settled, which gives `null` instead of a list.
  const cases = [
    [[[0, 1, false]], []],
    [
      [
        [0, 1, true],
        [1, 2, true],
        [2, 3, false],
        [3, 0, false],
      ],
      [1],
    ],
    [
      [
        [0, 1, true],
        [0, 2, true],
        [0, 3, true],
      ],
      [0],
    ],
    [[[0, 1, true]], []],
    [
      [
        [0, 1, true],
        [1, 2, true],
        [2, 0, true],
      ],
      null,
    ],
  ] as const;
  for (const [links, turned] of cases) expect(_turned(links)).toEqual(turned);
});
