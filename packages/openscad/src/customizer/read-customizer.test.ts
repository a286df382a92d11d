/*
 * Pins down which assignments of a source become parameters, and which value, control, group and
 * description they get. Everything goes through `readCustomizer`, so the tables also cover the
 * rules by which `read-control.ts` reads the comment behind a value. Most cases are a line or two
 * of source beside the expected outcome; the last test puts the rules about place and grouping
 * together in one longer source.
 */
import { expect, test } from 'vitest';
import { readCustomizer } from './read-customizer.ts';

// A comment that doesn't fit its value falls back to a plain control instead of failing. `[10]`
// means 0 to 10 for 5, but nothing for -5, a vector or a text. A step stays only if the lower
// limit and the value are multiples of it: 0 and 20 are of 0.5, while 1 and 3 are not of 2. A
// missing limit, as in `[:10]`, or an empty choice, as in `[1, 5, ]`, drops the whole list.
test.for<[source: string, parameter: object]>([
  [
    'w = 10; // [5:50]',
    { type: 'number', value: 10, control: { kind: 'slider', min: 5, max: 50 } },
  ],
  ['w = 20; // [0:0.5:100]', { control: { kind: 'slider', min: 0, max: 100, step: 0.5 } }],
  ['include <BOSL2/std.scad>\nuse <a.ttf>;\nw = 2;', { value: 2, control: { kind: 'number' } }],
  // Steps count from 1 here, which those who check values don't know.
  ['w = 3; // [1:2:9]', { control: { kind: 'slider', min: 1, max: 9 } }],
  ['w = 5; // [10]', { control: { kind: 'slider', min: 0, max: 10 } }],
  ['w = -5; // [10]', { control: { kind: 'number' } }],
  ['w = [-5, 5]; // [10]', { control: { kind: 'vector', length: 2 } }],
  ['w = "abc"; // [10]', { control: { kind: 'text' } }],
  ['w = 5; // [:10]', { control: { kind: 'number' } }],
  ['w = 5; // [0:]', { control: { kind: 'number' } }],
  ['w = "5"; // [1:9]', { control: { kind: 'text' } }],
  ['w = 5; // [1, 5, ]', { control: { kind: 'number' } }],
  ['w = 5; // .5', { control: { kind: 'number', step: 0.5 } }],
  ['w = 4; // [1:3] // [cm]', { value: 4, control: { kind: 'number' } }],
  ['w = -4; // [1:3] trailing', { value: -4, control: { kind: 'number' } }],
  ['w = "abc"; // 8', { type: 'string', value: 'abc', control: { kind: 'text', maxLength: 8 } }],
  [
    'w = 1; // [1:Small, 2:"Big one", 3]',
    {
      control: {
        kind: 'dropdown',
        options: [
          { value: 1, label: 'Small' },
          { value: 2, label: 'Big one' },
          { value: 3, label: '3' },
        ],
      },
    },
  ],
  [
    'w = "M"; //[S:Small, M:Medium]',
    {
      control: {
        kind: 'dropdown',
        options: [
          { value: 'S', label: 'Small' },
          { value: 'M', label: 'Medium' },
        ],
      },
    },
  ],
  [
    String.raw`w = "X:y"; // ["X:y":Bold: wide, "a, b", "C" : "1, \"2\"", 5":1/4", "d]`,
    {
      control: {
        kind: 'dropdown',
        options: [
          { value: 'X:y', label: 'Bold: wide' },
          { value: 'a, b', label: 'a, b' },
          { value: 'C', label: '1, "2"' },
          { value: '5"', label: '1/4"' },
          { value: '"d', label: '"d' },
        ],
      },
    },
  ],
  ['w = +47;', { type: 'number', value: 47 }],
  ['w = (-(5)); // [1:50]', { value: -5, control: { kind: 'slider', min: 1, max: 50 } }],
  ['w = ([+1, (2)]);', { value: [1, 2] }],
  ['w = true;', { type: 'bool', value: true, control: { kind: 'checkbox' } }],
  [
    'w = [1.5, -2]; // [0:9]',
    { type: 'vector', value: [1.5, -2], control: { kind: 'vector', length: 2, min: 0, max: 9 } },
  ],
])('reads how a parameter is set: %s', ([source, parameter]) => {
  // Only the listed fields of the parameter are compared, but a listed `control` has to match as a
  // whole: a `step` too many fails the case. The array around it also demands that `w` is the only
  // parameter.
  expect(readCustomizer(source).params).toEqual([
    expect.objectContaining({ name: 'w', ...parameter }),
  ]);
});

// A later assignment replaces the value while the comment at the first one still gives the
// control, hence `w = 20 slider`. Those inside a module, an `if` or the children of a call don't
// count, but those in bare braces do. A later value may turn the control into another kind, as
// `"wide"` does, and a calculated one removes the parameter.
test.for<[source: string, ...shown: (string | undefined)[]]>([
  ['w = 10; // [5:50]\nmodule m() { w = 3; }\nw = 20;', 'w = 20 slider'],
  ['w = 10; // [5:50]\n{ w = 20; }\nif (true) { w = 3; } else { w = 4; }', 'w = 20 slider'],
  ['w = 10;\n/* [Hidden] */\nw = 20; v = 3;', 'w = 20 number'],
  ['w = 10; // [5:50]\ncube(w) { w = 5; }\nw = "wide"; new = 3;', 'w = wide text'],
  ['b = 2; w = 10;\nmodule m() {}\nw = 2 * b;', 'b = 2 number'],
])('the last value of a parameter counts: %s', ([source, ...shown]) => {
  const { params } = readCustomizer(source);
  expect(params.map(({ name, value, control }) => `${name} = ${value} ${control.kind}`)).toEqual(
    shown,
  );
});

// Dashes, stars and blanks around the brackets don't matter, and two pairs of brackets are joined
// into one name. In the last case the brackets stand on the second line of the comment, and there
// is no heading.
test.for([
  ['/* -- [Size] -- */', 'Size'],
  ['/** [ Tabs ] **/', 'Tabs'],
  ['/* [Size] [mm] */', 'Size-mm'],
  ['/* [Size]\n of all */', 'Size'],
  ['/* Of the lid,\n see [1] */', undefined],
])('a comment may be a heading: %s', ([comment, group]) => {
  expect(readCustomizer(`${comment}\na = 1;`).params[0]!.group).toBe(group);
});

// `a` keeps its first place but has its later value 7. Left out are the calculation, the list of
// five, the list with a text, the hidden `h` and `late`, which comes after a brace. The function
// has no brace, so `d` and `e` still count. `[Global]` ends up as no group at all, and the
// unfinished text at the end must not keep the rest from being read.
test('parameters are plain values before the first brace, in groups and with the line above them', () => {
  const { params } = readCustomizer(`
    // Belongs to nothing

    a = 1;
    // two lines, of which
    // the last one counts
    b = 2; c = 3; calculated = 5 * 2; list = [1, 2, 3, 4, 5]; text = ["a"];
    a = 7;
    /* [Second group] */
    function f(x) = x;
    d = 4; // a note
    e = 5;
    /* [Hidden] */
    h = 6;
    /* [Global] */
    $fn = 30;
    module m() { inner = 1; }
    late = 1; "broken`);
  // The rows stand in the order of first assignment. `c` shares a line with `b` but not its
  // description, and the note behind `d` doesn't become that of `e`.
  expect(
    params.map(({ name, value, group, description }) => [name, value, group, description]),
  ).toEqual([
    ['a', 7, undefined, undefined],
    ['b', 2, undefined, 'the last one counts'],
    ['c', 3, undefined, undefined],
    ['d', 4, 'Second group', undefined],
    ['e', 5, 'Second group', undefined],
    ['$fn', 30, undefined, undefined],
  ]);
});
