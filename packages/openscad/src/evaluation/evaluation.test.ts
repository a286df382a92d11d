/*
 * Runs whole models through the engine and compares what they echo and what is told about them.
 * Many tests use `run`, which cuts the echo into lines and keeps the first message alone. Those
 * that need positions, triangles or one engine for several models call `renderModel` themselves.
 * The tables hold a source next to the expected text, so a further case is a further row.
 */
import { expect, test } from 'vitest';
import { OpenScadEngine } from '../engine.ts';
import { renderModel, type ModelOptions } from '../fixtures/render-model.ts';

/** What a model echoes, line by line, and the first thing that is wrong with it. */
async function run(source: string, options?: ModelOptions) {
  // Each echo ends with a line break, so the last piece of the split is empty and is cut off. A
  // model that echoes nothing gives no lines at all.
  const { echo = '', diagnostics } = await renderModel(source, options);
  return { lines: echo.split('\n').slice(0, -1), fault: diagnostics[0]?.message };
}

// Each row holds the arguments of one `echo` and the line it should print. Strength of operators
// shows in the results: `6 & 3 == 2` is true because `&` binds more strongly than `==`, unlike in
// JavaScript, and `4|1&3` is `4|1`, so 5.
test.for([
  // Numbers as models print them
  [
    '1/3, 1e10, 1234567, 0.00001, 1e-6, 100000.5, -0, 1/0, 0/0',
    '0.333333, 1e+10, 1.23457e+6, 0.00001, 1e-6, 100001, 0, inf, nan',
  ],
  // How strongly operators bind
  ['-2^2, 2^3^2, 2^-1, -5 % 3, 1+1<<2, 6 & 3 == 2, 4|1&3, ~5', '-4, 512, 0.5, -2, 8, true, 5, -6'],
  [
    '[1,2,3]*[1,2,3], [[1,2],[3,4]]*[1,1], [1,1]*[[1,2],[3,4]], 2*[1,[2]], [1,2,3]+[1,2]',
    '14, [3, 7], [4, 6], [2, [4]], [2, 4]',
  ],
  ['[1,2]==[1,2], 1==true, "a"<"b", [1,2]<[1,3], undef==undef', 'true, false, true, true, true'],
  ['"" ? 1 : 2, [0] ? 1 : 2, 0 || "a", !undef', '2, 1, true, true'],
  ['"é😀x"[1], len("é😀"), [1,2,3].z, [1:3][2], "ab"[9], [5,6][1.7]', '"😀", 2, 3, 3, undef, 6'],
  ['"\\x41\\u00e9\\U01F600\\q"', '"Aé😀q"'],
  ['"written in \n  two lines", "a\\\r\nb"', '"written in   two lines", "ab"'],
  // Lists
  ['[for (i=[0:2], j="ab") str(i, j)]', '["0a", "0b", "1a", "1b", "2a", "2b"]'],
  ['[for (i=0, j=1; i<4; i=i+1, j=j*2) j]', '[1, 2, 4, 8]'],
  ['[for (i=[0:3]) let (k=i*i) if (k>1) each [i, k] else -i]', '[0, -1, 2, 4, 3, 9]'],
  [
    '[each [3:-1:1], (if (false) 1), 0], [for (i=[0:0.1:0.3]) i]',
    '[3, 2, 1, 0], [0, 0.1, 0.2, 0.3]',
  ],
  ['let (a=1, b=a+1) [a, b], (function (x) x*2)(4), +"a"', '[1, 2], 8, "a"'],
  ['let (a=[[[]]]) [for (; len(a)>0; a=a[0]) 1]', '[1, 1]'], // goes on with what is outside
  ['[(let (a=[1,2]) each a), (let (a=3) a)]', '[1, 2, 3]'],
  ['[for (i=[0:len([])-1]) i], is_undef(nothing), is_undef($nothing)', '[], true, true'],
  ['false ? [3:1:0] : 7', '7'], // an empty range that isn't used is no fault
  // Functions of the language
  [
    'sin(30), cos(90), tan(45), sin(180), asin(0.5), atan2(1,-1), round(-2.5)',
    '0.5, 0, 1, 0, 30, 135, -3',
  ],
  [
    'min([3,1,2]), max(1,5), norm([3,4]), cross([1,0,0],[0,1,0]), cross([1,2],[3,4])',
    '1, 5, 5, [0, 0, 1], -2',
  ],
  [
    'lookup(1.5, [[1,10],[2,20]]), lookup(9, [[1,10],[2,20]]), concat(1,[2,[3]])',
    '15, 20, [1, 2, [3]]',
  ],
  [
    'search("abc","abcabc",0), search("a","xa"), search(["b","z"],[["a",1],["b",2]])',
    '[[0, 3], [1, 4], [2, 5]], [1], [1, []]',
  ],
  [
    'search([[0,1]],[[0,1]]), search(0,[[0,1],0],0), search([0],[3,0],1,1), search("a","xa",1,1)',
    '[0], [0, 1], [[]], [1]',
  ],
  // Libraries round such results up
  [
    'sin(45)==sqrt(0.5), norm([0.1,0.4])==sqrt(0.1*0.1+0.4*0.4), acos(-1e-15)==90, tan(-90)',
    'true, true, false, -inf',
  ],
  ['str([1,"a"], "b", 3.10), chr([65,[66]]), ord("A")', '"[1, "a"]b3.1", "AB", 65'],
  ['search([4], undef), search(4, undef), search("a", 5)', '[[]], [], []'],
  [
    'rands(0,10,3,1.5), rands(0,1,1,1.1) == rands(0,1,1,1.9), rands(0,1,1,1/0) == rands(0,1,1,314159)',
    '[7.768, 0.249309, 3.48639], false, true',
  ],
  ['min([[2, 1], [1, 2]]), min(["b", "a"]), max([true, false])', '[1, 2], "a", true'],
  ['max(1, , 3), ["x", , 3], let (a = 1, , b = 2) a + b', '3, ["x", 3], 3'],
  ['rands(0,1,3,42), rands(0,10,2,1)', '[0.796543, 0.183435, 0.779691], [9.97185, 9.32557]'],
] as const)('%s', async ([expressions, shown]) => {
  // `fault` has to be undefined as well, so a row also fails when its result is right but a
  // warning comes with it, as it would if `is_undef(nothing)` complained.
  expect(await run(`echo(${expressions});`)).toEqual({ lines: [shown], fault: undefined });
});

test('what a model gets by chance depends on its text and values alone', async () => {
  // `grain()` draws at one place, twice for a preview and three times otherwise. The other draws
  // stand at places of their own, so the extra numbers of the "more" line must not move them.
  const source = `
    width = 1;
    function grain() = rands(0, 1, 1)[0];
    if (!$preview) echo("more", rands(0, 1, 9));
    echo([for (at = [1:$preview ? 2 : 3]) grain()]);
    echo(rands(5, 6, $preview ? 2 : 3));`;
  const engine = new OpenScadEngine();
  // Another model runs first on the same engine. If the engine kept any state of chance between
  // models, the comparison with a run without this engine at the end would show it.
  await renderModel('echo("another model");', {}, engine);
  const draw = async (options: ModelOptions) => {
    const { echo = '' } = await renderModel(source, options, engine);
    const lists = echo.split('\n').filter((line) => line.startsWith('['));
    // Only the first two numbers of each list are compared, since a preview has no third one. The
    // line that starts with "more" was dropped by the filter.
    return lists.map((list) => (JSON.parse(list) as number[]).slice(0, 2));
  };
  const seen = await draw({ isPreview: true });
  // Two lists of two numbers, all different: calls at one place go on in the sequence, and two
  // places don't share one.
  expect(new Set(seen.flat()).size).toBe(4);
  // Names that start with `$` are left out of the seed, so another `$fn` changes nothing, while
  // another `width` does.
  expect(await draw({ parameters: { $fn: '90' } })).toEqual(seen);
  expect(await draw({ parameters: { width: '2' } })).not.toEqual(seen);
  const { echo } = await renderModel(source, { isPreview: true });
  expect(echo).toBe(seen.map((list) => `[${list.join(', ')}]\n`).join(''));
});

test('the last assignment of a variable counts, where the first one stands', async () => {
  // `b = a` already sees the 2 that is assigned below it. Within `m` the same holds for `a` and
  // `$fn`, and `inner` sees the 7 because special variables follow the caller. Bare braces make no
  // scope, so `c` is known after them, but the block of `if` does, so `d` is not.
  const { lines } = await run(`
    a = 1; b = a; a = 2; echo(b);
    $fn = 33; module m() { echo(a, $fn); a = 5; $fn = 7; inner(); } module inner() echo($fn); m();
    { c = 3; } if (true) { d = 4; } echo(c, d);`);
  expect(lines).toEqual(['2', '5, 7', '7', '3, undef']);
});

test('a variable that is set again below is told, unless the person sets it', async () => {
  const twice = 'wall = 2;\nwidth = 5;\nwall = 4; echo(wall);';
  const told = '"wall" gets its value from line 3.';
  expect(await run(twice)).toEqual({ lines: ['4'], fault: told });
  // The given value would win anyway, so there is nothing to tell about the two assignments in the
  // source.
  expect(await run(twice, { parameters: { wall: '3' } })).toEqual({
    lines: ['3'],
    fault: undefined,
  });
  const files = { 'size.scad': 'width = 20; depth = 3;' };
  // Only `width` is told: the included file replaces what the entry says above it. The other way
  // round, `depth = 4` replacing the included 3, is the usual way to adapt a library and stays
  // silent, as the run with a given `width` shows.
  const source = 'width = 10;\ninclude <size.scad>\ndepth = 4; echo(width, depth);';
  const { lines, fault } = await run(source, { files });
  expect(lines).toEqual(['20, 4']);
  expect(fault).toBe('"width" gets its value from "size.scad", which is included below.');
  const given = await run(source, { files, parameters: { width: '30' } });
  expect(given).toEqual({ lines: ['30, 4'], fault: undefined });
  const thrice = await run('depth = 1;\ninclude <size.scad>\ndepth = 4;', { files });
  expect(thrice.fault).toBe('"depth" gets its value from line 3.');
});

test('a module or function that is defined again below is told', async () => {
  const { lines, fault } = await run('module m() echo(1);\nm();\nmodule m() echo(2);');
  expect(lines).toEqual(['2']);
  expect(fault).toBe('The module "m" is replaced by that of line 3.');
  const files = { 'half.scad': 'function half(x) = x / 2; function half(x) = x * 0.5;' };
  const half = 'function half(x) = x;\n';
  expect((await run(`${half}include <half.scad>`, { files })).fault).toBe(
    'The function "half" is replaced by that of "half.scad", which is included below.',
  );
  // None of this is told: the entry replaces an included function from below, a module may share
  // its name with a function, and the `half` inside the module is on a level of its own.
  const fine = `include <half.scad>\n${half}module half() { function half(x) = 1; }`;
  expect((await run(fine, { files })).fault).toBeUndefined();
});

test('parameters take their arguments by name and by place, and their initial values from outside', async () => {
  // In `f`, both initial values mean the `a` outside: `f(1)` gives 7 for `b`, not 1. In `f(b = 1,
  // 2)` the 2 goes to `a`, the first place. An `undef` that is given counts as given, so
  // `f(undef)` keeps it and doesn't fall back to 7.
  const { lines } = await run(`
    a = 7;
    function f(a = a, b = a) = [a, b];
    echo(f(), f(1), f(b = 1), f(b = 1, 2), f(undef));
    module m(x, y = 2) echo(x, y);
    m(); m(y = 1, 5); m(1, x = 5);
    module twice(r, s, r = 3) echo(r, s);
    twice(r = 5); twice(1); twice(1, 2, 4); twice(r = 1, 2);`);
  // The last four lines are for `twice`, whose `r` stands at the first and third place. `twice(1,
  // 2, 4)` shows that the later place wins with 4, and `twice(1)` that the 3 written there doesn't
  // replace a given value.
  expect(lines).toEqual([
    '[7, 7], [1, 7], [7, 1], [2, 1], [undef, 7]',
    'undef, 2',
    '5, 1',
    '5, 2',
    '5, undef',
    '1, undef',
    '4, 2',
    '1, 2',
  ]);
});

test('what parameters are at first may depend on special variables of whoever calls', async () => {
  // `f` shows the rule: its own `$q` is 3, yet `x = $q` takes that of the caller, so `f()` at the
  // top gives [3, 9].
  const { lines } = await run(`
    $q = 9;
    function f($q = 3, x = $q) = [$q, x];
    literal = function (x = $q) x;
    module m(x = $q) echo(x, f(), f(7), f($q = 4), literal());
    module caller() { $q = 5; m(); m($q = 6); }
    module shown() { $q = 1; children(); }
    m(); caller(); shown() m();`);
  // The third line is `m($q = 6)` from where `$q` is 5: the initial value of `x` is still 5, but
  // `f` and `literal`, called inside `m`, see the 6.
  expect(lines).toEqual([
    '9, [3, 9], [7, 9], [4, 9], 9',
    '5, [3, 5], [7, 5], [4, 5], 5',
    '5, [3, 6], [7, 6], [4, 6], 6',
    '1, [3, 1], [7, 1], [4, 1], 1',
  ]);
});

test.for([
  ['function (x,y=2) x+y*-x^2', 'function(x, y = 2) (x + (y * -(x ^ 2)))'],
  [
    String.raw`function(a) a?"\"é\n":f(a, b=1)[0].x`,
    String.raw`function(a) (a ? "\"é\n" : f(a, b = 1)[0].x)`,
  ],
  ['function(x) (f)(x) (+1)', 'function(x) (f(x))(1)'],
  [
    'function(l) [for (i=l) if (i>0) each [0:i]]',
    'function(l) [for(i = l) (if((i > 0)) (each ([0 : i])))]',
  ],
  [
    'function() [for (i=0; i<3; i=i+1) i, let(k=1) k]',
    'function() [for(i = 0;(i < 3);i = (i + 1)) i, let(k = 1) k]',
  ],
  ['function(x) echo(x) let(a=1) !a', 'function(x) echo(x) let(a = 1) !a'],
] as const)(
  'functions are shown in one way, however they are written: %s',
  async ([written, shown]) => {
    // The text is printed from the parsed definition, not copied from the source. So spaces are
    // evened out, brackets show how operators bind, and the plus sign of `(+1)` is gone.
    expect((await run(`echo(${written});`)).lines).toEqual([shown]);
  },
);

test('of several values for one variable of "let", the first counts', async () => {
  // `x + 1` in the first binding means the outer 5, which gives 6. If the second counted, `x`
  // would be 7, and the loop would end after its first round because `i = 9` would win over `i = i
  // + 1`.
  const { lines, fault } = await run(`
    x = 5; echo(let (x = x + 1, x = x + 1) x, [for (i = 0; i < 2; i = i + 1, i = 9) i]);
    let (x = 1, x = 2) echo(x);`);
  expect(lines).toEqual(['6, [0, 1]', '1']);
  expect(fault).toBe('"x" has a value here already. This one is left out.');
});

test('children see the variables of their place, and special ones of whoever shows them', async () => {
  // The `echo` in `pair` is written where `x` is 1 and three children were given, so it shows both
  // of these although `show` has an `x` of 2 and two children. Only `$y` comes from `show`.
  const { lines } = await run(`
    x = 1;
    module show() { x = 2; $y = 3; children(); echo($children, parent_module(0)); }
    module pair() { show() { echo(x, $y, $children); cube(); } }
    pair() { cube(); cube(); sphere(); }
    module pick() children([0, 2]);
    pick() { echo("a"); echo("b"); echo("c"); }`);
  expect(lines).toEqual(['1, 3, 3', '2, "show"', '"a"', '"c"']);
});

test('given values take the place of what the source assigns, with JSON escapes', async () => {
  // The text has four characters: a quote, a backspace, a line separator and a letter. JSON writes
  // the backspace as `\b`, which only a JSON reader turns back into one character. `undef` and
  // `1+2` are no JSON and are read as expressions of the language.
  const parameters = {
    a: '5',
    text: JSON.stringify('"\b\u2028ß'),
    list: '[1,[2]]',
    nothing: 'undef',
    $fa: '1+2',
  };
  const { lines } = await run('a = 1; b = a * 2; echo(a, b, len(text), list, nothing, $fa);', {
    parameters,
  });
  expect(lines).toEqual(['5, 10, 4, [1, [2]], undef, 3']);
});

test('included files belong to the source, of used ones only functions and modules are known', async () => {
  const files = {
    'lib/all.scad':
      'include <inner/size.scad>\nfunction double() = 2 * size; size = 4; echo("in");',
    'lib/inner/size.scad': 'size = 3; use <../other.scad>',
    'lib/other.scad': 'use <all.scad>\nhidden = 1; function three() = hidden + 2; echo("never");',
    'shared.scad': 'function shared() = 9;',
  };
  // `size` is 3 in the inner file and 4 in the outer one, which comes last, so `double()` is 8.
  // `three()` is known because the `use` inside an included file counts for the entry. Its file
  // uses the including one in turn, which must not run in circles, and its `hidden` stays unknown
  // here.
  const source =
    'include <lib/all.scad>\nuse <shared.scad>\necho(size, double(), three(), shared(), hidden);';
  const { lines, fault } = await run(source, { files });
  expect(lines).toEqual(['"in"', '4, 8, 3, 9, undef']);
  expect(fault).toContain('"hidden" is unknown');

  // From a folder, libraries are found in the project's own one.
  const entryPath = 'lib/main.scad';
  // The entry lies in `lib`, where there is no `shared.scad`, so that one has to be found from the
  // top folder, while `other.scad` lies beside the entry.
  const found = await run('use <shared.scad>\nuse <other.scad>\necho(shared(), three());', {
    files,
    entryPath,
  });
  expect(found).toEqual({ lines: ['9, 3'], fault: undefined });
});

test('a used file draws as round as it says, unless the model says so itself', async () => {
  // Three files with different say in `$fn`: `hub.scad` sets none, `nut.scad` sets 6 and
  // `wheel.scad` sets 48.
  const files = {
    'wheel.scad': `use <hub.scad>\nuse <nut.scad>
      $fn = 48; module wheel(n = $fn) { echo(n, $fn); hub(); nut(); }`,
    'hub.scad': 'module hub() echo($fn);',
    'nut.scad': '$fn = 6; module nut() echo($fn);',
  };
  const calls = 'use <wheel.scad>\nuse <hub.scad>\nwheel(); hub();';
  const { lines } = await run(`${calls} wheel($fn = 7);`, { files });
  // `wheel()` gives the first three lines: `hub` takes the 48 of its caller, `nut` its own 6.
  // Called by the entry, `hub` shows the 0 that runs start with. `wheel($fn = 7)` reaches all
  // three modules, but `n` was filled from outside the call and stays 48.
  expect(lines).toEqual(['48, 48', '48', '6', '0', '48, 7', '7', '7']);
  const own = await run(`$fn = 9; ${calls}`, { files });
  expect(own.lines).toEqual(['9, 9', '9', '9', '9']);
});

test('functions may call themselves a million times where that is their last step', async () => {
  // `sum` ends in a call even though a `let` stands around it, so it runs in one stack frame. Its
  // result is 300000 * 300001 / 2 = 45000150000, shown with six digits. `depth` still has to add 1
  // after each call and so needs a frame for each of its 1000 calls.
  const { lines } = await run(`
    function sum(n, all = 0) = n == 0 ? all : let (m = n - 1) sum(m, all + n);
    function depth(n) = n == 0 ? 0 : 1 + depth(n - 1);
    echo(sum(300000), depth(1000));`);
  expect(lines).toEqual(['4.50002e+10, 1000']);
});

// The first two rows differ in kind: a call in last place ends at the count of tail calls, while
// `1 + f(n + 1)` fills the stack. The list doubles 20 times to 1048576 values, and ten of these
// make 10485760. The text doubles 24 times to 16777216 characters.
test.for([
  ['function f(n) = f(n + 1); x = f(0);', 'never ends'],
  ['function f(n) = 1 + f(n + 1); cube(); x = f(0);', 'calls itself without end'],
  ['module m() m(); cube(); m();', 'calls itself without end'],
  ['for (i = [0 : 1e9]) cube();', '1000000001 steps'],
  ['for (i = [3 : -1]) cube();', 'ends before it begins'],
  ['x = [for (i = [0 : 1e9]) i];', '1000000001 steps'],
  [
    `function twice(l, times) = times == 0 ? l : twice(concat(l, l), times - 1);
    l = twice([0], 20); x = concat(l, l, l, l, l, l, l, l, l, l);`,
    'A list of 10485760 values is too long',
  ],
  [
    'function twice(t, times) = times == 0 ? t : twice(str(t, t), times - 1); x = twice("a", 24);',
    'A text of 16777216 characters is too long',
  ],
  [
    'include <a.scad>',
    'includes itself',
    { 'a.scad': 'include <b.scad>', 'b.scad': 'include <a.scad>' },
  ],
  ['use <../secret.scad>', "isn't in the project"],
  [
    'include <MCAD/fonts.scad>',
    `isn't in the project. Copy the library's folder "MCAD" into that of the project. A link isn't enough.`,
  ],
  [
    'use <lib/a.scad>\nuse <lib/b.scad>',
    /"lib\/b.scad" isn't in the project\.$/,
    { 'lib/a.scad': '' },
  ],
  [
    'import("lid.stl");',
    `"lid.stl" isn't in the project. Is it in another folder? Write "folder/lid.stl".`,
    { 'parts/lid.stl': '' },
  ],
  ['import("/etc/passwd.stl");', "isn't in the project"],
  ['cube(); assert(1 > 2, "Too small"); sphere();', 'The assertion failed: Too small'],
  ['x = nothing(1);', 'The function "nothing" is unknown.'],
  ['x = 1 + "a";', 'number + string has no meaning.'],
  ['cube(3) sphere();', 'semicolon missing'],
  ['translate([0, 0, 5]);\ncube(3);', 'semicolon too many'],
  ['difference();\n{ cube(3); cube(1); }', 'semicolon too many'],
  ['if (false);\ncube(3);', 'semicolon too many'],
  ['cube(80, 60, 30);', 'need brackets, as in [80, 60, 30]'],
  ['square(30, 20);', 'as in square([30, 20])'],
  ['cube(2,5);', 'as in cube([30, 20, 10])'],
  ['sphere(80, 60, 30);', /than parameters\.$/],
  ['cube([1, 2, 3];', 'Expected "," or ")", but found ";".'],
  ['cube(3);\u200b', String.raw`Unexpected character "\u200b".`],
  ['cube(3) }', 'Expected ";", but found "}".'],
  ['cube(3); }', 'Expected a statement, but found "}".'],
  ['union() {\n{ cube(3); }', 'This "{" has no "}".'],
  ['name = "Mia;\ntext(name, font = "Arial");', 'closing quote?'],
  ['name = "Mia;\ntown = "Östersund";', 'closing quote?'],
  ['name = "Mia;\ntown = "";', 'closing quote?'],
] as const)('what has no end or no sense is told: %s', async ([source, message, files]) => {
  // A message given as text may stand anywhere in the fault. The patterns that end in `$` also
  // check that no further hint follows. Rows without files of their own get an empty project.
  expect((await run(source, { files: files ?? {} })).fault).toMatch(message);
});

test('a square whose second number changes nothing is right', async () => {
  // 20 by 20 is what a single 20 gives too, so nothing of what was asked for is lost. With
  // `square(30, 20)`, in the table above, the 20 would be.
  expect((await run('square(20, 20); square(30, 1); square([30, 20], 5);')).fault).toBeUndefined();
});

test('a move of nothing is right where its shape is left out', async () => {
  // The counterpart to the rows about a semicolon too many: there the shape follows as a statement
  // of its own, here it is switched off, commented out or left empty on purpose.
  const source =
    'translate([0, 0, 5]) *cube(4); translate([0, 0, 5]) { /* cube(4); */ } union(); if (true); else cube(3);';
  expect((await run(source)).fault).toBeUndefined();
});

test('a source that is nested too deeply is told as such', async () => {
  // The brackets are never closed either, but the depth has to be told and not a missing bracket.
  const { fault } = await run(`x = ${'('.repeat(50_000)}1;`);
  expect(fault).toBe('This is nested too deeply.');
});

test('a model can be stopped while it runs', async () => {
  const stop = new Error('Stop');
  // About 10^11 rounds, far more than could be waited for. The condition never holds, so the list
  // stays empty and its greatest length can't end the run first.
  const source = 'x = [for (i = [0 : 1e4]) for (j = [0 : 1e7]) if (i < 0) j];';
  const checkpoint = () => {
    throw stop;
  };
  // `toBe` asks for the very same error: it is neither a `ModelFault` nor a `RangeError`, so it
  // has to pass through the evaluation without being turned into a report.
  await expect(renderModel(source, { checkpoint })).rejects.toBe(stop);
});

test('faults are told at their byte in the entry, those of other files where it calls them or names the file', async () => {
  const files = {
    'lib.scad': `function f(x) = assert(x > 0, "Too small") x;
      module part(x) { y = f(x); cube(y); }
      module open() { polyhedron([[0, 0, 0], [1, 0, 0], [0, 1, 0]], [[0, 1, 2]]); }
      module logo() { linear_extrude(1) import("logo.svg"); }
      module twice() { children(); part(1); children(); }
      wrong = 1 + "a";`,
  };
  // The comment at the start makes bytes and characters differ: its three special characters take
  // 8 bytes but only 4 units of a JavaScript string. Positions counted in characters would come
  // out too small.
  const source = `// ßé😀
    include <lib.scad>
    function own(x) = f(x);
    difference() { open(); cube(); }
    logo();
    twice() { part(2); sphere2(); part(own(3)); part(-1); }`;
  const binaryFiles = new Map([['logo.svg', Buffer.from('<svg')]]);
  const { diagnostics } = await renderModel(source, { files, binaryFiles });
  // Counts the bytes before the first place where the text occurs, so each text looked for must
  // occur first at the call that is meant.
  const before = (text: string) => Buffer.byteLength(source.slice(0, source.indexOf(text)));
  // The warning for `wrong` belongs to no call of the entry and so stands at the `include`.
  // `twice` shows its children two times, but `part(-1)` ends the run in the first round, so
  // `sphere2` is told once. The faults of the polyhedron and the picture come last although their
  // calls stand earlier, since they show only when the shapes are computed.
  expect(diagnostics).toEqual([
    {
      message: 'lib.scad, line 6: number + string has no meaning.',
      severity: 'warning',
      start: before('include'),
    },
    { message: 'The module "sphere2" is unknown.', severity: 'warning', start: before('sphere2') },
    {
      message: 'lib.scad, line 1: The assertion failed: Too small',
      severity: 'error',
      start: before('part(-1)'),
    },
    {
      message: expect.stringMatching(/^lib.scad, line 3: This polyhedron has a fault/),
      severity: 'error',
      start: before('open()'),
    },
    {
      message: expect.stringMatching(/^lib.scad, line 4: The file "logo.svg" can't be read/),
      severity: 'error',
      start: before('logo()'),
    },
  ]);
});

test.each(['include', 'use'])(
  'a mistake in a file that a model names by "%s" leaves no other model in its place',
  async (naming) => {
    const source = `cube(3);\n${naming} <sizes.scad>\ncube(size());`;
    const files = { 'sizes.scad': 'function size() = 5 + ;' };
    const { diagnostics, triangleCount } = await renderModel(source, { files });
    // `cube(3)` is right and stands before the mistake, yet it must not appear: half a model could
    // be taken for the whole one.
    expect(triangleCount).toBe(0);
    const message = 'sizes.scad, line 1: Expected a value, but found ";".';
    // This source is plain ASCII, so the index in the string is the byte as well.
    expect(diagnostics).toEqual([{ message, severity: 'error', start: source.indexOf(naming) }]);
  },
);

test('where flat shapes and solids meet, the first one that is left out is marked', async () => {
  const source = 'r = 3;\ncube(r);\nsphere(r);\ncircle(r);\nsquare(r);';
  const { diagnostics } = await renderModel(source);
  // The cube comes first, so solids are kept and flat shapes left out. `square` is left out too,
  // but the list has to have exactly one entry, the one for `circle`.
  expect(diagnostics).toMatchObject([{ start: source.indexOf('circle') }]);
});
