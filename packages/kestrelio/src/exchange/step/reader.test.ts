/*
 * Checks the STEP reader mostly by round trips: shapes are written to text, often changed by a
 * replacement, and read back to compare names, colours, sizes and warnings. Many replacements
 * depend on the exact text that the writer gives, and one that matches nothing leaves the file as
 * it was, so a change to the writer's format has to be followed here. Assemblies are made by
 * adding instances by hand to a written file. Warnings go to a list that is emptied before each
 * test.
 */
import { readFileSync } from 'node:fs';
import type { Rgb } from '@zorlen/nurbs-kernel';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  Axis,
  Box,
  Cone,
  CenterArc,
  Cylinder,
  Ellipse,
  EllipticalArc,
  fromStepModel,
  Line,
  Plane,
  Spline,
  StepCurve,
  StepFrame,
  StepModel,
  StepPoint,
  Vector,
  Wire,
  fromFile,
  fromStep,
  Part,
  Shell,
  setWarningHandler,
  Sphere,
  toStep,
  Torus,
} from '../../index.ts';
import type { _Body } from '../../topology/body.ts';
import { _defaultKnots } from './interpreter.ts';

let warnings: string[] = [];
beforeEach(() => {
  warnings = [];
  // The handler looks up the variable at each call, so a test may assign a new list halfway and
  // still collect what follows.
  setWarningHandler((warning) => warnings.push(warning));
});
// The handler is shared by the whole module, so it is put back to one that prints.
afterEach(() => setWarningHandler((warning) => console.warn(warning)));

/**
 * One body and a list of bodies both become a flat list.
 */
const read = (text: unknown) => [fromStep(text)].flat() as _Body[];
const boxesOf = (text: string) =>
  read(text).map((body) => {
    const { min, max } = body.bbox();
    // Six numbers, the lowest corner and then the highest, to three decimals. A box 2 wide around
    // x = 20 reads '19 -1 -1 21 1 1'.
    return [...min, ...max].map((coordinate) => Math.round(coordinate * 1e3) / 1e3 + 0).join(' ');
  });

test('files that are broken are refused, wherever they were cut off', () => {
  // Each key is a faulty text and each value a part of the message it must give. A quoted excerpt
  // changes to double quotes if it holds a single one, and shows a line break as \n.
  const faults = {
    'no file': 'not a STEP file (no DATA section)',
    'DATA;#1=A(1,(2)': 'unterminated parameter list',
    'DATA;#1=A(1,?);': "STEP syntax error near: '?);'",
    "DATA;#1=A(1,?\n'x');": String.raw`STEP syntax error near: "?\n'x');"`,
    'DATA;#1=(A()5);': 'bad complex entity #1',
    'DATA;#1=A': 'string index out of range',
  };
  for (const [text, message] of Object.entries(faults)) {
    expect(() => fromStep(text), text).toThrow(message);
  }
  const whole = toStep(Box(1, 1, 1));
  // Starts with the empty text and cuts the file 397 characters later each time. Every cut has to
  // give a RangeError, not just some error from deep inside.
  for (let length = 0; length < whole.length; length += 397) {
    expect(() => fromStep(whole.slice(0, length)), String(length)).toThrow(RangeError);
  }
  expect(() => fromStep(5)).toThrow("fromStep takes the file's contents");
});

test('bodies come back with their names, colours, kinds and sizes', () => {
  const block = Box(9, 9, 9);
  // The first name has a letter beyond ASCII, and a comment opening that must stay plain text
  // within a string. The single face has to come back as a sheet.
  const shapes = [
    block.cut(Sphere(3)).named('Möbel /* 1').colored('red'),
    Cylinder(2, 5).named('pin'),
    block.faces()[0]!,
    block.colored('blue', { faces: block.faces()[2]! }).named('lid', { faces: block.faces()[1]! }),
  ];
  const [hollow, pin, sheet, painted] = read(toStep(shapes)) as [Part, Part, Shell, Part];
  expect([hollow.name, hollow.color]).toEqual(['Möbel /* 1', [1, 0, 0]]);
  // The ball of radius 3 lies wholly inside the block, so it leaves a cavity: 9 cubed is 729, less
  // 4/3 π 27 = 36π.
  expect(hollow.volume).toBeCloseTo(729 - 36 * Math.PI, 6);
  expect(pin.volume).toBeCloseTo(20 * Math.PI, 9);
  expect(sheet).toBeInstanceOf(Shell);
  expect(sheet.area).toBeCloseTo(81, 9);
  expect(painted.volume).toBeCloseTo(729, 9);
  // Writing the copy again shows what the reader kept. Exactly one colour means that the blue
  // stayed on its face and didn't spread to the body.
  const colors = Array.from(toStep(painted).matchAll(/COLOUR_RGB\('',(.*?)\)/g), ([, rgb]) => rgb);
  expect(colors).toEqual(['0.,0.,1.0']);
  expect(toStep(painted)).toContain("ADVANCED_FACE('lid'");
  expect(warnings).toEqual([]);
});

/**
 * Balls, rings and cones have seams or poles where a face meets itself, and a cavity needs a
 * second shell. Boxes are centred, so the first one spans 0 to 10 on each axis after its move and
 * takes an eighth of the ball.
 */
const shapes: Record<string, Part> = {
  'a ball without a corner': Sphere(5).cut(Box(10, 10, 10).translate([5, 5, 5])),
  'a ball with a blind hole': Sphere(5).cut(
    Cylinder(1.5, 9)
      .rotate(new Axis([0, 0, 0], [0, 1, 0]), 90)
      .translate([5, 0, 0]),
  ),
  'a pierced ring': Torus(6, 2).cut(Cylinder(1, 20).translate([6, 0, 0])),
  'a cone': Cone(4, 0, 7),
  'half a ball': Sphere(27.48).cut(Box(110, 110, 110).translate([-55, 0, 0])),
  'the lower half of a ball off the origin': Sphere(8.7)
    .cut(Box(35, 35, 35).translate([0, 0, 17.5]))
    .translate([56, 40, 14]),
  'a block with a ball-shaped cavity': Box(9, 9, 9).cut(Sphere(3)),
  'an extruded ellipse with a hole': Ellipse(3, 5).extrude(4).cut(Ellipse(2, 1).extrude(4)),
};
for (const [name, shape] of Object.entries(shapes)) {
  test(`${name} comes back as it was`, () => {
    const [copy] = read(toStep(shape)) as [Part];
    // The ratio makes the tolerance relative, so large and small shapes are held to the same
    // standard.
    expect(copy.volume / shape.volume).toBeCloseTo(1, 6);
    // The same number of faces shows that none was split or lost, and the empty list that the
    // check found no problem.
    expect([copy.info().faces, copy.check()]).toEqual([shape.info().faces, []]);
    expect(warnings).toEqual([]);
  });
}

test('a free-form ball with a hole across its seam comes back as it was', () => {
  // Aligned to its lower end, the cylinder starts at the centre of the ball and pierces the
  // surface on one side only.
  const hole = Cylinder(1.5, 9, { align: ['center', 'center', 'min'] });
  // The second direction is tilted, so the hole meets the seam away from the equator.
  for (const direction of [
    [1, 0, 0],
    [1, 0, 0.4],
  ] as const) {
    const pierced = Sphere(5)
      .toNurbs()
      .cut(hole.moved(new Plane([0, 0, 0], null, direction).location));
    const [copy] = read(toStep(pierced)) as [Part];
    expect(copy.volume / pierced.volume).toBeCloseTo(1, 6);
  }
});

test('a solid whose free-form side bulges away from its edges is told', () => {
  const text = toStep(Cylinder(5, 10).toNurbs().named('pin'));
  // Without the g flag only the first control point at (5, 5, -5) moves, out to x = 25. All others
  // stay, so the side and its edges no longer agree. The body must still be read as a solid, with
  // a warning.
  const bulging = text.replace(/(?<=CARTESIAN_POINT\('',\()5.0(?=,5.0\d*,-5.0)/, '25.0');
  expect(read(bulging)[0]).toBeInstanceOf(Part);
  expect(
    warnings.find((warning) => warning.includes("'pin' is open between its faces")),
  ).toBeDefined();
});

test('bodies have the name that people know: that of their product, or their own among several', () => {
  // Changes the body's own name and leaves that of the product, which has to win while the product
  // has a single body.
  const nameOf = (own: string) => {
    const text = toStep(Box(1, 1, 1).named('bolt'));
    return read(text.replace("SOLID_BREP('bolt'", `SOLID_BREP('${own}'`))[0]!.name;
  };
  expect(['Boss-Extrude1', '', '#295'].map(nameOf)).toEqual(['bolt', 'bolt', 'bolt']);
  // The boxes overlap from x = 0 to 2, so the merged part has three solids: 'a', 'a&b' and 'b'.
  // Among several the own name counts, but 'NONE' says nothing, so that solid falls back to the
  // product's name 'pair'.
  const merged = Box(4, 4, 4)
    .named('a')
    .merge(Box(4, 4, 4).translate([2, 0, 0]).named('b'));
  const text = toStep(merged.named('pair')).replace("SOLID_BREP('b'", "SOLID_BREP('NONE'");
  expect(new Set(read(text).map(({ name }) => name))).toEqual(new Set(['a', 'a&b', 'pair']));
});

test('names in UTF-8 and in Latin 1 are both read', () => {
  // The writer would turn ö into the code \X2\00F6\X0\, so the raw letter is put in after writing.
  const named = toStep(Box(1, 1, 1).named('M?bel')).replaceAll('M?bel', 'Möbel');
  const utf8 = new TextEncoder().encode(named);
  // Each character here lies below 256 and fits in one byte. In Latin 1 the ö is the single byte
  // F6, which is not valid UTF-8 before a 'b'.
  const latin1 = Uint8Array.from(named, (character) => character.codePointAt(0)!);
  for (const bytes of [utf8, latin1, latin1.buffer]) {
    expect((fromFile(bytes, 'a.P21') as Part).name).toBe('Möbel');
  }
});

test('lengths are told in the units of their file', () => {
  const text = toStep(Box(1, 2, 4));
  // Without the prefix the unit is the metre, so a side of 1 becomes 1000 mm, or 500 to each side
  // of the centre.
  expect(boxesOf(text.replace('.MILLI.', '$'))).toEqual(['-500 -1000 -2000 500 1000 2000']);
  // An inch is defined as 25.4 of the millimetre unit #902, so a side of 1 reaches from -12.7 to
  // 12.7.
  const inch = `#901=LENGTH_MEASURE_WITH_UNIT(LENGTH_MEASURE(25.4),#902);
    #902=(LENGTH_UNIT() NAMED_UNIT(*) SI_UNIT(.MILLI.,.METRE.));ENDSEC;\nEND`;
  const unit = "(CONVERSION_BASED_UNIT('INCH',#901) LENGTH_UNIT() NAMED_UNIT(#903))";
  const inInches = text
    .replace('(LENGTH_UNIT() NAMED_UNIT(*) SI_UNIT(.MILLI.,.METRE.))', unit)
    .replace('ENDSEC;\nEND', inch);
  expect(boxesOf(inInches)).toEqual(['-12.7 -25.4 -50.8 12.7 25.4 50.8']);
});

/** A file with more instances, in which "@REP" and "@CONTEXT" stand for those of its only part. */
function assembled(instances: string): string {
  const text = toStep(Box(2, 2, 2).named('bolt'));
  const [, representation] = /#(\d+)=ADVANCED_BREP_SHAPE/.exec(text)!;
  const [, context] = /#(\d+)=\(GEOMETRIC_REPRESENTATION_CONTEXT/.exec(text)!;
  const added = instances
    .replaceAll('@REP', `#${representation}`)
    .replaceAll('@CONTEXT', `#${context}`);
  // The $& puts the matched text back and #901 follows it, so the part's representation also holds
  // the coordinate system that the transformation starts from.
  const framed = text.replace("SHAPE_REPRESENTATION('bolt',(", '$&#901,');
  return framed.replace('ENDSEC;\nEND', `${added}\nENDSEC;\nEND`);
}

/**
 * The transformation takes #901 at the origin to #903 at x = 10, so each relation that uses it
 * moves its child by 10 along x.
 */
const frames = `#900=CARTESIAN_POINT('',(0.,0.,0.)); #901=AXIS2_PLACEMENT_3D('',#900,$,$);
  #902=CARTESIAN_POINT('',(10.,0.,0.)); #903=AXIS2_PLACEMENT_3D('',#902,$,$);
  #904=ITEM_DEFINED_TRANSFORMATION('','',#901,#903);`;
const relation = (id: number, child: string, parent: string) =>
  `#${id}=(REPRESENTATION_RELATIONSHIP('','',${child},${parent}) REPRESENTATION_RELATIONSHIP_WITH_TRANSFORMATION(#904) SHAPE_REPRESENTATION_RELATIONSHIP());`;
const representation = (id: number) => `#${id}=SHAPE_REPRESENTATION('',(#901,#903),@CONTEXT);`;

test('a part stands at each of its places in the assembly', () => {
  // The part stands in #910 and directly in #911, and #910 stands in #911 too. One path moves it
  // twice, to x = 20, and the other once, to x = 10.
  const text = assembled(`${frames} ${representation(910)} ${representation(911)}
    ${relation(920, '@REP', '#910')} ${relation(921, '#910', '#911')} ${relation(922, '@REP', '#911')}`);
  expect(boxesOf(text).toSorted()).toEqual(['19 -1 -1 21 1 1', '9 -1 -1 11 1 1']);
  expect(new Set(read(text).map(({ name }) => name))).toEqual(new Set(['bolt']));
});

test('assemblies that hold themselves or never end are no trap', () => {
  // The part holds #910, which holds the part again. Reading has to end, and to give the body
  // once.
  const circle = assembled(`${frames} ${representation(910)}
    ${relation(920, '@REP', '#910')} ${relation(921, '#910', '@REP')}`);
  expect(read(circle)).toHaveLength(1);
  // Ten levels with ten copies of the level below make 10^10 places from little text. The reader
  // has to stop at its limit instead of listing them all.
  const levels = Array.from({ length: 10 }, (_, level) => {
    const child = level === 0 ? '@REP' : `#${909 + level}`;
    const copies = Array.from({ length: 10 }, (_one, copy) =>
      relation(1000 + level * 10 + copy, child, `#${910 + level}`),
    );
    return `${representation(910 + level)} ${copies.join('\n')}`;
  });
  expect(() => fromStep(assembled(`${frames} ${levels.join('\n')}`))).toThrow(
    'the assembly has more than 100000 components',
  );
});

test('a faulty body is left out with a note, and a solid with a hole is a sheet', () => {
  const text = toStep([Box(1, 1, 1).named('good'), Box(2, 2, 2).named('open')]);
  // Takes the first face out of each shell, so neither closes and both are read as sheets. Each
  // gives a warning, and the second is about 'open'.
  const withHole = text.replaceAll(/CLOSED_SHELL\('',\(#\d+,/g, "CLOSED_SHELL('',(");
  expect(read(withHole).map((body) => body.constructor.name)).toEqual(['Shell', 'Shell']);
  expect(warnings[1]).toMatch(/^import STEP: the faces of body #\d+ 'open' do not close up/);

  warnings = [];
  const [, first] = /CLOSED_SHELL\('',\(#(\d+),/.exec(text)!;
  // Renumbers the first face of 'good', so its shell refers to an instance that no longer exists.
  // That body is lost and the other must survive.
  const broken = text.replace(new RegExp(`#${first}=ADVANCED_FACE`), '#99999=ADVANCED_FACE');
  expect(read(broken).map(({ name }) => name)).toEqual(['open']);
  expect(warnings).toEqual([expect.stringContaining(`the STEP file has no entity #${first}`)]);

  // With no other body left to return, the same fault has to throw instead of warn.
  const alone = toStep(Box(1, 1, 1)).replace(/#\d+=ADVANCED_FACE/, '#99999=ADVANCED_FACE');
  expect(() => fromStep(alone)).toThrow(
    /^the STEP file holds no bodies that can be read: body #\d+.*: the STEP file has no entity #\d+/,
  );
});

test('named coordinate systems, curves and points are read beside the bodies', () => {
  const arc = CenterArc([0, 0], 5, 0, 90);
  const shapes = [
    Line([0, 0], [3, 4]),
    arc,
    arc.reversed(),
    EllipticalArc([0, 0], 2, 5, 10, 100),
    Spline([
      [0, 0],
      [1, 2],
      [3, 0],
    ]),
    new Wire([Line([0, 0], [5, 0]), arc]),
  ];
  // Both frames are called 'MCS' on purpose, so only the product tells them apart.
  const written = new StepModel(
    [Box(1, 1, 1).named('holder')],
    [new StepFrame('MCS', Plane.XZ, 'Tool A'), new StepFrame('MCS', Plane.XY, 'Tool B')],
    shapes.map((shape, at) => new StepCurve(`curve ${at}`, shape, 'Tool A', [1, 0, 0])),
    [new StepPoint('tip', new Vector(1, 2, 3), 'Tool B')],
  );
  const model = fromStepModel(toStep(written));
  expect(String(model)).toBe('StepModel(1 bodies, 2 frames, 6 curves, 1 points)');
  expect(model.frame('MCS', 'Tool A').zDir.isClose([0, -1, 0])).toBe(true);
  expect(String(model.points[0])).toBe("StepPoint('tip', product='Tool B', Vector(1, 2, 3))");
  for (const [at, { name, shape, color }] of model.curves.entries()) {
    expect([name, color]).toEqual([`curve ${at}`, [1, 0, 0]]);
    // The ends show whether a curve came back reversed. The length shows whether an arc took the
    // long way round: a quarter of radius 5 is about 7.85 long, the other three quarters about
    // 23.56.
    expect(shape.start.isClose(shapes[at]!.start), name).toBe(true);
    expect(shape.end.isClose(shapes[at]!.end), name).toBe(true);
    expect(shape.length).toBeCloseTo(shapes[at]!.length, 6);
  }
  const frame = (name: string, plane = Plane.XZ) => new StepFrame(name, plane, 'Tool A', [1, 0, 0]);
  // The second plane is built by hand with the axes of Plane.XZ, so equality has to go by value
  // and not by identity.
  expect(frame('MCS').equals(frame('MCS', new Plane([0, 0, 0], [1, 0, 0], [0, -1, 0])))).toBe(true);
  // These differ in name, in plane and in class, and the last is no item at all.
  for (const other of [frame('WCS'), frame('MCS', Plane.XY), model.points[0], null]) {
    expect(frame('MCS').equals(other)).toBe(false);
  }
  expect(() => model.frame('MCS')).toThrow(
    "2 coordinate systems are called 'MCS', in 'Tool A', 'Tool B': choose one with frame(name, product)",
  );
  expect(() => model.frame('WCS')).toThrow("no coordinate system 'WCS'; there are 'MCS'");
});

test('splines without knots get those of their form', () => {
  // There are as many knots as control points plus degree plus one, here 4 + 3 + 1 = 8. The
  // uniform ones start at minus the degree, and the quasi-uniform ones repeat each end four times.
  expect(_defaultKnots(4, 3, 'uniform')).toEqual([-3, -2, -1, 0, 1, 2, 3, 4]);
  expect(_defaultKnots(4, 3, 'quasi-uniform')).toEqual([0, 0, 0, 0, 1, 1, 1, 1]);
  // Seven points of degree 3 make two Bézier pieces, so the knot between them stands three times:
  // 4 + 3 + 4 = 11.
  expect(_defaultKnots(7, 3, 'bezier')).toEqual([0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 2]);
});

test('copies that an assembly colours have their own colours', () => {
  const table = new URL('../../../../plugins/brep/src/fixtures/table.step', import.meta.url);
  const parts = read(readFileSync(table)).map(({ name, color }) => {
    // A part without a colour leaves all three undefined, and join writes them as empty text. That
    // is why a grey pad is expected as 'pad' and four spaces.
    const [red, green, blue] = (color as Rgb | null) ?? [];
    return [name?.slice(0, 4), red?.toFixed(1), green?.toFixed(1), blue?.toFixed(1)].join(' ');
  });
  const [red, grey, blue] = ['pad  1.0 0.0 0.0', 'pad    ', 'post 0.0 0.5 1.0'];
  expect(parts).toEqual([red, red, grey, grey, blue, blue]);
});
