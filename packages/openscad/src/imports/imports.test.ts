/*
 * Renders small OpenSCAD sources that read files built here in memory, and compares the resulting
 * volume, area, bounding box, faces or diagnostics with expected numbers. Most of the solids come
 * from one pyramid, kept as `corners` and as `triangles` that index into them; helpers turn these
 * into STL, OFF or OBJ, while drawings and reliefs are put together as short strings or pixel
 * rows. `renderModel` takes the source with its text files and binary files apart. Where a test
 * passes its own engine to several renders, the later ones check that results and messages stay
 * right for a file which that engine has already read.
 */
import { readGlbJson, writeStlCorners } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { OpenScadEngine } from '../engine.ts';
import { boxOf } from '../fixtures/box-of.ts';
import { writePng, type PngPicture } from '../fixtures/png.ts';
import { renderModel } from '../fixtures/render-model.ts';
import { loadGeometryKernel } from '../geometry/kernel.ts';

/** A pyramid over a square of 2 mm, 3 mm high, whose volume is 4. */
const corners = [
  [0, 0, 0],
  [2, 0, 0],
  [2, 2, 0],
  [0, 2, 0],
  [1, 1, 3],
];
/**
 * Corners run counterclockwise seen from outside, so the signed volume is positive. The order of
 * the rows matters further down: the first two make the square floor and the other four are the
 * sides, so `slice(2)` gives a pyramid without a floor and `slice(0, -1)` one without its last
 * side.
 */
const triangles = [
  [0, 2, 1],
  [0, 3, 2],
  [0, 1, 4],
  [1, 2, 4],
  [2, 3, 4],
  [3, 0, 4],
];

/**
 * Writes 84 bytes of header and count, then 50 bytes for each triangle, which makes 384 for the
 * six. The normals stay zero, so a reader has to take the direction of a face from the order of
 * its corners.
 */
function binaryStl(): Uint8Array {
  const bytes = new Uint8Array(84 + triangles.length * 50);
  // A text STL begins with "solid" as well, so this header checks that the format isn't told by
  // that word alone.
  bytes.set(new TextEncoder().encode('solid in name only'));
  const view = new DataView(bytes.buffer);
  // The count and the coordinates are little-endian in an STL, hence the `true` here and below.
  view.setUint32(80, triangles.length, true);
  for (const [index, triangle] of triangles.entries()) {
    const parts = triangle.flatMap((corner) => corners[corner]!);
    for (const [at, value] of parts.entries()) {
      // Skips the 12 bytes of the normal. The second triangle's first corner, for example, starts
      // at 84 + 50 + 12 = 146.
      view.setFloat32(84 + index * 50 + 12 + at * 4, value, true);
    }
  }
  return bytes;
}

/**
 * Has just the `vertex` lines with loop words between the triangles, and no facets or normals. The
 * line `solid a` is put before it where it is used.
 */
const textStl = triangles
  .map((triangle) => triangle.map((corner) => `vertex ${corners[corner]!.join(' ')}`).join('\n'))
  .join('\nendloop outer loop\n');
/**
 * The mark starts each row, such as "v " for corners in OBJ or "3 " for the number of corners of a
 * face in OFF.
 */
const rowsOf = (rows: number[][], mark = '') => rows.map((row) => mark + row.join(' ')).join('\n');

/**
 * Pairs of group code and value, each put on a line of its own by the `replaceAll` at the end; so
 * no value may contain a space. Layer "a" is a triangle of 10 by 10 mm with an area of 50. Layer
 * "b" has two points 4 mm apart, joined by two half circles of radius 2; with `$fn = 50` that is a
 * polygon of 50 sides and an area of 12.5333.
 */
const drawing = [
  '0 SECTION 2 ENTITIES',
  '0 LINE 8 a 10 0 20 0 11 10 21 0',
  '0 LINE 8 a 10 10 20 10 11 10 21 0', // the other way round
  '0 LINE 8 a 10 10.0001 20 10 11 0 21 0.0006', // its ends are a hair beside the others
  '0 LWPOLYLINE 8 b 90 2 70 1 10 20 20 0 42 1 10 24 20 0 42 1', // a circle
  '0 ENDSEC 0 EOF ',
]
  .join(' ')
  .replaceAll(' ', '\n');
/**
 * The attributes decide the scale. With a viewBox but no width, 72 units make an inch, so a
 * rectangle of 1200 square units comes out as 1200 × (25.4 / 72)² = 149.3423 mm².
 */
const svg = (attributes: string, shapes: string) =>
  `<?xml version="1.0"?><svg xmlns="http://www.w3.org/2000/svg" ${attributes}>${shapes}</svg>`;
/**
 * 30 × 40 = 1200 square units. On a page of 10 by 5 cm with a viewBox of 100 by 100 the smaller
 * scale of 0.5 holds for both directions, which leaves 300.
 */
const rectangle = '<rect x="10" y="20" width="30" height="40"/>';

// Rows without a call import the file by its name. The OBJ row counts its sides from the end: of
// five corners, index 0 becomes -5 and index 4 becomes -1. In the next one, "1,5" is a decimal
// comma, giving 1.5 / 6 = 0.25. The surfaces of 2 × 3 heights have two cells with mean heights of
// 3 and 4, hence 7.
test.for<[name: string, file: string | Uint8Array, volume: number, call?: string]>([
  ['a.stl', binaryStl(), 4],
  ['a.stl', Buffer.concat([binaryStl(), Buffer.from('\r\n')]), 4],
  ['a.stl', `solid a\n${textStl}`, 4],
  ['a.off', `OFF\n5 6 0\n${rowsOf(corners)}\n${rowsOf(triangles, '3 ')} 255 0 0`, 4],
  [
    'a.obj',
    `${rowsOf(corners, 'v ')}\nf 4 3 2 1\n${rowsOf(
      triangles.slice(2).map((t) => t.map((c) => c - 5)),
      'f ',
    )}`,
    4,
  ],
  ['a.obj', 'v 0 0 0\nv 1,5 0 0\nv 0 1 0\nv 0 0 1\nf 1 3 2\nf 1 2 4\nf 2 3 4\nf 1 4 3', 0.25],
  ['a.dat', '1 2 3 # the first row\n4 5 6\n', 7, 'surface("a.dat")'],
  ['a.csv', '1,2,3,\n4,5,6,\n', 7, 'surface("a.csv")'],
  ['a.csv', '1,0;2,0;3,0\r\n4,0;5,0;6,0\r\n', 7, 'surface("a.csv")'],
  ['a.dxf', drawing, 50, 'linear_extrude(1) import("a.dxf", layer = "a")'],
  ['a.dxf', drawing, 50 + 12.5333, 'linear_extrude(1) import("a.dxf", $fn = 50)'],
  // Sizes are those that OpenSCAD gives the same drawings.
  ['a.svg', svg('width="100mm" height="100mm" viewBox="0 0 100 100"', rectangle), 1200],
  ['a.svg', svg('viewBox="0 0 100 100"', rectangle), 149.3423],
  ['a.svg', svg('width="10cm" height="5cm" viewBox="0 0 100 100"', rectangle), 300],
  ['a.svg', svg('width="6em" height="5e1mm" viewBox="0 0 100 100"', rectangle), 300],
  ['a.svg', svg('width="50%" height="6rem" viewBox="0 0 100 100"', rectangle), 37.3356],
  ...(
    [
      ['layer = "Lid"', 10],
      ['layer = "Inner"', 6],
      ['layer = "Lid", id = "i"', 6],
      ['id = "h"', 5],
    ] as const
  ).map(([chosen, area]): [string, string, number, string] => [
    'a.svg',
    svg(
      'viewBox="0 0 9 9"',
      `<rect width="1" height="3"/>
       <g inkscape:groupmode="layer" inkscape:label="Lid" style="display:none">
         <rect width="4" height="1"/>
         <g inkscape:groupmode="layer" inkscape:label="Inner" id="i"><rect y="2" width="6" height="1"/></g>
         <rect id="h" y="4" width="5" height="1" display="none"/>
       </g>`,
    ).replace('viewBox', 'width="9mm" height="9mm" viewBox'),
    area,
    `linear_extrude(1) import("a.svg", ${chosen})`,
  ]),
  [
    'a.svg',
    svg(
      'width="9mm" height="9mm" viewBox="0 0 9 9"',
      `<g inkscape:groupmode="layer" inkscape:label="&quot;B&#228;r&quot; &amp;amp; Maus"><path d="M0 0&#xD;&#xA;h4 v2 h-4 z"/></g>
       <rect width="1" height="3"/>`,
    ),
    8,
    String.raw`linear_extrude(1) import("a.svg", layer = "\"Bär\" &amp; Maus")`,
  ],
  [
    'a.svg',
    svg(
      'width="100mm" height="100mm" viewBox="0 0 100 100"',
      `<path fill="none" stroke="black" stroke-width="2" d="M0 0 L50 0"/>
       <g display="none">${rectangle}</g><defs>${rectangle}</defs>
       <g transform="translate(60,0) scale(2)"><path d="m 0 0 h 5 v 5 h -5 z"/></g>`,
    ),
    200,
  ],
  ...(
    [
      ['<path fill="none" stroke="black" d="M10 10 H50 V40 H10 Z M20 20 H30 V30 H20 Z"/>', 1100],
      ['<path d="M10 10 H50 V40 H10 V10.05"/>', 1200], // its ends nearly meet
      ['<path d="M10 10 H50 V40"/>', 70], // an open line is as wide as its own stroke
      ['<path stroke-width="2mm" d="M10 10 H50 V40"/>', 70],
      ['<g stroke-width="3"><path d="M10 10 L50 10"/></g>', 40],
      ['<g transform="scale(2)"><path stroke-width="2" d="M5 5 L20 5"/></g>', 120],
      [
        '<rect x="10" y="10" width="20" height="20"/><path d="M15 15 h30 v10 h-30 z M20 18 h5 v5 h-5 z"/>',
        550,
      ],
      [
        `<defs><rect id="r" width="5" height="4"/></defs><use href="#r" x="9"/>
         <g transform="scale(2)"><use xlink:href="#r" y="9"/></g>`,
        100,
      ],
      ['<circle cx="20" cy="20" r="5"/>', 78.2172],
      ['<path d="M10 10 C 10 20 20 20 20 10 A 6 4 30 0 0 10 10 Z"/>', 83.1537],
      ['<path stroke-width="4" stroke-linecap="square" d="M5 5 H25"/>', 96],
      ['<path stroke-width="4" stroke-linejoin="round" d="M5 5 H25 V20"/>', 139.13],
      ['<path stroke-width="4" stroke-linejoin="bevel" d="M5 5 H25 L10 9"/>', 118.59],
    ] as const
  ).map(([shapes, area]): [string, string, number] => [
    'a.svg',
    svg('width="60mm" height="50mm" viewBox="0 0 60 50"', shapes),
    area,
  ]),
])('%s is imported with its size: %#', async ([name, file, volume, call]) => {
  const text = typeof file === 'string' ? file : undefined;
  const binaryFiles = new Map(text === undefined ? [[name, file as Uint8Array]] : []);
  // A drawing is flat and has no volume. Extruded by 1 mm, its volume equals its area, so one
  // number serves drawings and solids alike.
  const flat = name.endsWith('svg') ? 'linear_extrude(1) ' : '';
  const source = `${call ?? `${flat}import("${name}")`};`;
  const files = text === undefined ? {} : { [name]: text };
  const model = await renderModel(source, { files, binaryFiles });
  expect(model.diagnostics).toEqual([]);
  // Compares the ratio, not the difference, so that the tolerance of 0.0005 is relative and suits
  // 0.25 as well as 1200.
  expect(model.volume / volume).toBeCloseTo(1, 3);
});

/**
 * 9 × 4 = 36 square units, from (1, 2) to (10, 6). SVG counts y downwards and the boxes below
 * count it upwards from the bottom of the page, so on a height of 100 it lies between 94 and 98.
 */
const leaf = '<path id="leaf" d="M1 2h9v4h-9z"/>';
/**
 * A square of 16 units that starts 2 units inside its viewBox. Used with a size of 40 by 60 at
 * (30, 40), it is scaled by 2 and centred in the height: y starts at 40 + 10 + 4 = 54 and ends at
 * 86, which is 14 to 46 from below.
 */
const symbol = '<symbol id="box" viewBox="10 10 20 20"><path d="M12 12h16v16h-16z"/></symbol>';

// Boxes are those of a browser, measured from the lower left corner of a page of 200 × 100 mm.
test.for<[shapes: string, area: number, box: readonly number[], chosen?: string]>([
  [
    `${leaf}<use xlink:href="#leaf" x="0" y="0" transform="translate(20,10)"/>`,
    72,
    [1, 84, 30, 98],
  ],
  [`<use href="#leaf" x="10%" y="50%"/>${leaf}`, 72, [1, 44, 30, 98]],
  // Browsers take 96 units to the inch here, but shapes are read so, too.
  [`${leaf}<use href="#leaf" x="20mm"/>`, 72, [1, 94, 30, 98]],
  [
    `<use href="#b" y="30"/><defs>${leaf}<use id="b" href="#leaf" x="50"/></defs>`,
    36,
    [51, 64, 60, 68],
  ],
  [`<use href="#box" x="30" y="40" width="40" height="60"/>${symbol}`, 1024, [34, 14, 66, 46]],
  [`${symbol}<use href="#box"/>`, 6400, [60, 10, 140, 90]],
  [
    `<svg x="50" y="10" width="60" height="60" viewBox="0 0 30 30">${leaf}</svg>`,
    144,
    [52, 78, 70, 86],
  ],
  [`${leaf}<g id="g"><use href="#g" x="20"/></g><use href="#x"/>`, 36, [1, 94, 10, 98]],
  [`<defs>${leaf}</defs><use href="#leaf"/><g id="leaf"/>`, 36, [1, 94, 10, 98]],
  // A part that is chosen by its name comes without its clones, but a definition has only those.
  [`${leaf}<use href="#leaf" x="20"/>`, 36, [1, 94, 10, 98], ', id = "leaf"'],
  [`${leaf}<use id="clone" href="#leaf" x="20"/>`, 36, [21, 94, 30, 98], ', id = "clone"'],
  [`<defs>${leaf}</defs><use href="#leaf" x="20"/>`, 36, [21, 94, 30, 98], ', id = "leaf"'],
])(
  'clones, symbols and inner drawings have their place: %s',
  async ([shapes, area, box, chosen]) => {
    const source = `linear_extrude(1) import("a.svg"${chosen ?? ''}, origin = [0, 0]);`;
    // The page has the same size both times. Without a viewBox a unit has to count as one
    // millimetre too, or the boxes would differ.
    for (const units of ['viewBox="0 0 200 100"', '']) {
      const files = { 'a.svg': svg(`width="200mm" height="100mm" ${units}`, shapes) };
      const model = await renderModel(source, { files });
      expect(model.diagnostics).toEqual([]);
      expect(model.volume).toBeCloseTo(area, 2);
      // Keeps x and y of the lowest and highest corner; the height is just that of the extrusion.
      expect(boxOf(model.bytes).flatMap(([x, y]) => [x, y])).toEqual(box);
    }
  },
);

// A warning is due only for text that would be seen. Blank text, text in `defs` and text in a
// hidden group give none.
test.for([
  ['<text><tspan>Lid</tspan></text>', true],
  [`<flowRoot><flowRegion>${rectangle}</flowRegion><flowPara>Lid</flowPara></flowRoot>`, true],
  [
    '<text><tspan> </tspan></text><defs><text>Lid</text></defs><g display="none"><text>Lid</text></g>',
    false,
  ],
] as const)('texts that are left out are told: %s', async ([texts, isTold]) => {
  const files = { 'a.svg': svg('viewBox="0 0 9 9"', `<rect width="9" height="9"/>${texts}`) };
  // The drawing has no width, so its scale comes from `dpi`. With 25.4 units to the inch one unit
  // is 1 mm, and the square has 81 mm².
  const { diagnostics, area } = await renderModel('import("a.svg", dpi = 25.4);', { files });
  expect(area).toBeCloseTo(81);
  const message = 'The texts of "a.svg" are left out. Turn them into paths.';
  expect(diagnostics).toMatchObject(isTold ? [{ message, severity: 'warning' }] : []);
});

/**
 * The palette of the indexed pictures. Their four points are red, white, blue and white; red
 * counts as 21.26 and blue as 7.22 of 100, so the mean height is (21.26 + 100 + 7.22 + 100) / 4 =
 * 57.12.
 */
const colors = [
  [255, 0, 0],
  [255, 255, 255],
  [0, 0, 255],
] as const;
/**
 * One row of two white pixels, with three samples for each. White is the full height of 100.
 */
const white = Array.from({ length: 6 }, () => 255);

// Volumes and lowest points are those that OpenSCAD gives.
test.for<[file: string | PngPicture, volume: number, lowest: number, isInverted?: boolean]>([
  ['20 30\n20 30', 25, 0],
  ['200 500\n300 200', 300, 0],
  ['0.5 2\n1 2', 1.875, -0.5],
  ['-3 4\n1 0', 4.5, -4],
  [{ depth: 8, colorType: 2, rows: [white, white] }, 100, 0],
  [
    {
      depth: 8,
      colorType: 0,
      rows: [
        [51, 102],
        [153, 255],
      ],
    },
    46,
    -100.608,
    true,
  ],
  [
    {
      depth: 8,
      colorType: 4,
      rows: [
        [51, 0, 102, 9],
        [153, 255, 255, 7],
      ],
    },
    55,
    0,
  ],
  [
    {
      depth: 1,
      colorType: 0,
      rows: [
        [1, 0, 1],
        [0, 0, 1],
      ],
    },
    77,
    -1,
  ],
  [
    {
      depth: 4,
      colorType: 0,
      rows: [
        [3, 15],
        [6, 9],
      ],
    },
    55,
    0,
  ],
  [
    {
      depth: 8,
      colorType: 3,
      rows: [
        [0, 1],
        [2, 1],
      ],
      palette: colors,
    },
    57.12,
    0,
  ],
  [
    {
      depth: 2,
      colorType: 3,
      rows: [
        [0, 1],
        [2, 1],
      ],
      palette: colors,
    },
    57.12,
    0,
  ],
])('a relief has its true height: %j', async ([file, volume, lowest, isInverted = false]) => {
  // Heights in text go in as bytes too, so both kinds of relief take the same way through
  // `binaryFiles`.
  const [name, bytes] =
    typeof file === 'string'
      ? ['a.dat', new TextEncoder().encode(file)]
      : ['a.png', writePng(file)];
  const source = `surface("${name}", invert = ${isInverted});`;
  const model = await renderModel(source, { binaryFiles: new Map([[name, bytes]]) });
  expect(model.diagnostics).toEqual([]);
  // The volume reaches down to the lowest point, which is 0 or, if that is deeper, 1 below the
  // least height. For "-3 4" over "1 0" the mean is 0.5 and the bottom is at -4, hence 4.5.
  expect(model.volume).toBeCloseTo(volume, 2);
  expect(boxOf(model.bytes)[0]![2]).toBeCloseTo(lowest, 2);
});

/**
 * Goes in under a name in jpg and under one in png, and both get the same reason: the ending of
 * the name doesn't make a picture a PNG file.
 */
const photograph = new Uint8Array([0xff, 0xd8, 0xff, 0xe0, 0, 16]);

// The last picture is a valid PNG, but has 1100 × 1100 = 1,210,000 points. It has to be refused
// for its size and not for its format.
test.for<[name: string, bytes: Uint8Array, reason: string]>([
  ['a.jpg', photograph, 'pictures have to be PNG files.'],
  ['a.png', photograph, 'pictures have to be PNG files.'],
  [
    'a.png',
    writePng({
      depth: 1,
      colorType: 0,
      rows: Array.from({ length: 1100 }, () => Array(1100).fill(1)),
    }),
    'it is too fine for a relief. Make it smaller, such as 500 points wide.',
  ],
])('a picture that makes no relief is told at once: %s', async ([name, bytes, reason]) => {
  const model = await renderModel(`surface("${name}");`, { binaryFiles: new Map([[name, bytes]]) });
  expect(model.diagnostics).toMatchObject([
    { message: `The file "${name}" can't be read: ${reason}`, severity: 'error' },
  ]);
});

// Each row has the sizes of the squares by path, the volume and the paths that were tried in vain.
// The places are tried in the order of the title: with files in both `lib` and `parts`, the one in
// `lib` with 2 × 2 = 4 wins, and nothing is missed.
test.for([
  [{ 'parts/a.svg': 3 }, 9, ['lib/a.svg']],
  [{ 'parts/a.svg': 3, 'lib/a.svg': 2 }, 4, []],
  [{ 'a.svg': 1 }, 1, ['lib/a.svg', 'parts/a.svg']],
] as const)(
  'a library looks beside itself, beside the model and in the project: %j',
  async ([sizes, volume, missed]) => {
    const drawings = Object.entries(sizes).map(([path, size]) => [
      path,
      svg('width="9mm" height="9mm" viewBox="0 0 9 9"', `<rect width="${size}" height="${size}"/>`),
    ]);
    // The `import` stands in the library while the name comes from the model, so this shows that
    // the place of the call to `import` is what counts first.
    const library = 'module lid(file) linear_extrude(1) import(file);';
    const files = { 'lib/lid.scad': library, ...Object.fromEntries(drawings) };
    const source = 'use <../lib/lid.scad>\nlid("a.svg");';
    const model = await renderModel(source, { files, entryPath: 'parts/a.scad' });
    expect(model.volume).toBeCloseTo(volume);
    expect(model.missedFiles).toEqual(missed);
  },
);

test.for([
  ['as they are', false],
  ['inside out', true],
] as const)(
  'plates in one file that lie on each other keep their volume and hollows (%s)',
  async ([, isTurned]) => {
    const { CrossSection } = await loadGeometryKernel();
    // Cuts a row of holes, 10 mm apart, into a square of 40 mm. A circle of 4 segments is a square
    // on its tip, which keeps the number of faces small.
    const plate = (radii: readonly number[]) =>
      radii.reduce(
        (area, radius, at) =>
          area.subtract(CrossSection.circle(radius, 4).translate([5 + 10 * at, 5])),
        CrossSection.square([40, 40]),
      );
    // The thin plate lies exactly on the thick one at a height of 1.5. Their first holes differ,
    // 1.6 against 2.1, so the faces that touch don't match.
    const solids = [
      plate([1.6, 2.8, 1.1]).extrude(1.5),
      plate([2.1, 2.8, 1.1]).extrude(0.015).translate([0, 0, 1.5]),
    ];
    // Lies from 0.5 to 1 within the thick plate and away from its holes. Its volume of 4 × 4 × 0.5
    // = 8 is what the sum at the end takes off.
    const hollow = CrossSection.square([4, 4]).extrude(0.5).translate([30, 30, 0.5]);
    const corners = [...solids, hollow].flatMap((solid) => {
      const { triVerts, vertProperties } = solid.getMesh();
      // A hollow has to look the other way than the solid around it. As they are, the hollow alone
      // is reversed; inside out, the plates are and the hollow isn't, so the two stay opposed in
      // both runs.
      const isReversed = (solid === hollow) !== isTurned;
      // Reversing the whole list of corners also reverses the order within each triangle, and that
      // turns the face. The order of the triangles changes too, which doesn't matter in an STL.
      return [...(isReversed ? triVerts.toReversed() : triVerts)].flatMap((corner) => [
        ...vertProperties.subarray(corner * 3, corner * 3 + 3),
      ]);
    });
    const binaryFiles = new Map([['a.stl', writeStlCorners(Float32Array.from(corners))]]);
    const { volume, diagnostics } = await renderModel('import("a.stl");', { binaryFiles });
    expect(diagnostics).toEqual([]);
    expect(volume).toBeCloseTo(solids[0]!.volume() + solids[1]!.volume() - 8, 2);
  },
);

// The signed volumes of the two cubes are 1 and -1 and add up to 0, so a sum over the whole file
// would make it look empty. The hull reaches from x = 0 to 4 and has a volume of 4 only if both
// cubes are there.
test('a file stays whole that has a part and beside it the same part inside out', async () => {
  const { Manifold } = await loadGeometryKernel();
  const corners = [0, 3].flatMap((x) => {
    const { triVerts, vertProperties } = Manifold.cube([1, 1, 1]).translate([x, 0, 0]).getMesh();
    return [...(x === 0 ? triVerts : triVerts.toReversed())].flatMap((corner) => [
      ...vertProperties.subarray(corner * 3, corner * 3 + 3),
    ]);
  });
  const binaryFiles = new Map([['a.stl', writeStlCorners(Float32Array.from(corners))]]);
  const { volume } = await renderModel('hull() import("a.stl");', { binaryFiles });
  expect(volume).toBeCloseTo(4);
});

test('a model takes measures from a drawing', async () => {
  // "wide" is measured along the angle 0 from (1, 5) to (4, 9), which gives 3, and "long" straight
  // between the same points, which gives 5. The lines of "turn" go from (1, 0) to (9, 0) and from
  // (0, 0) to (2, 2), so they are 45 degrees apart. The two lines on layer "x" cross at (2, 2),
  // which the scale of 2 makes [4, 4].
  const measures = [
    '0 SECTION 2 ENTITIES',
    '0 DIMENSION 8 d 70 0 1 wide 13 1 23 5 14 4 24 9 50 0',
    '0 DIMENSION 8 d 70 1 1 long 13 1 23 5 14 4 24 9',
    '0 DIMENSION 8 d 70 2 1 turn 10 9 20 0 13 0 23 0 14 2 24 2 15 1 25 0',
    '0 LINE 8 x 10 0 20 0 11 4 21 4 0 LINE 8 x 10 0 20 4 11 4 21 0',
    '0 ENDSEC 0 EOF ',
  ];
  const bytes = new TextEncoder().encode(measures.join(' ').replaceAll(' ', '\n'));
  const of = (name: string) => `dxf_dim(file = "a.dxf", name = "${name}")`;
  const { echo, diagnostics } = await renderModel(
    `echo(${of('wide')}, ${of('long')}, ${of('turn')}, dxf_cross("a.dxf", layer = "x", scale = 2), ${of('no')});`,
    { binaryFiles: new Map([['a.dxf', bytes]]) },
  );
  // An unknown name gives `undef` and one message, and doesn't disturb the other measures.
  expect(echo).toBe('3, 5, 45, [4, 4], undef\n');
  expect(diagnostics).toMatchObject([{ message: expect.stringContaining('no such thing') }]);
});

test.for<[call: string, message: string]>([
  ['import("a.stl");', `The file "a.stl" can't be read: Its faces enclose nothing.`],
  ['import("b.stl");', "One of its triangles doesn't have three corners."],
  ['linear_extrude(1) import("a.svg");', 'it is no SVG drawing'],
  ['import("a.step");', 'these can: STL, OFF, OBJ, SVG, DXF.'],
  ['surface("a.dat");', 'two rows or more'],
  ['surface("b.dat");', 'two rows or more of numbers'],
])(
  'a file that makes no sense is told, and the rest of the model stays: %s',
  async ([call, message]) => {
    // All files are there in each run, but only the one that is called gets a say. Four corners in
    // "b.stl" can't be shared out among triangles, and "a.dat" lacks a second height in its second
    // row.
    const files = {
      'a.stl': 'solid',
      'b.stl': 'vertex 0 0 0\n'.repeat(4),
      'a.svg': '<html/>',
      'a.step': '',
      'a.dat': '1 2\n3',
      'b.dat': 'x y\n1 2\n3 4',
    };
    const model = await renderModel(`${call} cube(1);`, { files });
    expect(model.diagnostics[0]!.message).toContain(message);
    // The cube comes after the failing call, so faces in the result show that the rest of the
    // source was still run.
    expect(model.triangleCount).toBeGreaterThan(0);
  },
);

test.for<[drawing: string, reason: string, chosen?: string]>([
  [`<g display="none">${rectangle}</g>`, 'all of its shapes are hidden'],
  ['<text>Lid</text>', 'it has texts alone. Turn them into paths'],
  [rectangle, 'it has no layer "Lid"', ', layer = "Lid"'],
  [rectangle, 'nothing in it has the id "lid"', ', id = "lid"'],
  [drawing, 'it has no shapes on the layer "lid"', ', layer = "lid"'],
  ['0 SECTION 2 ENTITIES 0 LINE 8 a 10 0 20 0 11 9 21 0 0 ENDSEC 0 EOF ', 'it has no closed lines'],
])('a drawing that gives nothing is told: %s', async ([shapes, reason, chosen = '']) => {
  // Tells the two formats of the table apart: the DXF rows start with the group code 0 and the SVG
  // ones with a tag.
  const isDxf = shapes.startsWith('0');
  const name = isDxf ? 'a.dxf' : 'a.svg';
  const files = {
    [name]: isDxf ? shapes.replaceAll(' ', '\n') : svg('viewBox="0 0 9 9"', shapes),
  };
  const engine = new OpenScadEngine();
  // The second run has another source but the same file and engine. The reason has to be told
  // again, and the areas of 1 and 4 show that the square beside the import stays.
  for (const corner of [1, 2]) {
    const source = `square(${corner}); import("${name}"${chosen});`;
    const { diagnostics, area } = await renderModel(source, { files }, engine);
    const message = `There is nothing to see of "${name}": ${reason}.`;
    expect(diagnostics).toMatchObject([{ message, severity: 'warning' }]);
    expect(area).toBe(corner ** 2);
  }
});

/**
 * Gives the faces, listed as indices into `corners`, as a text STL. The height lifts all of them,
 * which puts the same shape at another place within the file itself.
 */
function stlOf(faces: readonly (readonly number[])[], height = 0): Uint8Array {
  const facets = faces.map((face) =>
    face
      .map((corner) => corners[corner]!)
      .map(([x, y, z]) => `vertex ${x} ${y} ${z! + height}`)
      .join('\n'),
  );
  return new TextEncoder().encode(`solid a\n${facets.join('\n')}`);
}

const openStl = stlOf(triangles.slice(0, -1)); // the pyramid without one of its sides

// The open pyramid counts as 3.5: seen from the middle of its box at (1, 1, 1.5), the side that is
// left out would have added 0.5. Scaled by 2 it is 28, and with the cube 29 and 5 + 12 = 17
// triangles. A hull closes the gap, so it has 6 faces and the full 4.
test.for<[source: string, triangles: number, volume: number]>([
  ['import("a.stl");', 5, 3.5],
  ['render() import("a.stl", center = true);', 5, 3.5],
  ['cube(1); translate([5, 0, 0]) scale(2) mirror([1, 0, 0]) import("a.stl");', 17, 29],
  ['module part() import("a.stl"); part(); resize([4, 4, 6]) part();', 10, 31.5],
  ['hull() import("a.stl");', 6, 4],
  ['resize([8, 0, 0]) translate([1, 0, 0]) rotate([90, 0, 0]) import("a.stl");', 5, 14],
  ['linear_extrude(1) projection() import("a.stl");', 12, 4],
])(
  'a file with a gap is shown as it is where nothing needs a solid: %s',
  async ([source, triangleCount, volume]) => {
    const result = await renderModel(source, { binaryFiles: new Map([['a.stl', openStl]]) });
    expect(result).toMatchObject({ triangleCount, diagnostics: [] });
    expect(result.volume).toBeCloseTo(volume, 1);
  },
);

test('a file with a gap has the same faces wherever it stands, and they are seen from both sides', async () => {
  const binaryFiles = new Map([
    ['a.stl', openStl],
    ['far.stl', stlOf(triangles.slice(0, -1), 200)],
  ]);
  const near = await renderModel('import("a.stl");', { binaryFiles });
  const moved = await renderModel('translate([0, 0, -200]) import("far.stl");', { binaryFiles });
  // Equal bytes are a stricter test than equal volumes: order, corners and place all have to agree
  // after a shift by 200 and back.
  expect(moved.bytes).toEqual(near.bytes);
  const marked = await renderModel('%import("a.stl");', { binaryFiles, includeMarked: true });
  for (const { bytes } of [near, marked]) {
    // Through a gap the backs of the faces can be seen, so the material must not hide them. This
    // holds for a part marked with % as well.
    expect(readGlbJson(bytes).materials).toMatchObject([{ doubleSided: true }]);
  }
});

/**
 * Relies on the order of `triangles`: two halves of the floor first, then the sides.
 */
const [floor, otherFloor, side, nextSide] = triangles as [number[], number[], number[], number[]];
const hasHoles = [{ severity: 'warning', message: expect.stringContaining('"a.stl" has holes') }];

// Each row has the faces, the diagnostics of one import and the share of the volume that is left.
// Faces that are doubled or have a back are put right without a word, while missing ones give a
// warning. Two flat faces enclose nothing, so that row expects an error and a volume of 0.
test.for<[fault: string, faces: readonly (readonly number[])[], told?: unknown[], share?: number]>([
  ['one is missing', triangles.slice(0, -1), hasHoles],
  ['one is there twice', [...triangles, side]],
  ['all have a back', triangles.flatMap((face) => [face, face.toReversed()])],
  [
    'one is missing, one is turned and one is there twice',
    [floor, floor, side.toReversed(), nextSide, ...triangles.slice(4)],
    hasHoles,
  ],
  ['all below are missing', triangles.slice(2), hasHoles],
  ['most are missing', [side, nextSide], hasHoles, 1 / 2],
  ['all but a flat one are missing', [floor, otherFloor], [{ severity: 'error' }], 0],
])('a file with faults in its faces can be cut: %s', async ([, faces, told = [], share = 1]) => {
  const binaryFiles = new Map([['a.stl', stlOf(faces)]]);
  // The cube takes away what is above a height of 1 for x and y from 0 to 3. It therefore cuts the
  // pyramid at the origin, but misses the one moved to (5, 5).
  const cut = (part: string) => `difference() { ${part} translate([0, 0, 1]) cube(3); }`;
  const placed = 'translate([5, 5, 0]) import("a.stl", center = true);';
  const engine = new OpenScadEngine();
  // The added space makes the source a different one without changing the model, so the second run
  // has to give the same volume and messages with a file that the engine knows.
  for (const again of ['', ' ']) {
    const source = `${cut('import("a.stl");')} translate([9, 0, 0]) ${cut(placed)}${again}`;
    const { volume, diagnostics } = await renderModel(source, { binaryFiles }, engine);
    // The source imports the file twice, and each import tells its own faults.
    expect(diagnostics).toMatchObject(told.flatMap((one) => [one, one]));
    // The lower third of a pyramid, and all of another one.
    expect(volume).toBeCloseTo(share * (4 * (19 / 27) + 4), 4);
  }
});

test.for([
  ['beside another one is turned', 5, 4 + 0.108],
  ['within another one stays a hollow', 0.7, 4 - 0.108],
] as const)('a body that looks inwards and lies %s', async ([, x, volume]) => {
  // A pyramid of 0.3 times the size, so its volume is 4 × 0.027 = 0.108. At x = 5 it stands free;
  // at 0.7 it lies wholly within the large one.
  const small = corners.map(([u, v, w]) => [x + 0.3 * u!, 0.7 + 0.3 * v!, 0.3 + 0.3 * w!]);
  const facets = [
    ...triangles.map((face) => face.map((corner) => corners[corner]!)),
    ...triangles.map((face) => face.map((corner) => small[corner]!).toReversed()),
  ];
  const text = facets.flat().map((corner) => `vertex ${corner.join(' ')}`);
  // The cube is far above and takes nothing away. It is there because a difference needs solids,
  // so the direction of each body has to be settled.
  const source = 'difference() { import("a.stl"); translate([0, 0, 9]) cube(1); }';
  const result = await renderModel(source, { files: { 'a.stl': `solid a\n${text.join('\n')}` } });
  expect(result.diagnostics).toEqual([]);
  expect(result.volume).toBeCloseTo(volume, 4);
});

/**
 * Unlike `triangles`, the faces hold the coordinates themselves. The volume goes with the cube of
 * the size: 4 × size³.
 */
const pyramid = (x: number, y: number, z: number, size: number) =>
  triangles.map((face) =>
    face.map((corner) => corners[corner]!.map((part, axis) => [x, y, z][axis]! + size * part)),
  );
const whole = pyramid(0, 0, 0, 1);
/**
 * Reaches from 0.05 to 0.95 in height, so a cut at 1 leaves it closed and its 0.108 can be taken
 * off in full.
 */
const hollow = pyramid(0.7, 0.7, 0.05, 0.3).map((face) => face.toReversed());
const loose = pyramid(0.9, 0.9, 0.1, 0.1); // in the hollow
/**
 * Above a height of 1 there is a pyramid of 2/3 the size, with 8/27 of the volume. What is below
 * keeps 19/27 of 4, about 2.815.
 */
const lowerThird = 4 * (19 / 27);

// Two pyramids that are 1 apart share 31/27 below the cut, which may count only once. The body in
// the hollow is solid again and adds 4 × 0.001 = 0.004. Where all faces of a body and its hollow
// are reversed, the two are still opposed, so the hollow stays one.
test.for([
  ['overlap', [whole, pyramid(1, 0, 0, 1)], 2 * lowerThird - 31 / 27],
  ['are the same', [whole, whole], lowerThird],
  ['have a hollow with another one in it', [whole, hollow, loose], lowerThird - 0.108 + 0.004],
  [
    'are mirrored, with a hollow, beside another one',
    [whole, hollow]
      .map((body) => body.map((face) => face.toReversed()))
      .concat([pyramid(5, 5, 0, 1)]),
    lowerThird - 0.108 + lowerThird,
  ],
  ['are the same and have a hollow', [whole, hollow, whole, hollow], lowerThird - 0.108],
] as const)('a cut goes through all bodies of a file that %s', async ([, bodies, volume]) => {
  const text = bodies.flat(2).map((corner) => `vertex ${corner.join(' ')}`);
  // The cube spans -1 to 8 in x and y, so it also cuts the pyramid that stands at (5, 5).
  const source = 'difference() { import("a.stl"); translate([-1, -1, 1]) cube(9); }';
  const result = await renderModel(source, { files: { 'a.stl': `solid a\n${text.join('\n')}` } });
  expect(result.diagnostics).toEqual([]);
  expect(result.volume).toBeCloseTo(volume, 4);
});

test('a file may have ten thousand bodies', async () => {
  const vertices = triangles.flat().map((corner) => corners[corner]!);
  // Sets them out in a grid of 100 by 100. They are 2 wide and 3 apart, so none touches another
  // and the volume is 10,000 × 4.
  const bodies = Array.from({ length: 10_000 }, (_, body) =>
    vertices.map(
      ([x, y, z]) => `vertex ${x! + 3 * (body % 100)} ${y! + 3 * Math.floor(body / 100)} ${z}`,
    ),
  );
  const files = { 'a.stl': `solid a\n${bodies.flat().join('\n')}` };
  const { volume, diagnostics } = await renderModel('import("a.stl");', { files });
  expect(diagnostics).toEqual([]);
  expect(volume).toBeCloseTo(40_000, 3);
});

test('a file with a gap is told by its present name and place, also when it was read before', async () => {
  const engine = new OpenScadEngine();
  const binaryFiles = (name: string) => new Map([[name, openStl]]);
  // Shows the file without needing a solid, and makes the engine read these bytes under the first
  // name.
  await renderModel('import("a.stl");', { binaryFiles: binaryFiles('a.stl') }, engine);
  const source = 'cube(1);\ndifference() { import("b.stl"); cube(1); }';
  const result = await renderModel(source, { binaryFiles: binaryFiles('b.stl') }, engine);
  // The bytes are the same as before, but the message has to name "b.stl" and point to the
  // `import` in the second source.
  expect(result.diagnostics).toMatchObject([
    { message: expect.stringContaining('"b.stl"'), start: source.indexOf('import') },
  ]);
});
