/*
 * Tests the import of DXF drawings from the outside: each case builds a small drawing as text,
 * renders a model that imports it, and compares the area and the box of the result, or the
 * messages told instead. Most cases draw the same wall and surround it with something that must
 * not change it. The others cover blocks, layers, a limit on size, and lines that were drawn
 * twice.
 */
import { repeatableNumbers } from '@zorlen/core';
import { expect, test } from 'vitest';
import { drawing, entities } from '../../../kestrelio/src/exchange/dxf/fixtures/drawing.ts';
import { boxOf } from '../fixtures/box-of.ts';
import { renderModel } from '../fixtures/render-model.ts';

/**
 * Makes one byte of each character, so that "\xE4" stands for the byte E4 of an old code page. A
 * TextEncoder would write two bytes for it.
 */
const bytesOf = (text: string) =>
  Uint8Array.from(text, (character) => character.charCodeAt(0) & 0xff);

/** What a model sees of a drawing: its area, and the corners of its box. */
async function importDxf(file: Uint8Array | string, layer?: string) {
  const bytes = typeof file === 'string' ? new TextEncoder().encode(file) : file;
  const source = `import("a.dxf"${layer === undefined ? '' : `, layer = ${JSON.stringify(layer)}`}, $fn = 360);`;
  const binaryFiles = new Map([['a.dxf', bytes]]);
  const { area, bytes: glb, diagnostics } = await renderModel(source, { binaryFiles });
  const told = diagnostics.map(({ message }) => message);
  // Messages take the place of the shape, so a case that expects a shape also fails when the model
  // tells anything.
  if (told.length > 0) return told;
  const [low, high] = boxOf(glb).map(([x, y]) => [x, y]);
  // One decimal hides that circles have 360 sides here: a radius of 5 gives 78.5 either way.
  return { area: Number(area.toFixed(1)), low, high };
}

const lines = (layer: string, corners: readonly (readonly [number, number])[]) =>
  corners.map(([x, y], at) => {
    // The remainder leads from the last corner back to the first, which closes the outline.
    const [u, v] = corners[(at + 1) % corners.length]!;
    return `LINE 8=${layer} 10=${x} 20=${y} 11=${u} 21=${v}`;
  });
const rectangle = (layer: string, x: number, y: number, width: number, height: number) =>
  lines(layer, [
    [x, y],
    [x + width, y],
    [x + width, y + height],
    [x, y + height],
  ]);
/**
 * Width, height and distances from the origin all differ, so that a wall that was moved, mirrored
 * or had its axes swapped can't pass.
 */
const wall = { area: 50, low: [1, 2], high: [11, 7] };
const wallOn = (layer: string) => rectangle(layer, 1, 2, 10, 5);

test.for([
  ['1252', 'W\xE4nde', 'Wände'],
  ['1251', '\xD1\xF2\xE5\xED\xFB', 'Стены'],
  ['932', '\x95\xC7', '壁'],
  ['1252', String.raw`W\U+00E4nde`, 'Wände'],
  ['1252', String.raw`W\U+00E4nde`, String.raw`W\U+00E4nde`],
  ['1252', 'W\xE4nde', 'W\uFFFDnde'], // the model is in the same code page
] as const)('a layer is found in code page %s: %s as %s', async ([page, written, asked]) => {
  const header = `9\n$DWGCODEPAGE\n3\nANSI_${page}\n`;
  const text = drawing({ HEADER: header, ENTITIES: entities(...wallOn(written)) });
  // In the last case the byte E4 is no valid UTF-8. The drawing is then decoded as UTF-8 as well,
  // and its layer gets the same replacement character as the model's name.
  expect(await importDxf(bytesOf(text), asked)).toEqual(wall);
});

test.for<[what: string, file: string]>([
  [
    'coordinates in the order of old programs',
    entities('LINE 8=a 10=1 11=11 20=2 21=2', ...wallOn('a').slice(1)),
  ],
  ['neither sections nor an end', entities(...wallOn('a'))],
  [
    'a section for each line',
    wallOn('a')
      .map((line) => drawing({ ENTITIES: entities(line) }).replace('0\nEOF\n', ''))
      .join(''),
  ],
  ['a comment before all that', `999\nby hand\n${entities(...wallOn('a'))}`],
  [
    'an arc and a spline that make no sense',
    entities('ARC 8=a 10=x', 'SPLINE 8=a 71=3 40=0 10=0 10=9', ...wallOn('a')),
  ],
  [
    'a block at no place',
    drawing({
      BLOCKS: entities('BLOCK 2=B 10=x', 'CIRCLE 40=9', 'ENDBLK'),
      ENTITIES: entities('INSERT 8=a 2=B', ...wallOn('a')),
    }),
  ],
  [
    'another drawing behind its end',
    drawing({ ENTITIES: entities(...wallOn('a')) }) +
      drawing({ ENTITIES: entities('CIRCLE 8=a 40=9') }),
  ],
  [
    'a text with a line too many',
    `${entities('TEXT 8=a 1=one')}two\nthree\n${entities(...wallOn('a'))}`,
  ],
])('a drawing may have %s', async ([, file]) => {
  // What makes no sense is dropped by itself, and the wall stays whole. The circles with a radius
  // of 9 would widen the box if they were read.
  expect(await importDxf(file)).toEqual(wall);
});

/**
 * The base point at x = 1 is taken off when a block is placed, so the wall then begins at x = 0.
 * Five columns 20 apart thus end at 80 + 10 = 90, and three rows 10 apart at 20 + 7 = 27.
 */
const block = (name: string, ...body: string[]) => [`BLOCK 2=${name} 10=1`, ...body, 'ENDBLK'];

test.for<[what: string, blocks: string[], drawn: string[], expected: object, layer?: string]>([
  [
    'a circle seen from behind',
    [],
    ['CIRCLE 10=100 40=5 230=-1'],
    { low: [-105, -5], high: [-95, 5] },
  ],
  [
    'a block seen from behind',
    block('B', ...wallOn('0')),
    ['INSERT 2=B 10=100 230=-1'],
    { low: [-110, 2], high: [-100, 7] },
  ],
  [
    'a circle on an upright plane',
    [],
    ['CIRCLE 10=100 40=5 220=-1 230=0'],
    { low: [95, -5], high: [105, 5] },
  ],
  [
    'rows of seats',
    block('Seat', ...wallOn('0')),
    ['INSERT 2=SEAT 70=5 71=3 44=20 45=10'],
    { area: 750, low: [0, 2], high: [90, 27] },
  ],
  [
    'a plan that is one block',
    [
      ...block('Plan', ...wallOn('Wall'), 'CIRCLE 8=Axes 40=50'),
      ...block('Site', 'INSERT 8=Plans 2=Plan'),
    ],
    ['TEXT 8=Wall 1=North', 'INSERT 8=Site 2=Site 10=2 41=-1'],
    { area: 50, low: [-7, 2], high: [3, 7] },
    'Wall',
  ],
  [
    'a layer within a block, which also stands at no place',
    block('Plan', ...wallOn('Wall')),
    ['INSERT 2=Plan 10=x', 'INSERT 2=Plan 10=2'],
    { area: 50, low: [2, 2], high: [12, 7] },
    'Wall',
  ],
  [
    'a block that lies on the layer, and no other',
    [...block('Own', 'CIRCLE 8=Other 10=1 40=5'), ...block('Other', 'CIRCLE 8=Wall 10=1 40=50')],
    ['INSERT 8=Wall 2=Own', 'INSERT 8=Other 2=Other'],
    { low: [-5, -5], high: [5, 5] },
    'Wall',
  ],
])('%s: drawn where it belongs', async ([, blocks, drawn, expected, layer]) => {
  const file = drawing({ BLOCKS: entities(...blocks), ENTITIES: entities(...drawn) });
  // Cases with circles leave out the area, which toMatchObject allows.
  expect(await importDxf(file, layer)).toMatchObject(expected);
});

test.for([
  ['0', 'it has no shapes on the layer "0"'],
  ['Text', 'it has no closed lines'],
  ['Roof', 'it has no shapes on the layer "Roof"'],
])('a layer without lines is told, also where there are blocks: %s', async ([layer, reason]) => {
  // The wall within the block lies on layer "0", which isn't looked for inside blocks. "Text" is
  // found there, but a text encloses nothing, so the reason differs.
  const blocks = entities(...block('B', ...wallOn('0'), 'TEXT 8=Text'));
  const file = drawing({ BLOCKS: blocks, ENTITIES: entities('INSERT 8=Plan 2=B') });
  expect(await importDxf(file, layer)).toEqual([`There is nothing to see of "a.dxf": ${reason}.`]);
});

test('a small file can’t fill the memory by blocks made of blocks', async () => {
  // Each block from B on places the one before 100 × 100 times, which would make 10^12 lines. The
  // grid of A passes with 10,000; that of B is counted before its copies are made, and ends the
  // import. As this is no RangeError, it isn't swallowed like a wrong number.
  const blocks = ['A', 'B', 'C', 'D'].flatMap((name, at, names) =>
    block(name, at === 0 ? 'LINE 11=1' : `INSERT 2=${names[at - 1]} 70=100 71=100`),
  );
  const file = drawing({ BLOCKS: entities(...blocks), ENTITIES: entities('INSERT 2=D') });
  expect(await importDxf(file)).toEqual([
    expect.stringContaining('its blocks have more than 1000000 lines'),
  ]);
});

test.for<[what: string, drawn: string[], area: number]>([
  ['of a wall of four lines, one', [...wallOn('0'), wallOn('0')[1]!], 50],
  [
    'everything, and one line once more',
    [
      ...wallOn('0'),
      ...wallOn('0'),
      'CIRCLE 10=50 40=2',
      'CIRCLE 10=50 40=2',
      wallOn('0')[2]!,
      wallOn('0')[2]!,
    ],
    62.6,
  ],
  ['the line between two rooms', [...wallOn('0'), ...rectangle('0', 11, 2, 10, 5)], 100],
  ['the outline of a disc in its ring', ['CIRCLE 40=5', 'CIRCLE 40=3', 'CIRCLE 40=3'], 78.5],
])('what was drawn twice counts as it was meant: %s', async ([, drawn, area]) => {
  // In the second case the lines are there 2, 2, 4 and 2 times, and the circle twice. Halving
  // leaves one line too many, which goes because the wall closes without it. The rooms keep both
  // copies of their common line, as each corner then has an even number of ends.
  expect(await importDxf(entities(...drawn))).toMatchObject({ area });
});

test('outlines of which lines were drawn twice are whole, in whichever order', async () => {
  // The fixed seed gives the same drawings in every run, so a failure can be repeated.
  const random = repeatableNumbers(186);
  for (let round = 0; round < 40; round += 1) {
    const sides = 3 + Math.floor(random() * 6);
    const outline = lines(
      '0',
      Array.from({ length: sides }, (_, at) => {
        const angle = (2 * Math.PI * at) / sides;
        return [10 * Math.cos(angle), 10 * Math.sin(angle)] as const;
      }),
    );
    const copies = outline.filter(() => random() < 0.3);
    // Sorting by random keys shuffles the lines, so copies needn't follow their originals.
    const order = [...outline, ...copies].map((line) => ({ line, at: random() }));
    const drawn = order.toSorted((a, b) => a.at - b.at).map(({ line }) => line);
    // A regular outline with a radius of 10 consists of triangles of 10 × 10 / 2 × sin(angle)
    // each: four sides give 50 × 4 × 1 = 200.
    const area = Number((50 * sides * Math.sin((2 * Math.PI) / sides)).toFixed(1));
    expect(await importDxf(entities(...drawn)), drawn.join('\n')).toMatchObject({ area });
  }
});
