/*
 * Compares the front, top and right views of parts with line counts that follow from their shapes,
 * then checks how the views are laid out on paper and whether they survive a trip through DXF. The
 * table reduces each view to two short texts, for visible and hidden edges; the random steps
 * instead count the distinct places of upright lines.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { expect, test } from 'vitest';
import {
  Box,
  Cylinder,
  type DrawingView,
  type Edge,
  type Part,
  Polygon,
  Pos,
  Rot,
  Sphere,
  Spline,
  Torus,
  drawingViews,
  fromDxfWires,
  makeFace,
  toDxf,
} from '../index.ts';
import { _boxOf } from './views.ts';

/** How many lines there are of each kind, as in "4 line 1 circle". */
function kindsOf(edges: readonly Edge[]): string {
  // Sorting makes the text independent of the order in which edges come, and an empty list gives
  // an empty text.
  const kinds = Map.groupBy(edges, (edge) => edge.geomType);
  return [...kinds]
    .map(([kind, { length }]) => `${length} ${kind}`)
    .toSorted()
    .join(' ');
}
const summaryOf = ({ visible, hidden }: DrawingView) => [kindsOf(visible), kindsOf(hidden)];

/**
 * The underside of the tilted box meets the cylinder's wall at heights between about 0.7 and 12.2,
 * below its top at 15, so the cut takes the whole upper rim and leaves a full ellipse.
 */
const slanted = () =>
  Cylinder(10, 30).cut(Box(40, 40, 20).moved(Pos([0, 0, 18]).mul(Rot(0, 30, 0))));
const crossed = () => Box(40, 30, 20).cut(Cylinder(8, 40).moved(Rot(90, 0, 0)), Cylinder(5, 40));

test.each<[string, () => Part, (readonly [visible: string, hidden: string])[]]>([
  [
    'a box',
    () => Box(3, 2, 1),
    [
      ['4 line', ''],
      ['4 line', ''],
      ['4 line', ''],
    ],
  ],
  [
    'a ball',
    () => Sphere(5),
    [
      ['1 circle', ''],
      ['1 circle', ''],
      ['1 circle', ''],
    ],
  ],
  [
    'a leaf',
    () => makeFace([Spline([0, 0], [4, 3], [10, 0]), Spline([10, 0], [3, -2], [0, 0])]).extrude(2),
    [
      ['4 line', ''],
      ['2 bspline', ''],
      ['7 line', ''], // with the edge between its sides
    ],
  ],
  [
    'a pin',
    () => Cylinder(5, 20),
    [
      ['4 line', ''],
      ['1 circle', ''],
      ['4 line', ''],
    ],
  ],
  [
    'a pin that is cut off at an angle',
    slanted,
    [
      ['4 line', ''],
      ['1 circle', ''],
      ['1 ellipse 3 line', ''],
    ],
  ],
  // The rims of the smaller hole lie on the wider one, and are seen only from the side.
  [
    'holes that cross',
    crossed,
    [
      ['1 circle 4 line', '4 line'],
      ['1 circle 4 line', '2 line'],
      ['4 line', '4 bspline 8 line'],
    ],
  ],
  [
    'a ring',
    () => Torus(15, 4),
    [
      ['2 circle 2 line', '2 circle'],
      ['2 circle', ''],
      ['2 circle 4 line', '2 circle'],
    ],
  ],
])('draws %s with its hidden lines, each line once', (_, make, expected) => {
  const views = drawingViews(make());
  expect(views.map(({ name }) => name)).toEqual(['front', 'top', 'right']);
  expect(views.map(summaryOf)).toEqual(expected);
});

test.each(trialSeeds(2, 43))('each wall of steps with rounded edges is a line (%d)', (seed) => {
  const random = createRandom(seed * 7919);
  const heights = Array.from({ length: 4 }, () => 8 * (1 + random(6)));
  // Neighbours of one height repeat a point: with heights 16 and 16, the first step ends at (10,
  // 16), where the second begins.
  const tops = heights.flatMap((height, at): [number, number][] => [
    [10 * at, height],
    [10 * at + 10, height],
  ]);
  const outline = [[40, 0] as const, [0, 0] as const, ...tops];
  const steps = Polygon(...outline).extrude(5);
  const upright = steps.edges().filter((edge) => Math.abs(edge.direction.z) > 0.9);
  const [front, , right] = drawingViews(steps.fillet(upright, 2));
  for (const [view, axis] of [
    [front!, 0],
    [right!, 1],
  ] as const) {
    const places = [...view.visible, ...view.hidden]
      .filter(({ start, end }) => Math.abs(start.x - end.x) < 1e-6)
      .map(({ start }) => Math.round(start.x));
    // Steps of one height have no wall between them.
    const walls = steps.faces().filter((face) => Math.abs(face.normalAt().toArray()[axis]!) > 0.9);
    const wanted = new Set(walls.map((face) => Math.round(face.center().toArray()[axis]!)));
    // Counts are compared and not places, because the right view has been shifted on the paper.
    // Two tops of equal height lie in one plane and count as one place.
    expect(new Set(places).size).toBe(wanted.size);
  }
});

test('views stand beside each other in line, as drawings for workshops have them', () => {
  const part = Box(40, 30, 20).moved(Pos([100, 50, 7]));
  const [front, top, right] = drawingViews(part).map((view) => view.bbox()) as [
    ReturnType<DrawingView['bbox']>,
    ReturnType<DrawingView['bbox']>,
    ReturnType<DrawingView['bbox']>,
  ];
  const around = _boxOf(part, 'front');
  expect([...front].map(String)).toEqual([...around].map(String));
  expect([top.min.x, top.size.x, top.size.y]).toEqual(
    [80, 40, 30].map((part_) => expect.closeTo(part_)),
  );
  expect([right.min.y, right.size.x, right.size.y]).toEqual(
    [-3, 30, 20].map((part_) => expect.closeTo(part_)),
  );
  // The front view is 40 by 20, and a tenth of its diagonal is about 4.5, so the smallest gap of
  // 10 applies.
  expect(top.min.y).toBeGreaterThan(front.max.y + 5);
  expect(right.min.x).toBeGreaterThan(front.max.x + 5);
  expect(() => drawingViews([part] as unknown as Part)).toThrow(
    'drawingViews takes a part, not a list',
  );
});

test('views go into a drawing and come back', () => {
  // The front and top views each give a rectangle and a circle, and the right view a rectangle,
  // which makes five closed wires once the hidden lines are left out.
  const wires = fromDxfWires(toDxf(drawingViews(crossed())), { layers: 'visible' });
  expect(wires.map((wire) => wire.isClosed)).toEqual([true, true, true, true, true]);
});
