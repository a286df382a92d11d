/*
 * Feeds short programs to the parser and compares the toolpath's segments, layers, events,
 * estimates and warnings with values worked out by hand. Most programs follow `ready`, which heats
 * the nozzle, makes extrusion relative and sets every axis to zero, as moves become segments only
 * from a known place and cold extrusion is refused. `segmentsOf` and `lastOf` turn the packed
 * columns into objects that can be compared.
 */
import { assert, describe, expect, test } from 'vitest';
import { typeKind } from './annotations.ts';
import { type FeatureKind, featureKinds, GcodeParser, parseGcode, type Toolpath } from './index.ts';

/** Hot, and with every axis known. */
const ready = 'M104 S200\nM83\nG92 X0 Y0 Z0\n';

/**
 * Each segment has six numbers in `positions`, its start and then its end. The end of segment 2 is
 * at 15 to 17.
 */
const segmentsOf = ({ columns, segmentCount }: Toolpath) =>
  Array.from({ length: segmentCount }, (_, index) => ({
    to: [...columns.positions.subarray(index * 6 + 3, index * 6 + 6)],
    kind: featureKinds[columns.kinds[index]!],
    extrusion: columns.extrusion[index]!,
    width: columns.widths[index]!,
  }));

const lastOf = (program: string) => segmentsOf(parseGcode(ready + program)).at(-1)!;

describe('moves', () => {
  test('become segments once every axis is known', () => {
    // Homing leaves the axes unknown here, and a relative move cannot settle one. X and Y are
    // known after `G1 X1 Y2` and Z after `G1 Z1`, so only the last move has a start, at (1, 2, 1).
    const path = parseGcode('M104 S200\nM83\nG28\nG91\nG1 X5\nG90\nG1 X1 Y2\nG1 Z1\nG1 X3 E1 F600');
    assert.deepEqual(segmentsOf(path), [
      { to: [3, 2, 1], kind: 'unknown', extrusion: 1, width: 0 },
    ]);
    expect(path.layers.at(-1)!.endTime).closeTo(0.2, 1e-6); // 2 mm at 10 mm/s
  });

  test('extrude by their mode, also on the spot', () => {
    assert.include(lastOf('G1 E0.5 F300'), { extrusion: 0.5 });
    // In absolute mode the segment gets the difference, so without `G92 E0` the second one would
    // be -0.5.
    const absolute = segmentsOf(parseGcode(`${ready}M82\nG1 X1 E2\nG92 E0\nG1 X2 E1.5`));
    assert.deepEqual(
      absolute.map(({ extrusion }) => extrusion),
      [2, 1.5],
    );
  });

  test('are millimetres, also in a program in inches', () => {
    // Two inches are 50.8 mm, which rounds to 51.
    assert.deepEqual(lastOf('G20\nG1 X2 F10').to.map(Math.round), [51, 0, 0]);
    assert.deepEqual(lastOf('G20\nG1 X2 F10\nG21\nG1 X2').to, [2, 0, 0]);
  });

  // `ready` holds three records, so the line under test is the fourth.
  test.for<[string, string]>([
    ['G1 X1 oops', 'Record 4 carries the unsupported word "oops".'],
    ['G1 X1oops', 'Record 4 carries the unsupported word "X1oops".'],
    ['G1 X1.2.3', 'Record 4 carries the unsupported word "X1.2.3".'],
    ['G1 X1 F0', 'Record 4 commands a non-positive feedrate.'],
    ['G1 X20000', 'Record 4 targets X=20000 outside ±10000 mm.'],
    ['G2 X2 R0.5', 'Record 4 describes an impossible arc radius.'],
    ['G2 X2 I0 J0', 'Record 4 describes an arc without a radius.'],
  ])('are refused as %j', ([line, message]) => {
    expect(() => parseGcode(ready + line)).toThrow(
      expect.objectContaining({ code: 'TOOLPATH_INVALID_RECORD', record: 4, message }),
    );
  });

  test('are refused when they push cold filament, and shown with a warning', () => {
    // The temperature given to the macro does not count as a command to heat the nozzle. A parser
    // for pictures keeps both moves and warns once, not for each of them.
    const program = 'G92 X0 Y0 Z0\nPRINT_START BED=110 EXTRUDER=235\nG1 X1 E1\nG1 X2 E1';
    expect(() => parseGcode(program)).toThrow(
      'Record 3 moves the extruder before any nozzle temperature was commanded.',
    );
    const parser = new GcodeParser(1, { isForPicture: true });
    parser.push(program);
    const { segmentCount, warnings } = parser.finish();
    assert.equal(segmentCount, 2);
    expect([...warnings]).toEqual([expect.stringMatching(/^From line 3 on .*heated the nozzle/)]);
  });

  test('can be written without blanks, and with comments in parentheses', () => {
    assert.deepEqual(lastOf('G1X5Y98F9000').to, [5, 98, 0]);
    assert.deepEqual(lastOf('M73 P0 (display progress)\nG1 X5 (right) Y8').to, [5, 8, 0]);
    // `G28 XY` makes both axes unknown again, so the first move only sets the place and the second
    // is the one segment.
    assert.equal(parseGcode(`${ready}G28 XY\nG1 X1Y1\nG1 X2`).segmentCount, 1);
  });

  test('after G91 push out as much as they say, also where E is a place else', () => {
    // E stands at 50, goes back by 2 to 48, and then moves to 49, which pushes out 1.
    const path = parseGcode(`${ready}M82\nG1 X1 E50\nG91\nG1 E-2\nG90\nG1 X2 E49`);
    assert.deepEqual(
      segmentsOf(path).map(({ extrusion }) => extrusion),
      [50, -2, 1],
    );
  });
});

describe('arcs', () => {
  const pointsOf = (arc: string) => segmentsOf(parseGcode(ready + arc)).map(({ to }) => to);
  // The start is put in front because segments give only their ends. After `slice(1)`,
  // `points[at]` is therefore the point before the current one.
  const lengthOf = (arc: string) => {
    const points = [[0, 0, 0], ...pointsOf(arc)];
    return points
      .slice(1)
      .reduce((sum, [x, y], at) => sum + Math.hypot(x! - points[at]![0]!, y! - points[at]![1]!), 0);
  };

  test.for<[string, number]>([
    ['G2 X2 Y0 R2', (2 * Math.PI) / 3],
    ['G2 X2 Y0 R-2', (10 * Math.PI) / 3],
    ['G3 I10', 20 * Math.PI],
    ['G3 I10 P2', 40 * Math.PI],
    ['G2 X1 Y1 I1 J0', Math.PI / 2],
    ['G3 X1 Y1 I1 J0', (3 * Math.PI) / 2],
  ])('%s are as long as they should be', ([arc, length]) => {
    // The pieces are chords, so their sum can come close to the arc's length but not exceed it.
    expect(lengthOf(arc) / length).within(0.98, 1);
  });

  test('stay near their course, end where they should, and share the filament', () => {
    const points = pointsOf('G2 X20 Y0 Z1 I10 J0 E3');
    assert.deepEqual(points.at(-1), [20, 0, 1]);
    for (const [x, y] of points) expect(Math.hypot(x! - 10, y!)).closeTo(10, 1e-4);
    expect(points.every(([, y]) => y! >= 0)).toBe(true); // clockwise from the left leads over the top
    assert.closeTo(lastOf('G2 X20 Y0 I10 J0 E3').extrusion, 3 / points.length, 1e-6);
    // A radius below the tolerance falls back to quarter turns, four for the circle.
    assert.lengthOf(pointsOf('G3 I0.01'), 4);
  });
});

// The comment and the blank lines are no records, which leaves nine, and the three kinds add up to
// them.
test('commands count as what they are', () => {
  const { coverage, events } = parseGcode(
    'T0\nT1000\nM400\nM400 U1\nM0\nM620 S0A\nX10 Y20\nM117 Hello\nN5 G90*20\n; a comment\n\n',
  );
  assert.deepEqual(coverage, { records: 9, known: 3, vendor: 4, unknown: 2 });
  assert.deepEqual(
    events.map(({ kind }) => kind),
    ['tool-change', 'vendor', 'vendor', 'vendor', 'pause', 'pause', 'vendor'],
  );
});

describe('comments', () => {
  test('tell kinds and sizes of what follows', () => {
    const line = '\nG1 X1 E1';
    assert.include(lastOf(`;TYPE:Outer wall\n; LINE_WIDTH: 0.42${line}`), { kind: 'outer-wall' });
    expect(lastOf(`; LINE_WIDTH: 0.42${line}`).width).closeTo(0.42, 1e-6);
    // The width of 6 and the height of 0 are both dropped with a single warning, and the 0.4 from
    // before stays in force.
    const wrong = parseGcode(`${ready};WIDTH: 0.4\n;WIDTH: 6\n;HEIGHT: 0${line}`);
    expect(wrong.columns.widths[0]).closeTo(0.4, 1e-6);
    assert.deepEqual([...wrong.warnings], ['Invalid bead dimensions were ignored.']);
    assert.include(lastOf(`;FEATURE: Infill\n;WIPE_START${line}`), { kind: 'unknown' });
  });

  // Several labels fit more than one pattern, so these cases also hold the order of the patterns:
  // "Bridge infill" must meet the one for bridges before the one for infill.
  test.for<[string, string]>([
    ['Bridge infill', 'bridge'],
    ['Internal Bridge', 'bridge'],
    ['Top surface', 'infill'],
    ['Gap infill', 'infill'],
    ['Support transition', 'support'],
    ['Support interface', 'support-interface'],
    ['Overhang wall', 'inner-wall'],
    ['Prime tower', 'purge'],
    ['Wipe tower', 'unknown'],
  ])('%s is %s', ([label, kind]) => assert.equal(typeKind(label), kind));

  // These labels are translated first: "External perimeter" becomes "Outer wall", and that gives
  // the kind.
  test.for<[string, FeatureKind]>([
    ['TYPE:External perimeter', 'outer-wall'],
    ['TYPE:Perimeter', 'inner-wall'],
    ['TYPE:Gap fill', 'infill'],
    ['TYPE:Skirt/Brim', 'skirt'],
    ['TYPE:WALL-OUTER', 'outer-wall'],
    ['TYPE:SKIN', 'infill'],
    [' feature outer perimeter', 'outer-wall'],
    [" 'Perimeter Path', 1.2 [feed mm/s], 40.0 [head mm/s]", 'outer-wall'],
    [" 'Sparse Infill Path', 1.2 [feed mm/s]", 'infill'],
  ])('of other slicers tell kinds, too: %s', ([comment, kind]) =>
    assert.include(lastOf(`;${comment}\nG1 X1 E1`), { kind }),
  );

  // The first is 3600 + 300 + 3 seconds, the last 32.1 * 60. None of them stands in a header
  // block, so `headerEstimate` stays undefined.
  test.for<[string, number]>([
    ['; estimated printing time (normal mode) = 1h 5m 3s', 3903],
    [';TIME:2100', 2100],
    [';   Build time: 1 hour 5 minutes', 3900],
    ['; Estimated Build Time:   32.10 minutes', 1926],
  ])('of other slicers tell the time: %s', ([comment, seconds]) => {
    const { slicerEstimate, headerEstimate } = parseGcode(comment);
    assert.deepEqual([slicerEstimate, headerEstimate], [seconds, undefined]);
  });

  test('estimate the time in the header alone', () => {
    // Only the total counts, 3600 + 780 + 26 = 4406 seconds, and only between the marks of the
    // header.
    const estimate = '; model printing time: 7m 13s; total estimated time: 1h 13m 26s\n';
    const header = `; HEADER_BLOCK_START\n${estimate}; HEADER_BLOCK_END\n`;
    assert.deepEqual(parseGcode(header).headerEstimate, { seconds: 4406, source: 'bambu-header' });
    assert.isUndefined(parseGcode(estimate).headerEstimate);
  });
});

describe('layers', () => {
  const layersOf = (program: string) =>
    parseGcode(ready + program).layers.map(({ z, firstSegment, segmentCount, implicit }) => ({
      z,
      firstSegment,
      segmentCount,
      implicit,
    }));

  test('begin at their comments, the first one with what was printed before', () => {
    // The move before the first comment joins the first layer instead of making one of its own.
    // The last layer has a height from its comment but no segments.
    const program = `G1 X1 E1\n; CHANGE_LAYER\n; Z_HEIGHT: 0.3\nG1 X2 E1\n;LAYER_CHANGE\n;Z:0.5\nG1 Z0.5\nG1 X3 E1\n;layer 3, Z = 0.7\n`;
    assert.deepEqual(layersOf(program), [
      { z: 0.3, firstSegment: 0, segmentCount: 2, implicit: false },
      { z: 0.5, firstSegment: 2, segmentCount: 2, implicit: false },
      { z: 0.7, firstSegment: 4, segmentCount: 0, implicit: false },
    ]);
  });

  test('are told by their height where no comment tells them', () => {
    // The lift to 5 mm prints nothing and so makes no layer. The second layer begins right after
    // the last extrusion of the first, which gives it the lift, the travel and the descent as well
    // as its two printed moves.
    const program = 'G1 Z0.2\nG1 X1 E1\nG1 Z5\nG1 X9\nG1 Z0.4\nG1 X2 E1\nG1 X3 E1\n';
    assert.deepEqual(layersOf(program), [
      { z: 0.2, firstSegment: 0, segmentCount: 2, implicit: true },
      { z: 0.4, firstSegment: 2, segmentCount: 5, implicit: true },
    ]);
  });
});

test('a program can come in pieces', () => {
  const program = new TextEncoder().encode(
    `${ready}; FEATURE: Brim\r\n; Größe\nG1 X10 E1\r\nG1 X11`,
  );
  const parser = new GcodeParser();
  // Single bytes split the two-byte letters of "Größe" and the line ends "\r\n", so the parser has
  // to carry both over from one push to the next. The last line has no line end and is read only
  // by `finish`.
  for (const byte of program) parser.push(Uint8Array.of(byte));
  assert.deepEqual(segmentsOf(parser.finish()), segmentsOf(parseGcode(program)));
  assert.equal(parseGcode(program).segmentCount, 2);
});
