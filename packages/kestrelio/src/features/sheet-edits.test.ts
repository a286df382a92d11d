/*
 * Checks edge matching and face merging on flat strips whose areas, lengths and edge counts follow
 * by hand, then on one wavy sheet. The strip is shared by the tests and stays as it is, since
 * edits return new sheets. Refusals are checked by their messages, so a change of wording there
 * shows up here.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import {
  Box,
  Line,
  matchEdge,
  mergeFaces,
  Polyline,
  Rectangle,
  ruled,
  Shell,
  Spline,
  stitch,
  surface,
} from '../index.ts';

const near = (value: number, expected: number, tolerance: number) =>
  assert.ok(Math.abs(value - expected) <= tolerance, `${value} instead of ${expected}`);

/** A flat strip of 10 × 6, from y = 0 on. */
const strip = ruled(Line([0, 0, 0], [10, 0, 0]), Line([0, 6, 0], [10, 6, 0]));
/**
 * The strip's edges have their centers at y = 0, 3, 3 and 6, so only the far one passes 5.9.
 */
const farEdge = (sheet: Shell) => sheet.edges().find((edge) => edge.center().y > 5.9)!;

test('an edge follows a curve, and the rest of its face stays', () => {
  const curves = {
    line: Line([10, 6, 3], [0, 6, 3]), // whichever way it runs
    spline: Spline([0, 6, 0], [3, 7, 2], [7, 5, 1], [10, 6, 0]),
    wire: Polyline([0, 6, 0], [4, 8, 0], [6, 8, 0], [10, 6, 0]),
  };
  for (const curve of Object.values(curves)) {
    // An extent of 0.6 lets 0.6 × 6 = 3.6 change from y = 6 down to 2.4, so the points at y = 2.3
    // must not move at all.
    const sheet = matchEdge(strip, farEdge(strip), curve, { extent: 0.6 });
    for (const place of [0, 0.2, 0.5, 0.9, 1]) {
      near(farEdge(sheet).distanceTo(curve.pointAt(place)), 0, 1e-6);
      near(sheet.distanceTo([10 * place, 2.3, 0]), 0, 1e-9);
    }
    near(farEdge(sheet).length, curve.length, 1e-5);
  }
  const lifted = strip.matchEdge(farEdge(strip), curves.line);
  // The picked edge runs the other way here, and must still be found by its place.
  const again = lifted.matchEdge(farEdge(lifted).reversed().translate([0, 0, 0]), farEdge(strip));
  near(again.area, 60, 1e-6); // back in its old place
});

test('only whole border edges of the sheet match, and curves with two ends', () => {
  const edge = farEdge(strip);
  // The text '0.5' would pass the comparisons as a number, so it shows that the type is checked
  // too.
  for (const extent of [0, 1, -0.5, '0.5']) {
    assert.throws(() => matchEdge(strip, edge, edge, { extent: extent as number }), {
      name: 'RangeError',
      message: `matchEdge: the extent is a part of the face across from the edge, above 0 and below 1; got ${extent}`,
    });
  }
  const square = Rectangle(3, 3);
  assert.throws(() => matchEdge(strip, edge, square.faces()[0]!.outerWire()), /is a closed wire/);
  assert.throws(() => matchEdge(strip, square.edges()[0]!, edge), /is not an edge of this sheet$/);
  assert.throws(() => matchEdge(strip, null as never, edge), /edge must be an Edge, got null$/);
  assert.throws(() => matchEdge(strip, edge, square as never), /is an Edge or a Wire, got Sketch$/);
  const fold = stitch(strip, strip.translate([10, 0, 0])) as Shell;
  const inner = fold.edges().find((one) => one.faces().length === 2)!;
  assert.throws(() => fold.matchEdge(inner, inner), /matchEdge.*between two faces.*four sides/s);
});

test('two faces with a common side become one, sewn to the others', () => {
  const three = stitch([0, 10, 20].map((x) => strip.translate([x, 0, 0]))) as Shell;
  const [a, b, c] = three.faces().toSorted((one, other) => one.center().x - other.center().x);
  const merged = mergeFaces(three, a!, b!);
  near(merged.area, 180, 1e-9);
  // Two faces of four edges each share one, which leaves 4 + 4 - 1 = 7.
  assert.deepEqual([merged.faces().length, merged.edges().length], [2, 7]);
  const larger = merged.faces().find((face) => face.area > 100)!;
  const whole = mergeFaces(merged as Shell, larger, c!); // picked before the first edit
  assert.deepEqual([whole.faces().length, whole.edges().length], [1, 4]);
  near(whole.faces()[0]!.normalAt().z, a!.normalAt().z, 1e-9);

  assert.throws(() => mergeFaces(three, a!, a!), /^RangeError: mergeFaces: a and b are the same/);
  // This face belongs to another body but lies where a does, so it is resolved to a itself and
  // then refused as the same face.
  const copy = three
    .translate([0, 0, 0])
    .faces()
    .find((face) => face.center().x < 10)!;
  assert.throws(() => mergeFaces(three, a!, copy), /a and b are the same face/);
  assert.throws(() => mergeFaces(three, a!, c!), /mergeFaces.*share one whole side/s);
  assert.throws(() => mergeFaces(three, a!, Box(1, 1, 1).faces()[0]!), /not a face of this shell$/);
});

test('faces that run differently along their common side merge too', () => {
  // The rows stand at x = 0, 0.625, 2.5, 5.625 and 10 and rise and fall with a sine, so the side
  // at y = 6 is curved and its points are unevenly spaced.
  const grid = Array.from({ length: 5 }, (_, i) =>
    Array.from({ length: 6 }, (__, j) => [i * i * 0.625, 6 + j, Math.sin(i) * 0.4]),
  );
  const wavy = surface(grid);
  const side = wavy.edges().find((edge) => Math.abs(edge.center().y - 6) < 1e-6)!;
  const skirt = ruled(side, Line([0, 0, 0], [10, 0, 0]));
  const both = stitch(wavy, skirt) as Shell;
  assert.equal(both.edges().length, 7);
  const merged = mergeFaces(both, both.faces()[0]!, both.faces()[1]!);
  assert.equal(merged.faces().length, 1);
  // Merging must keep the shape, so the areas simply add up.
  near(merged.area, wavy.area + skirt.area, 1e-5);
});
