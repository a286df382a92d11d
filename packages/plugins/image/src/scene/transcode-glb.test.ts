/*
 * Sends small models through the image plugin and checks the pictures that come back. The helpers
 * build shapes in memory and write them as GLB; `take` transcodes them with a small picture and a
 * front view unless told otherwise, and `readPicture` reduces the result to letters for colours. A
 * row then reads as a string such as '.brb.', which doesn't depend on exact shades or places. One
 * test compares samples with a stored picture instead, and the last checks how bad input is
 * refused.
 */
import { join } from 'node:path';
import {
  createLineMaterial,
  createSurfaceMaterial,
  LINES,
  readGlbJson,
  TRIANGLES,
  writeGlb,
  writeGlbJson,
  type GlbSceneNode,
  type GlbScenePrimitive,
  type LinearColor,
} from '@zorlen/gltf';
import type { RenderImageOptions } from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { image } from '../index.ts';
import { filesOf, startTranscoders } from '../testing/index.ts';

/**
 * Started once, before the tests run, and shared by them.
 */
const transcode = await startTranscoders(image());

type Triple = readonly [number, number, number];
const colors = {
  r: [1, 0, 0, 1],
  g: [0, 1, 0, 1],
  b: [0, 0, 1, 1],
  y: [1, 1, 0, 1],
  m: [1, 0, 1, 1],
  c: [0, 1, 1, 1],
} as const satisfies Record<string, LinearColor>;
const { r: red, b: blue } = colors;

/** A closed box around the origin, in glTF's axes: the second is upright. */
function box(
  [width, height, depth]: Triple,
  color: LinearColor,
  isInverted = false,
): GlbScenePrimitive {
  // The first axis changes fastest, so a corner's number is 1 for the right, plus 2 for the top,
  // plus 4 for the front: corner 5 is (1, -1, 1).
  const corners = [-1, 1].flatMap((z) => [-1, 1].flatMap((y) => [-1, 1].map((x) => [x, y, z])));
  // The corners of a side run counter-clockwise seen from outside. The back comes first, and is
  // the side that `openBox` leaves out.
  const sides = [
    [0, 2, 3, 1],
    [4, 5, 7, 6],
    [0, 1, 5, 4],
    [2, 6, 7, 3],
    [0, 4, 6, 2],
    [1, 3, 7, 5],
  ];
  // Two triangles for each side. Swapping their last two corners turns the sides inwards, so that
  // a box can be the wall of a cavity or a room.
  const indices = sides.flatMap(([a, b, c, d]) =>
    isInverted ? [a, c, b, a, d, c] : [a, b, c, a, c, d],
  );
  return {
    mode: TRIANGLES,
    positions: new Float32Array(
      corners.flatMap(([x, y, z]) => [(x! * width) / 2, (y! * height) / 2, (z! * depth) / 2]),
    ),
    indices: new Uint16Array(indices as number[]),
    material: createSurfaceMaterial({ color, isClosed: true }),
  };
}
/**
 * The matrix is stored column by column, so the position stands in its last four numbers. A
 * negative scale on one axis mirrors the part, which reverses the winding of its triangles.
 */
const placed = (
  name: string,
  primitives: readonly GlbScenePrimitive[],
  [x, y, z]: Triple = [0, 0, 0],
  scale: Triple = [1, 1, 1],
): GlbSceneNode => ({
  name,
  primitives,
  matrix: [scale[0], 0, 0, 0, 0, scale[1], 0, 0, 0, 0, scale[2], 0, x, y, z, 1],
});
const glbOf = (...nodes: readonly GlbSceneNode[]) => writeGlb({ nodes });

/**
 * `direction` leads from the model to the camera, in axes whose third is upright. A glTF place (x,
 * y, z) is (x, -z, y) here, so the front, [0, -1, 0], is glTF's [0, 0, 1].
 */
const look = (direction: Triple, up: Triple = [0, 0, 1]) => ({
  framing: 'bounds' as const,
  direction,
  up,
  margin: 0.1,
  projection: { kind: 'orthographic' as const },
});
const fromFront = look([0, -1, 0]);
const small = { width: 100, height: 100, lines: false };

const request = (glb: Uint8Array, options: RenderImageOptions, to = 'png') => ({
  from: 'glb',
  to,
  files: [createExportFile('glb', 'render.glb', glb)],
  options: { ...options },
});

/** The colours of a picture: "." is white, "#" black, and the others are those above. */
async function readPicture(bytes: Uint8Array) {
  const { data, info } = await sharp(bytes)
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  const pixelAt = (x: number, y: number) => [
    ...data.subarray((y * info.width + x) * 3).subarray(0, 3),
  ];
  const kindAt = (x: number, y: number) => {
    // Samples above 100 count as 1: [200, 40, 30] gives '100' and so 'r'. '111' isn't in the table
    // and falls back to '.'.
    const bits = Array.from(pixelAt(x, y), (sample) => (sample > 100 ? 1 : 0)).join('');
    return (
      { '000': '#', '100': 'r', '010': 'g', '001': 'b', '110': 'y', '101': 'm', '011': 'c' }[
        bits
      ] ?? '.'
    );
  };
  const runs = (length: number, at: (place: number) => string) => {
    const kinds = Array.from({ length }, (_, place) => at(place)).join('');
    // Each run of three or more equal letters becomes one letter, and shorter runs vanish:
    // '....rrrrmbbb' gives '.rb'.
    return Array.from(kinds.matchAll(/(.)\1{2,}/g), ([, kind]) => kind).join(''); // smooth edges are mixed
  };
  return {
    size: [info.width, info.height],
    middle: pixelAt(info.width / 2, info.height / 2),
    middleKind: kindAt(info.width / 2, info.height / 2),
    /** The colours of a row from left to right, and of a column from top to bottom. */
    row: (y: number) => runs(info.width, (x) => kindAt(x, y)),
    column: (x: number) => runs(info.height, (y) => kindAt(x, y)),
  };
}

/**
 * Later options win, so a test can replace the camera or the size.
 */
async function take(nodes: readonly GlbSceneNode[], options: RenderImageOptions = {}) {
  const all = { ...small, camera: fromFront, ...options } as RenderImageOptions;
  const [file] = filesOf(await transcode(request(glbOf(...nodes), all)));
  return readPicture(file!.bytes);
}

test('six sides of a model are taken in one call, each with its own file', async () => {
  // The side, its plate, and where that lies in glTF's axes
  const sides = [
    ['front', 'r', look([0, -1, 0]), [0, 0, 1]],
    ['back', 'g', look([0, 1, 0]), [0, 0, -1]],
    ['left', 'b', look([-1, 0, 0]), [-1, 0, 0]],
    ['right', 'y', look([1, 0, 0]), [1, 0, 0]],
    ['top', 'm', look([0, 0, 1], [0, 1, 0]), [0, 1, 0]],
    ['bottom', 'c', look([0, 0, -1], [0, 1, 0]), [0, -1, 0]],
  ] as const;
  // Each plate lies one unit from the middle, on the side that it is named after, so a view from a
  // wrong side shows another colour.
  const plates = sides.map(([id, color, , place]) =>
    placed(id, [box([0.9, 0.9, 0.9], colors[color])], place),
  );
  const views = sides.map(([id, , camera]) => ({ id, label: id, camera }));
  const options: RenderImageOptions = { mode: 'batch', views, width: 300, height: 300 };
  const files = filesOf(await transcode(request(glbOf(...plates), options, 'webp')));
  expect(files.map(({ name }) => name)).toEqual(sides.map(([id]) => `${id}.webp`));
  const pictures = await Promise.all(files.map(({ bytes }) => readPicture(bytes)));
  expect(pictures.map(({ size, middleKind }) => [...size, middleKind])).toEqual(
    sides.map(([, color]) => [300, 300, color]),
  );
});

test('a ball is lit as in the stored picture, with its highlight', async () => {
  const rings = 24;
  const at = (ring: number, step: number) => {
    // `tilt` goes from the upper pole to the lower one in 24 rings, and `turn` goes once round in
    // 48 steps.
    const [tilt, turn] = [(ring / rings) * Math.PI, (step / rings) * Math.PI];
    return [Math.sin(tilt) * Math.cos(turn), Math.cos(tilt), -Math.sin(tilt) * Math.sin(turn)];
  };
  const steps = Array.from({ length: rings * 2 }, (_, step) => step);
  const positions = steps.flatMap((step) =>
    steps.slice(0, rings).flatMap((ring) => {
      const [a, b, c, d] = [
        at(ring, step),
        at(ring + 1, step),
        at(ring + 1, step + 1),
        at(ring, step + 1),
      ];
      return [a, b, c, a, c, d].flat();
    }),
  );
  const ball: GlbScenePrimitive = {
    mode: TRIANGLES,
    positions: new Float32Array(positions),
    material: createSurfaceMaterial({ color: [0.2, 0.2, 0.2, 1], isClosed: true }),
  };
  const options: RenderImageOptions = { width: 64, height: 64, lines: false, camera: fromFront };
  const [file] = filesOf(await transcode(request(glbOf(placed('ball', [ball])), options)));
  const stored = join(import.meta.dirname, 'fixtures/ball.png');
  const samplesOf = (picture: string | Uint8Array) => sharp(picture).removeAlpha().raw().toBuffer();
  const [seen, wanted] = await Promise.all([samplesOf(file!.bytes), samplesOf(stored)]);
  expect(seen).toHaveLength(wanted.length);
  const differences = Array.from(seen, (sample, index) => Math.abs(sample - wanted[index]!));
  expect(Math.max(...differences)).toBeLessThan(8);
});

test('polished metal mirrors bright and dark walls, and rough metal looks like paint', async () => {
  // Lit as if it were bent towards the eye
  const plate = (metallicFactor: number, roughnessFactor: number) =>
    placed('plate', [
      {
        mode: TRIANGLES,
        positions: new Float32Array([-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0]),
        normals: new Float32Array([-0.8, 0, 0.6, 0.8, 0, 0.6, 0.8, 0, 0.6, -0.8, 0, 0.6]),
        indices: new Uint16Array([0, 1, 2, 0, 2, 3]),
        material: {
          pbrMetallicRoughness: {
            baseColorFactor: [0.115, 0.115, 0.115, 1],
            metallicFactor,
            roughnessFactor,
          },
        },
      },
    ]);
  const rowOf = async (...looks: [number, number]) => (await take([plate(...looks)])).row(50);
  expect(await rowOf(1, 0.1)).toBe('.#.#.');
  // `createShade` multiplies metalness by 1 - roughness, which is 1 * 0 here and 0 * 0.9 there.
  // Neither plate has any polish, so they look the same.
  expect(await rowOf(1, 1)).toBe(await rowOf(0, 0.1));
});

test('what is nearer hides what is behind it, also in a mirrored part', async () => {
  const near = placed('near', [box([1, 1, 1], red)], [0, 0, 2], [-1, 1, 1]);
  const far = placed('far', [box([3, 1, 1], blue)]);
  expect((await take([near, far])).row(50)).toBe('.brb.');
  // The order of the nodes must not matter, just their depth. From the back, the wider blue box
  // hides the red one.
  expect((await take([far, near])).row(50)).toBe('.brb.');
  expect((await take([far, near], { camera: look([0, 1, 0]) })).row(50)).toBe('.b.');
});

test('faces of one surface show the colours of their vertices', async () => {
  // The twelve numbers are x and y of six corners, for two triangles. Those at odd places are y,
  // and get a z of 0 behind them.
  const square = (left: number) =>
    [0, 0, 1, 0, 1, 1, 0, 0, 1, 1, 0, 1].flatMap((value, index) =>
      index % 2 === 0 ? [value + left] : [value, 0],
    );
  const plate: GlbScenePrimitive = {
    mode: TRIANGLES,
    positions: new Float32Array([...square(-1), ...square(0)]),
    colors: new Float32Array(
      [red, blue].flatMap((color) => Array.from({ length: 6 }, () => color.slice(0, 3)).flat()),
    ),
    material: createSurfaceMaterial({ color: [1, 1, 1, 1], isClosed: false }),
  };
  expect((await take([placed('plate', [plate])])).row(50)).toBe('.rb.');
});

test('edges are drawn on their surfaces, and hidden behind others', async () => {
  const line = (x: number): GlbScenePrimitive => ({
    mode: LINES,
    positions: new Float32Array([x, -1, 0.5, x, 1, 0.5]),
    material: createLineMaterial(),
  });
  // The lines lie in the front side of the red box, at a depth of 0.5. The blue box covers x from
  // -0.5 to 0.5, and so hides the line at 0.
  const far = placed('far', [box([4, 2, 1], red), line(-1), line(0), line(1)]);
  const near = placed('near', [box([1, 2, 1], blue)], [0, 0, 2]);
  const lines = { lines: true, lineWidth: 4 };
  expect((await take([far, near], lines)).row(50)).toBe('.r#rbr#r.');
  expect((await take([far, near])).row(50)).toBe('.rbr.');
  // Without lines of its own, a model gets those where its surfaces meet.
  expect((await take([near], lines)).row(50)).toBe('.#b#.');
  // Without surfaces nothing hides the middle line.
  expect((await take([far, near], { ...lines, surfaces: false })).row(50)).toBe('.#.#.#.');
});

test('lines that would cover a surface let its colour through', async () => {
  // The 200 lines stand 0.02 apart. A box 4 wide fits in 100 pixels, so that is half a pixel at
  // most, far below `CLOSEST_PIXELS`.
  const lines: GlbScenePrimitive = {
    mode: LINES,
    positions: new Float32Array(
      Array.from({ length: 200 }, (_, at) => at / 50 - 2).flatMap((x) => [x, -1, 0.5, x, 1, 0.5]),
    ),
    material: createLineMaterial(),
  };
  const relief = placed('relief', [box([4, 2, 1], red), lines]);
  expect((await take([relief], { lines: true })).row(50)).toBe('.r.');
  expect((await take([relief], { lines: true, surfaces: false })).row(50)).toBe('.#.');
});

test('a surface in several pieces gets lines where it bends or changes its colour', async () => {
  const [redPaint, bluePaint] = [red, blue].map((color) =>
    createSurfaceMaterial({ color, isClosed: false }),
  );
  const strip = (
    left: number,
    [from, to]: [number, number],
    material = redPaint!,
  ): GlbScenePrimitive => ({
    mode: TRIANGLES,
    positions: new Float32Array(
      [
        [left, 0, from],
        [left + 1, 0, to],
        [left + 1, 1, to],
        [left, 1, from],
      ].flat(),
    ),
    indices: new Uint16Array([0, 1, 2, 0, 2, 3]),
    material,
  });
  // These two lie in one plane and have one colour, so no line is expected between them.
  const flat = [strip(0, [0, 0]), strip(1, [0, 0])];
  // The third strip bends away at x = 2. The fourth goes on in its plane from x = 3, but in blue,
  // so lines are due at 0, 2, 3 and 4.
  const sloping = [strip(2, [0, -0.2]), strip(3, [-0.2, -0.4], bluePaint)];
  const options = { lines: true, lineWidth: 4 };
  expect((await take([placed('roof', [...flat, ...sloping])], options)).row(50)).toBe('.#r#r#b#.');

  // Over the same vertices, they are faces of one solid, and a round side goes on from one to the other.
  const positions = new Float32Array(
    [0, 1, 2].flatMap((x) => [x, 0, -0.1 * x ** 2, x, 1, -0.1 * x ** 2]),
  );
  // Both pieces use vertices 2 and 3, at x = 1, where the slope changes from -0.1 to -0.3. That is
  // a bend of about 11 degrees, yet no line is expected.
  const round = [0, 2].map((first) => ({
    ...strip(0, [0, 0]),
    positions,
    indices: new Uint16Array([0, 2, 3, 0, 3, 1].map((corner) => first + corner)),
  }));
  expect((await take([placed('pipe', round)], options)).row(50)).toBe('.#r#.');
});

test('what can be seen through is laid over what is behind it, layer by layer', async () => {
  const clear = (distance: number) =>
    placed('clear', [box([1, 1, 0.1], [0, 0, 1, 0.5])], [0, 0, distance]);
  const redAfter = async (...nodes: GlbSceneNode[]) =>
    (await take(nodes, { background: '#ff0000' })).middle[0]!;
  // One box lets half of the red through, 127.5, and its own shine adds a little; the second box
  // halves that again. If the back of a box counted as well, one box would leave only about 64.
  // With -1 digits, `toBeCloseTo` accepts less than 5 either way.
  expect(await redAfter(clear(0))).toBeCloseTo(130, -1);
  expect(await redAfter(clear(1), clear(0))).toBeCloseTo(68, -1);
});

/**
 * What lies on the side that a normal points to is kept.
 */
const cut = (...planes: [point: Triple, normal: Triple][]): RenderImageOptions => ({
  sections: { planes: planes.map(([point, normal]) => ({ point, normal })) },
});

test('a section shows solid parts as solid and hollow ones as hollow', async () => {
  const hollow = placed('hollow', [box([4, 4, 4], red), box([2, 2, 2], red, true)]);
  const core = placed('core', [box([1, 1, 1], blue)]);
  const options = {
    ...cut([
      [0, 0, 0],
      [0, 1, 0],
    ]),
    lines: true,
    lineWidth: 4,
  };
  const { row, column } = await take([hollow, core], options);
  // From the left come the cut wall, the far side of the cavity, and the core. Wall and cavity are
  // both red, so the line between them shows where the solid part ends.
  expect(row(50)).toBe('.#r#r#b#r#r#.');
  expect(column(50)).toBe(row(50));
  const { planes } = options.sections!;
  // `cutScene` drops repeated planes, so the picture must stay the same.
  const twice = { ...options, sections: { planes: [...planes, ...planes] } };
  expect((await take([hollow, core], twice)).row(50)).toBe(row(50));
  // A plane in a face of a part leaves all of the part, or nothing.
  expect(
    (
      await take(
        [core],
        cut([
          [0, -0.5, 0],
          [0, 1, 0],
        ]),
      )
    ).row(50),
  ).toBe('.b.');
  // The core ends at 0.5, and nothing of it may be left. 0.49997 is 0.00003 short of that, but
  // within the tolerance: the diagonal of the hollow box is 6.93, and 1e-5 of it is about 0.00007.
  for (const place of [0.5, 0.49997]) {
    const beside = cut([
      [0, place, 0],
      [0, 1, 0],
    ]);
    expect((await take([core, hollow], beside)).row(50)).toBe('.r.');
  }
});

test('several planes leave what lies on the kept side of each', async () => {
  const cube = placed('cube', [box([2, 2, 2], red)]);
  const quarter = cut(
    [
      [0, 0, 0],
      [1, 0, 0],
    ],
    [
      [0, 0, 0],
      [0, 0, -1],
    ],
  );
  const { row, column } = await take([cube], quarter);
  // The kept quarter is at the bottom right. The picture is still framed for the whole cube, so
  // places 25 and 75 each run through one half of it.
  expect([row(25), row(75), column(75), column(25)]).toEqual(['.', '.r.', '.r.', '.']);
});

test('an eye within a model sees what is before it', async () => {
  const room = placed('room', [box([4, 4, 4], red, true), box([0.5, 0.5, 0.5], blue)], [0, 0, 0]);
  const camera = {
    framing: 'fixed',
    position: [0, -1.5, 0],
    target: [0, 0, 0],
    up: [0, 0, 1],
    projection: { kind: 'perspective', verticalFieldOfView: 60 },
  } as const;
  // There is no '.' at the ends, because the inward sides of the room fill the row.
  expect((await take([room], { camera })).row(50)).toBe('rbr');
});

const cube = glbOf(placed('cube', [box([2, 2, 2], red)]));
const openBox = { ...box([2, 2, 2], red), indices: box([2, 2, 2], red).indices!.subarray(6) };
/**
 * The JSON claims this many elements for each accessor, while the binary part stays as it was.
 */
const withCount = (count: number) => {
  const json = readGlbJson(cube);
  return writeGlbJson(cube, {
    ...json,
    accessors: json.accessors!.map((accessor) => ({ ...accessor, count })),
  });
};

// The sheet lacks its back, and the plane at x = 0 crosses that hole, so the seam doesn't close
// and can't be filled.
test.for<[title: string, glb: Uint8Array, message: string, options?: RenderImageOptions]>([
  ['an empty scene', glbOf(), 'GLB default scene contains no finite POSITION bounds'],
  ['a GLB that is cut off', cube.subarray(0, -40), 'Invalid glTF 2.0 binary'],
  ['an accessor that claims a huge count', withCount(4e9), 'above the limit of'],
  [
    'an open part where it is cut',
    glbOf(placed('sheet', [openBox])),
    '"sheet" is open where the section cuts it',
    cut([
      [0, 0, 0],
      [1, 0, 0],
    ]),
  ],
  [
    'a camera that looks along its up',
    cube,
    'direction and up must not be parallel.',
    { camera: look([0, 0, 1]) },
  ],
])('%s is refused', async ([, glb, message, options = {}]) => {
  expect(
    await transcode(request(glb, { ...small, ...options } as RenderImageOptions)),
  ).toMatchObject({
    issues: [
      { message: expect.stringContaining(message), details: { type: 'render', code: 'parse' } },
    ],
  });
});
