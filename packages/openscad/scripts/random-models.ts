/*
 * Writes random OpenSCAD sources as text, to be rendered by both engines and compared. The tables
 * list modules with their parameters and the kind of value each one takes; `ModelWriter` draws
 * from them and nests statements until a depth is used up. A model begins with variables, two
 * modules and a function, so that the statements after them can refer to these. Since all choices
 * come from one random function, an added or moved draw changes what the seeds yield.
 */
import { createRandom } from '@zorlen/core/testing';

/**
 * A short model as people write them, with their slips: a text for a number, a number for a flag, a list that is too
 * short, special variables at any level, marks before children, and variables that are assigned twice.
 */
export function randomModel(seed: number): string {
  const random = createRandom(seed * 7919 + 1);
  for (let warmUp = 0; warmUp < 3; warmUp += 1) random(2);
  return new ModelWriter(random).write();
}

/**
 * The names among these are variables that `write` sets up. `$q` is set at the top level in about
 * half of the models, so it may also be unknown where it is used.
 */
const numbers = ['1', '2', '3', '5', '2.5', '0', '-1', 'a', 'b', '$q', '$fn', 'a + 1'];
const oddities = [
  '"3"',
  'true',
  'false',
  'undef',
  '[]',
  '[2]',
  '[2, "3", 4]',
  '[3, 4]',
  '[2, 3, 4]',
];
/**
 * Entries that stand twice are drawn twice as often: `true` comes in two of nine cases.
 */
const flags = ['true', 'true', 'false', '1', '0', '"true"', '[true]', 'undef', '5'];

/** Of what is `absent`, OpenSCAD makes something else than a fault, which nobody means. */
type Kind = 'number' | 'vector' | 'flag' | 'angles' | 'factor' | 'absent';
/**
 * The order counts: `#call` gives arguments by place until one parameter is left out or named.
 */
type Parameters = readonly (readonly [name: string, kind: Kind])[];

const solids: Readonly<Record<string, Parameters>> = {
  cube: [
    ['size', 'vector'],
    ['center', 'flag'],
  ],
  sphere: [
    ['r', 'number'],
    ['d', 'number'],
  ],
  cylinder: [
    ['h', 'number'],
    ['r1', 'number'],
    ['r2', 'number'],
    ['center', 'flag'],
    ['r', 'number'],
    ['d', 'number'],
    ['d1', 'number'],
    ['d2', 'number'],
  ],
};
const outlines: Readonly<Record<string, Parameters>> = {
  square: [
    ['size', 'vector'],
    ['center', 'flag'],
  ],
  circle: [
    ['r', 'number'],
    ['d', 'number'],
  ],
};
/**
 * `v` is never written but holds its place, so `scale` and those behind it are given by name, as
 * in `linear_extrude(2, scale = 1)`.
 */
const extrusions: Readonly<Record<string, Parameters>> = {
  linear_extrude: [
    ['height', 'number'],
    ['v', 'absent'],
    ['scale', 'factor'],
    ['center', 'flag'],
    ['twist', 'factor'],
    ['slices', 'number'],
  ],
  rotate_extrude: [
    ['angle', 'angles'],
    ['start', 'angles'],
  ],
};
/**
 * `color` takes nothing from here and comes out as `color()`, or with a special variable such as
 * `color($fn = 5)`.
 */
const placements: Readonly<Record<string, Parameters>> = {
  translate: [['v', 'vector']],
  scale: [['v', 'factor']],
  rotate: [
    ['a', 'angles'],
    ['v', 'vector'],
  ],
  mirror: [['v', 'vector']],
  resize: [
    ['newsize', 'vector'],
    ['auto', 'flag'],
  ],
  color: [],
};
const combinations = ['union', 'difference', 'intersection', 'hull', 'group'];
const marks = ['%', '*', '!', '#', '%', '*'];

/**
 * Builds the source from the outside in: `write` asks for statements, these for shapes, and shapes
 * for calls and further statements. The only state is the random function, so the order in which
 * parts are asked for decides the text.
 */
class ModelWriter {
  /**
   * Has to give whole numbers from 0 up to but not including `end`, as `#pick` uses them as an
   * index.
   */
  readonly #random: (end: number) => number;

  constructor(random: (end: number) => number) {
    this.#random = random;
  }

  write(): string {
    const lines = [`a = ${this.#pick(['2', '3', '4'])};`, 'b = a * 2;'];
    if (this.#is(2)) lines.push(`$q = ${this.#pick(['2', '3'])};`);
    if (this.#is(4)) lines.push(`$fn = ${this.#pick(['3', '4', '6', '0'])};`);
    if (this.#is(6)) lines.push(`$fs = ${this.#pick(['0', '1', '3', '"1"'])};`);
    // `part` has defaults that depend on where they are evaluated, such as `$q`, and `few` echoes
    // what it sees of `$children` and `$q`. Differences in scope thus show in the echoes even
    // where the solids are alike.
    lines.push(
      `module part(x = ${this.#pick(['$q', 'a', '1', '$fn'])}, y = 1) { ${this.#call(solids)}; translate([x, y, 0]) cube(y); }`,
      `module few() { ${this.#is(2) ? '$q = 4; ' : ''}echo($children, $q); ${this.#chosen()} }`,
      `function f(x = $q, y = a) = [x, y];`,
    );
    const count = 1 + this.#random(2);
    for (let index = 0; index < count; index += 1) lines.push(this.#statement(3));
    if (this.#is(3)) lines.push(`echo(f(), f(${this.#number()}), f($q = 7));`);
    // In OpenSCAD the last assignment holds for the whole scope, also for what stands before it:
    // with `a = 2` at the start and `a = 5` here, `b` is 10 throughout.
    if (this.#is(3)) lines.push(`a = ${this.#pick(['1', '5'])};`);
    return lines.join(' ');
  }

  /**
   * `few` may get fewer children than these ask for, as a body has one to three statements. What
   * happens with a missing child is thus compared too.
   */
  #chosen(): string {
    return this.#pick([
      'children();',
      'children(0);',
      'children(1);',
      'children([0, 2]);',
      'for (i = [0 : $children - 1]) translate([i * 6, 0, 0]) children(i);',
      'difference() { children(0); children(1); }',
      'intersection() { children(0); children(1); }',
    ]);
  }

  #statement(depth: number): string {
    const mark = this.#is(6) ? this.#pick(marks) : '';
    return mark + this.#shape(depth);
  }

  /**
   * Each nested statement gets a depth one lower, and at 0 there is a plain solid, so the
   * recursion ends. Before that, one in three is a plain solid as well.
   */
  #shape(depth: number): string {
    const simple = depth === 0 || this.#is(3);
    if (simple) return `${this.#call(solids)};`;
    switch (this.#random(9)) {
      case 0:
      case 1:
        return `${this.#call(placements)} ${this.#statement(depth - 1)}`;
      case 2:
        return `${this.#call(extrusions)} ${this.#flat()}`;
      case 3:
        return `${this.#pick(combinations)}() { ${this.#body(depth - 1)} }`;
      case 4:
        return `few(${this.#special()}) { ${this.#body(depth - 1)} }`;
      case 5:
        return `part(${this.#pick(['', this.#number(), `y = 3`, this.#special()])});`;
      case 6:
        return `if (${this.#pick(flags)}) { ${this.#body(depth - 1)} }`;
      case 7: {
        const loop = this.#pick(['for', 'for', 'intersection_for']);
        return `${loop} (i = ${this.#pick(['[0 : 2]', '[1, 3]', '2', 'undef'])}) translate([i, 0, 0]) { ${this.#body(depth - 1)} }`;
      }
      default:
        return `let (${this.#pick(['a = 3', '$q = 5', '$fn = 4', 'b = a + 1'])}) { ${this.#body(depth - 1)} }`;
    }
  }

  #body(depth: number): string {
    const count = 1 + this.#random(3);
    return Array.from({ length: count }, () => this.#statement(depth)).join(' ');
  }

  /**
   * Gives an outline, as extrusions need something flat, and adds no further nesting.
   */
  #flat(): string {
    const shape = `${this.#call(outlines)};`;
    return this.#pick([shape, `translate([4, 0]) ${shape}`, `offset(${this.#offset()}) ${shape}`]);
  }

  #offset(): string {
    return this.#pick(['', '1', 'r = 1', 'delta = 1', 'delta = 1, chamfer = 1', 'delta = "1"']);
  }

  /** A call with some of the parameters, by place or by name. */
  #call(modules: Readonly<Record<string, Parameters>>): string {
    const name = this.#pick(Object.keys(modules));
    const args: string[] = [];
    let isNamed = false;
    for (const [parameter, kind] of modules[name]!) {
      if (kind === 'absent' || this.#is(3)) {
        isNamed = true; // those behind it can only be named
        continue;
      }
      const value = this.#value(kind);
      // For a cylinder with `h` drawn as 2, `r1` left out and `r2` drawn as 5, this makes
      // `cylinder(2, r2 = 5)`. A value by place behind a gap would land on the wrong parameter.
      args.push(isNamed || this.#is(4) ? `${parameter} = ${value}` : value);
      // An argument that differs from its bare value was named, and from then on all others of the
      // call are too.
      isNamed ||= args.at(-1) !== value;
    }
    if (this.#is(6)) args.push(this.#special());
    // `#special` may give an empty text, which would leave a stray comma.
    return `${name}(${args.filter((arg) => arg !== '').join(', ')})`;
  }

  #value(kind: Kind): string {
    if (kind === 'flag') return this.#pick(flags);
    // Of angles with a text among them, OpenSCAD takes another one twice.
    if (this.#is(8)) return this.#pick(kind === 'angles' ? flags : oddities);
    if (kind === 'angles') return this.#pick(['90', '30', '-45', '360', '[0, 90]', '[30, 0, 45]']);
    if (kind === 'factor') return this.#pick(['1', '2', '0.5', '[2, 1]', '[1, 2, 3]', '90']);
    // One in three vectors becomes a single number, as in `cube(3)`.
    if (kind === 'number' || this.#is(3)) return this.#number();
    // One in four of the remaining vectors is a number short.
    const length = this.#is(4) ? 2 : 3;
    return `[${Array.from({ length }, () => this.#number()).join(', ')}]`;
  }

  #number(): string {
    return this.#pick(numbers);
  }

  #special(): string {
    return this.#pick(['', '$fn = 5', '$q = 3', '$fn = 4', '$fs = 1']);
  }

  #pick<Item>(items: readonly Item[]): Item {
    return items[this.#random(items.length)]!;
  }

  /** Once in so many times. */
  #is(times: number): boolean {
    return this.#random(times) === 0;
  }
}
