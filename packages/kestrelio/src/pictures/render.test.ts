/*
 * Renders small models and checks what the pixels show, mostly without stored pictures to compare
 * with. `at` turns a point of the model into a pixel through the picture's frame and names its
 * colour, while `diffImages` tells how much two renderings differ and where. Most tests share the
 * blue plate and the red pin, and spread `small` into their options to change just what they are
 * about. Since `at` reads x to the right and y upwards, its places hold for views from above; the
 * tests that use it on other views pick points where this makes no difference.
 */
import { expect, test } from 'vitest';
import {
  Box,
  Cylinder,
  Line,
  Mesh,
  type Picture,
  Plane,
  Pos,
  type RenderOptions,
  StepFrame,
  StepModel,
  StepPoint,
  Torus,
  Vector,
  diffImages,
  render,
} from '../index.ts';

/**
 * Without edges, a sampled pixel shows a face and not a line that happens to cross it. Tests about
 * lines turn them on again.
 */
const small = { width: 120, height: 90, edges: false } satisfies RenderOptions;

/** What a picture shows at a point of the model that a view from above has in its plane. */
function at({ frame, pixels, width, height }: Picture, x: number, y: number): string {
  // The middle of the picture shows `midX` and `midY`. Rows count from the top, so y is subtracted
  // where x is added. It needs a single view, as sheets have no frame.
  const column = Math.floor(width / 2 + (x - frame!.midX) * frame!.scale);
  const row = Math.floor(height / 2 - (y - frame!.midY) * frame!.scale);
  const [red, green, blue] = pixels.subarray(
    3 * (row * width + column),
    3 * (row * width + column) + 3,
  );
  const most = Math.max(red!, green!, blue!);
  // Just the bare background is 'white'. A white face that is shaded has a channel below 255 and
  // counts as 'grey'.
  if (Math.min(red!, green!, blue!) === 255) return 'white';
  if (most - Math.min(red!, green!, blue!) < 12) return most < 60 ? 'black' : 'grey';
  // Ratios are compared, so that a darker shade keeps its name. The highlight colour 255, 140, 20
  // has green at 0.55 of red and is 'orange'; the marker colour 200, 30, 80 has 0.15 and is 'red'.
  if (red === most) return green! > 0.8 * red! ? 'yellow' : green! > 0.4 * red! ? 'orange' : 'red';
  return green === most ? 'green' : 'blue';
}

/**
 * Spans x from -20 to 20, y from -15 to 15 and z from -2 to 2, with a hole of radius 5 in the
 * middle. Many expected values below rest on these sizes.
 */
const plate = Box(40, 30, 4).cut(Cylinder(5, 20)).colored('blue');
/**
 * Stands from z = 0 to 10, so its lower end is sunk into the plate and it can't be seen from
 * below.
 */
const pin = Pos([12, 0, 5]).mul(Cylinder(3, 10)).colored('red');

test('a view shows each body where it is, in its colour, with holes open', () => {
  const above = render(plate, pin, { ...small, view: 'top' });
  // The four points lie on the pin, on the plate, in the hole and 1 mm beyond the plate's edge.
  expect([at(above, 12, 0), at(above, -12, 0), at(above, 0, 0), at(above, 21, 0)]).toEqual([
    'red',
    'blue',
    'white',
    'white',
  ]);
  const below = render([plate, [pin]], { ...small, view: 'bottom' });
  expect(at(below, 12, 0)).toBe('blue'); // the pin is behind the plate
  expect(String(above)).toBe(
    `Picture(120 x 90, frame={scale: ${above.frame!.scale}, midX: 0, midY: 0})`,
  );
});

// A direction points from the model to the viewer, so 'top' matches the normal of `Plane.XY`.
test.each([
  ['front', [0, -1, 0]],
  ['left', [-1, 0, 0]],
  ['iso', [1, -1, 1]],
  ['top', Plane.XY],
] as const)('the view "%s" is also told by a direction or a plane', (name, view) => {
  const shapes = [plate, pin];
  const [one, other] = [name, view].map((view) => render(shapes, { ...small, view }));
  expect(diffImages(one!, other!).changed).toBe(0);
});

test('a frame keeps the model on its pixels, so that only its change shows', () => {
  const before = render(plate, { ...small, view: 'top' });
  // Adds a strip from x = 20 to 24, so the old part of the plate is unchanged.
  const longer = plate.fuse(Pos([22, 0, 0]).mul(Box(4, 30, 4)));
  // Round edges may get other triangles, which differ by a tenth of a pixel.
  const firstChange = (options: RenderOptions) =>
    diffImages(before, render(longer, { ...small, view: 'top', ...options }), 50).bbox![0];
  // In the old frame the first change is at the plate's right edge, 20 mm from the middle column
  // 60, with 2 pixels to spare. Without that frame the longer part is fitted anew, which moves its
  // left side too, and the change begins left of the middle.
  expect(firstChange({ frame: before })).toBeGreaterThan(60 + 20 * before.frame!.scale - 2);
  expect(firstChange({})).toBeLessThan(60);
  const zoomed = render(plate, { ...small, view: 'top', zoom: 2, lookAt: [20, 15, 0] });
  expect(zoomed.frame).toEqual({ scale: 2 * before.frame!.scale, midX: 20, midY: 15 });
});

test('a section fills the faces that it opens, but not their holes', () => {
  const view = { ...small, view: 'top' } as const;
  const hollow = Box(40, 30, 20)
    .cut(Box(30, 20, 10))
    .colored('blue');
  const [filled, open] = [true, false].map((cap) =>
    render(hollow, { ...view, section: Plane.XY, cap }),
  );
  const { changed } = diffImages(filled!, open!);
  // Dividing by the squared scale turns pixels into square millimetres. The cut at z = 0 opens 40
  // * 30 - 30 * 20 = 600 of them, and a precision of -2 allows an error of 50.
  expect(changed / filled!.frame!.scale ** 2).toBeCloseTo(40 * 30 - 30 * 20, -2);
  // The side that the normal points to is taken away. A plane at z = 50 is above the plate and
  // changes nothing, one at -50 leaves an empty picture.
  const [beside, gone] = [50, -50].map((z) =>
    render(plate, { ...view, section: { origin: [0, 0, z], normal: [0, 0, 1] } }),
  );
  expect(diffImages(beside!, render(plate, view)).changed).toBe(0);
  expect(new Set(gone!.pixels)).toEqual(new Set([255]));
});

test('a section between two parts shows the lower one as it is, and nothing of the upper one', () => {
  const view = { ...small, view: 'top', edges: true } as const;
  const frame = render(plate, view);
  // Moved down, the plate ends at z = 0, just where the pin begins, so the section touches both
  // and cuts neither.
  const base = plate.translate([0, 0, -2]);
  // Both pictures need the same frame, or a different fit could move the lines and spoil the
  // comparison.
  const cut = render(base, pin, { ...view, frame, section: Plane.XY });
  // Lines along the cut follow the triangles, others the exact edges.
  expect(diffImages(render(base, { ...view, frame }), cut).changed).toBeLessThan(20);
});

test('a section keeps curves that run along it, and takes axes with their holes', () => {
  const view = { ...small, view: 'top', section: Plane.XZ } as const;
  expect(at(render(Line([-20, 0], [20, 0]), view), 12, 0)).toBe('blue');
  // The hole reaches from y = -11 to -5, wholly within the half that is cut away. Neither its
  // outline nor its axis may be left over, so the picture equals that of a plain box.
  const holes = Box(40, 30, 4).cut(Pos([0, -8, 0]).mul(Cylinder(3, 9)));
  const whole = Box(40, 30, 4);
  const [drilled, plain] = [holes, whole].map((part) => render(part, { ...view, lines: true }));
  expect(diffImages(drilled!, plain!).changed).toBe(0);
});

test('a section without cut faces shows the inside of parts, and not what touches them', () => {
  const base = plate.translate([0, 0, -2]);
  // Cuts the pin at z = 4 and passes above the plate, whose top touches the pin's end at z = 0.
  // Looking into the open pin, that end must win over the blue face in the same plane.
  const section = Plane.XY.offset(4);
  const opened = render(base, pin, { ...small, view: 'top', section, cap: false });
  // The farthest of these 15 points is 2.24 mm from the pin's axis, within its radius of 3.
  const inside = [-2, -1, 0, 1, 2].flatMap((x) => [-1, 0, 1].map((y) => at(opened, 12 + x, y)));
  expect(new Set(inside)).toEqual(new Set(['red']));
});

test('a mesh that is inside out hides what it encloses', () => {
  const { vertices, triangles } = Box(40, 40, 40).mesh();
  // Reversing the indices turns the corners of each triangle round, so the faces point inwards.
  // They must still cover the pin inside the cube.
  const hollow = new Mesh(vertices, triangles.toReversed());
  expect(at(render(pin, hollow, { ...small, view: 'top' }), 12, 0)).not.toBe('red');
});

test('faces have colours of their own', () => {
  const painted = plate.colored('red', { faces: plate.faces().top() });
  expect(at(render(painted, { ...small, view: 'top' }), 10, 0)).toBe('red');
  expect(at(render(painted, { ...small, view: 'bottom' }), 10, 0)).toBe('blue');
});

test('faces, edges and points are marked, also those behind others', () => {
  // The point picks the whole top face, so the colour also shows 9 mm away from it.
  const marked = render(plate, { ...small, view: 'top', highlightAt: [-19, 0, 2] });
  expect(at(marked, -10, 0)).toBe('orange');
  const edges = plate.edges().filter((edge) => edge.geomType === 'circle');
  const ringed = render(plate, { ...small, view: 'top', highlight: edges });
  // The hole's rim is at x = 5; the face beside it keeps its colour.
  expect([at(ringed, 5, 0), at(ringed, 10, 0)]).toEqual(['orange', 'blue']);
  const below = render(plate, { ...small, view: 'bottom', highlight: plate.faces().top() });
  expect(at(below, 10, 0)).toBe('blue');
  // The marker's place is at half the plate's thickness, yet it shows through the material.
  const pointed = render(plate, { ...small, view: 'top', markers: [[[10, 5, 0], '']] });
  expect(at(pointed, 10, 5)).toBe('red');
  expect(() => render(plate, { ...small, highlight: 3 as never })).toThrow(
    'highlight takes shapes or lists of them, got number',
  );
});

test('curvature is red where faces bulge, blue where they are saddles, and unknown on meshes', () => {
  const view = { ...small, view: 'top', curvature: 'gaussian' } as const;
  const ring = Torus(20, 8);
  const colored = render(ring, { ...view, width: 400, height: 300 });
  // The tube has radius 8 around a circle of radius 20. At x = -26, on the outer side, the
  // Gaussian curvature is 0.75 / (8 * 26), above 0; at -14, on the inner side, it is -0.75 / (8 *
  // 14).
  expect([at(colored, -26, 0), at(colored, -14, 0)]).toEqual(['red', 'blue']);
  expect(at(render(ring.mesh(), view), -26, 0)).toBe('grey');
  expect(at(render(plate, view), 10, 0)).toBe('grey'); // flat: a shaded white
});

test('flat faces mirror one stripe, and round ones several', () => {
  const shades = (shape: typeof plate) => {
    const { pixels } = render(shape, { ...small, view: 'front', zebra: true });
    // Takes the red values of row 45, the middle one of 90.
    const row = pixels.subarray(3 * 120 * 45, 3 * 120 * 46).filter((_, index) => index % 3 === 0);
    // Counts how often the row changes between dark and light. One dark stripe over a whole face
    // gives 2, where it meets the white paper on either side.
    return row.filter((value, index) => index > 0 && value < 128 !== row[index - 1]! < 128).length;
  };
  expect(shades(Box(40, 30, 30))).toBeLessThanOrEqual(2);
  expect(shades(Cylinder(20, 30))).toBeGreaterThan(8);
});

test('lines alone leave the paper white', () => {
  const drawn = render(plate, { ...small, view: 'top', lines: true });
  expect(at(drawn, 10, 10)).toBe('white');
  expect(at(drawn, 20, 5)).not.toBe('white');
  // A point at 45 degrees on the hole's rim, 5 mm from its centre.
  expect(at(drawn, 5 * Math.SQRT1_2, 5 * Math.SQRT1_2)).not.toBe('white');
  const onBlack = render(plate, { ...small, view: 'top', lines: true, background: 'black' });
  expect(onBlack.pixels.reduce((most, part) => Math.max(most, part))).toBeGreaterThan(128);
  const hidden = Pos([0, 0, -4]).mul(Box(20, 15, 4)); // below the plate
  const [solid, dashed] = [false, true].map((xray) =>
    render(plate, hidden, { ...small, view: 'top', lines: true, xray }),
  );
  const { bbox } = diffImages(solid!, dashed!);
  // The dashed lines of the hidden box are the difference, so their bounds are as wide as the box,
  // 20 mm, within 5 pixels.
  expect(bbox![2] - bbox![0]).toBeCloseTo(20 * solid!.frame!.scale, -1);
});

test('sheets show views side by side, and drawings place them by their projection', () => {
  const sheet = render(plate, { ...small, views: ['front', 'top', 'iso'] });
  expect([sheet.frame, sheet.width, sheet.height]).toEqual([null, 120, 90]);
  // A flat base with a tower on it looks different from the front and from above, so swapped views
  // can't pass for each other.
  const part = Box(40, 40, 10).fuse(Pos([0, 0, 15]).mul(Box(10, 10, 20)));
  const [first, third] = (['first-angle', 'third-angle'] as const).map((projection) => {
    const { pixels } = render(part, {
      width: 400,
      height: 300,
      drawing: { projection, iso: false },
    });
    // The left half, below the labels of both views.
    return [25, 175].map((top) => ({
      width: 199,
      height: 120,
      data: Uint8Array.from({ length: 3 * 199 * 120 }, (_, at) => {
        // A row of the window has 3 * 199 = 597 bytes, while one of the picture has 3 * 400.
        const [row, rest] = [Math.floor(at / 597), at % 597];
        return pixels[3 * 400 * (top + row) + rest]!;
      }),
    }));
  });
  // The two projections stack the same two views in opposite order: the upper one of the first is
  // the lower one of the third, and the other way round.
  expect(diffImages(first![0]!, third![1]!).changed).toBe(0);
  expect(diffImages(first![1]!, third![0]!).changed).toBe(0);
  expect(diffImages(first![0]!, first![1]!).changed).toBeGreaterThan(100);
  expect(() => render(part, { drawing: 'sideways' as never })).toThrow(
    "drawing: the projection is 'first-angle' or 'third-angle', got 'sideways'",
  );
  expect(() => render(part, { drawing: { side: 'top' as never } })).toThrow("got 'top'");
  expect(() => render(part, { views: ['top'] })).toThrow('two to four of them, got 1');
});

test('named frames and points of STEP models are marked', () => {
  const frames = [new StepFrame('Seat', Plane.XY.offset(2))];
  const points = [
    new StepPoint('Tip', new Vector(10, 0, 2)),
    new StepPoint('', new Vector(-10, 0, 2)),
  ];
  const model = new StepModel([plate], frames, [], points);
  const seen = render(model, { ...small, view: 'top' });
  // The frame's mark shows at its origin, over the open hole. Of the two points, the one at x =
  // -10 leaves the plate's blue as it was.
  expect([at(seen, 0, 0), at(seen, 10, 0), at(seen, -10, 0)]).toEqual(['red', 'red', 'blue']);
});

test('curves, flat parts seen from their side, and parts of any size are drawn', () => {
  const line = render(Line([0, 0], [10, 0]), { ...small, view: 'top' });
  expect(at(line, 5, 0)).toBe('blue');
  const sheet = plate.faces().top().one();
  // Seen from its side the face has no area, so anything other than the background's single value
  // comes from its edges.
  expect(
    new Set(render(sheet, { ...small, edges: true, view: 'front' }).pixels).size,
  ).toBeGreaterThan(1);
  // Even where annotations have hardly any room, the scale must not fall to 0 or below.
  expect(
    render(plate, { width: 9, height: 9, curvature: 'mean', annotate: true }).frame!.scale,
  ).toBeGreaterThan(0);
  // The plate is 0.04 mm wide in one case and 4 km in the other, so fixed distances in millimetres
  // would fail in one of them.
  for (const size of [1e-3, 1e5]) {
    const scaled = plate.scale(size).colored('blue');
    const picture = render(scaled, { ...small, view: 'top', annotate: true });
    expect(at(picture, 10 * size, 0)).toBe('blue');
  }
});

// Each row has the shapes, the options and a part of the expected message. 20,000 x 20,000 makes
// 400 million pixels, far above the limit of 34 million, and must be refused rather than tried.
test.each<[unknown[], RenderOptions, string]>([
  [[], {}, 'render: there is nothing to draw'],
  [['part'], {}, 'render draws shapes, meshes and lists of them, not a string'],
  [
    [plate],
    { width: 20_000, height: 20_000 },
    'render: 20000 x 20000 pixels with samples: 1 are too many; it paints up to 34 million',
  ],
  [[plate], { samples: 40 }, 'with samples: 40 are too many'],
  [[plate], { width: 0 }, 'render: width must be a whole number above 0, got 0'],
  [[plate], { height: 10.5 }, 'render: height must be a whole number above 0, got 10.5'],
  // The mistake is told before anything is done with the shapes, of which there are none.
  [[], { view: 'above' as never }, "got 'above'"],
  [[], { views: ['top', 'above' as never] }, "got 'above'"],
  [[], { zoom: -1 }, 'zoom must be positive, got -1'],
  [[], { frame: [0, 0, 0] }, 'frame: the scale must be positive, got 0'],
  [[plate], { wdith: 3 } as never, "did you mean 'width'?"],
])('%o with %o is refused', (shapes, options, message) => {
  expect(() => render(shapes as never, options)).toThrow(message);
});
