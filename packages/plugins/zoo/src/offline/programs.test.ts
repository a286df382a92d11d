import { expect, test } from 'vitest';
import { startPrograms } from '../fixtures/start-programs.ts';

const { heap, run } = await startPrograms();

const rectangle = `startSketchOn(XY)
  |> startProfile(at = [0, 0])
  |> line(end = [20, 0], tag = $front)
  |> line(end = [0, 10], tag = $right)
  |> line(end = [-20, 0], tag = $back)
  |> close(tag = $left)`;
/** Of 20 × 10 × 10 mm. */
const body = `body = extrude(${rectangle}, length = 10, tagEnd = $top)`;
const post = (x: number, y: number, radius: number) =>
  `extrude(circle(startSketchOn(XY), center = [${x}, ${y}], radius = ${radius}), length = 10)`;
const onAxis = (x: number) => `startSketchOn(XZ)
  |> startProfile(at = [${x}, 0])
  |> line(end = [2, 0])
  |> line(end = [0, 3])
  |> line(end = [-2, 0])
  |> close()`;

/** What a fillet of 1 mm takes from each millimetre of a right-angled edge. */
const FILLET = 1 - Math.PI / 4;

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
      [-15, -5, -5],
      [5, 35, 15],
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
])('%s is as large as it should be', async ([, source, volume, box]) => {
  const solids = await run(source);
  expect(solids).toMatchObject([
    { volume: expect.closeTo(volume), isSound: true, ...(box && { box }) },
  ]);
});

test.for<[what: string, source: string, message: string]>([
  ['a fillet that is too large', `${body} |> fillet(radius = 30, tags = [front])`, 'Try a smaller'],
  ['a fillet without a radius', `${body} |> fillet(radius = 0, tags = [front])`, 'greater than 0'],
  ['an extrusion without a length', `extrude(${rectangle}, length = 0)`, 'zero length'],
  ['a circle without a radius', `x = ${post(0, 0, 0)}`, 'greater than 0'],
  ['a cut that leaves nothing', `subtract([${post(0, 0, 1)}], tools = [${post(0, 0, 2)}])`, 'left'],
  ['a revolution across its axis', `revolve(${onAxis(-1)}, axis = Y)`, 'one side of the axis'],
  ['an endless recursion', 'fn f(@x) { return f(x) }\nf(1)', 'Call depth limit'],
])('%s is refused', async ([, source, message]) => {
  await expect(run(source)).rejects.toThrow(message);
  // The next program isn't touched by it.
  expect(await run(body)).toMatchObject([{ volume: 2000 }]);
});

test('edits leave nothing behind', async () => {
  const sizeAfter = async (edits: number) => {
    for (let edit = 1; edit <= edits; edit += 1) {
      await run(`${body}
        subtract([body], tools = [${post(10, 5, 1 + edit / edits)}])
        |> fillet(radius = 1, tags = [front])`);
    }
    heap.sweep();
    return heap.size;
  };
  expect(await sizeAfter(10)).toBe(await sizeAfter(2));
});
