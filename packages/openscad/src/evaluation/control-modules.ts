/*
 * Compiles the modules that steer others: loops, `let`, checks and `children`. Compiling happens
 * once and gives a maker, which then runs for a scope, opens the block of children there and
 * combines the shapes into one. Loops and `let` run the block below the variables they bind,
 * whereas `children` runs a block that was handed to the enclosing module, in the scope of the
 * place that handed it over.
 */
import type { Shape } from '../geometry/shapes.ts';
import type { Argument, Instantiation } from '../language/syntax.ts';
import { isList, NumberRange, type Value } from '../values/values.ts';
import { compileArguments } from './arguments.ts';
import { compileBindings } from './bindings.ts';
import { compileLoop } from './elements.ts';
import { compileCheck } from './expressions.ts';
import { keepOneDimension } from './one-dimension.ts';
import type { Run } from './run.ts';
import { Names, type ModuleCall } from './scope.ts';
import type { Maker } from './statements.ts';

type CompileControl = (statement: Instantiation, names: Names, run: Run) => Maker;

/** Modules that decide whether, how often and with what variables others run. */
export const controlModules: Readonly<Record<string, CompileControl>> = {
  for: (statement, names, run) => compileFor(statement, 'union', names, run),
  intersection_for: (statement, names, run) => compileFor(statement, 'intersection', names, run),
  let: compileLet,
  assign: compileLet, // its old name
  assert: compileChecked,
  echo: compileChecked,
  children: compileChildren,
  child: compileChildren, // its old name, which gives the first child by default
};

/** An intersection takes all shapes of all rounds by themselves. */
function compileFor(
  { args, children, at }: Instantiation,
  kind: 'union' | 'intersection',
  names: Names,
  run: Run,
): Maker {
  const loop = compileLoop({ bindings: args, at }, names, run);
  // The block gets a level of names below the loop's variables, matched by the scope that
  // `body.open` makes in each round.
  const body = run.compileBlock(children, new Names(loop.names));
  return (scope) => {
    const shapes: Shape[] = [];
    loop.run(scope, (inner) => {
      // Shapes are added one by one, not combined per round: two rounds of two shapes give an
      // intersection of four.
      shapes.push(...body.makeAll(body.open(inner, inner.dynamics, inner.call)));
    });
    return run.shapes.combined(kind, keepOneDimension(shapes, run, at));
  };
}

function compileLet({ args, children, at }: Instantiation, names: Names, run: Run): Maker {
  const inner = compileBindings(args, names, run);
  const body = run.compileBlock(children, new Names(inner.names));
  return (scope) => {
    const bound = inner.bind(scope);
    const made = body.makeAll(body.open(bound, bound.dynamics, bound.call));
    return run.shapes.combined('union', keepOneDimension(made, run, at));
  };
}

function compileChecked(
  { name, args, children, at }: Instantiation,
  names: Names,
  run: Run,
): Maker {
  const check = compileCheck(
    name as 'assert' | 'echo',
    args as readonly Argument[],
    at,
    names,
    run,
  );
  const body = run.compileBlock(children, new Names(names));
  return (scope) => {
    check(scope);
    // A check that stands alone, as in `echo(1);`, gives no shape at all instead of a combination
    // of nothing.
    if (body.count === 0) return undefined;
    const made = body.makeAll(body.open(scope, scope.dynamics, scope.call));
    return run.shapes.combined('union', keepOneDimension(made, run, at));
  };
}

/** `children()`, `children(1)`, `children([0, 2])` or `children([1 : 3])`. */
function compileChildren({ name, args, at }: Instantiation, names: Names, run: Run): Maker {
  const which = compileArguments(args, at, names, run).list.find(
    ({ name: given }) => given === undefined || given === 'index',
  );
  return (scope) => {
    const { call } = scope;
    // Outside a module there are no children to show.
    if (call === undefined) return undefined;
    // `children()` leaves this undefined and means all of them, `child()` means the first. An
    // argument that is given but undefined must not pass for "all", so it is caught below.
    const wanted = which ? which.value(scope) : name === 'child' ? 0 : undefined;
    if (which && wanted === undefined) {
      run.report.warn('Which child is wanted is undefined.', at);
      return undefined;
    }
    // Children see the variables of their own place but the special ones of the module that shows
    // them. With `call.scope.call`, a `children()` among them means the children of the module
    // around that place, not this block again.
    const inner = call.children.open(call.scope, scope.dynamics, call.scope.call);
    const indices = wanted === undefined ? undefined : indicesIn(wanted);
    const known = indices?.filter((index) => isThere(call, index));
    // Where a single one isn't there, an intersection goes on without it.
    if (typeof wanted === 'number' && known?.length === 0) return undefined;
    // No list of indices means all children, an empty list means none.
    const made = known
      ? known.flatMap((index) => call.children.make(index, inner) ?? [])
      : call.children.makeAll(inner);
    return run.shapes.combined('union', keepOneDimension(made, run, at));
  };

  function isThere({ children }: ModuleCall, index: number): boolean {
    if (index >= 0 && index < children.count) return true;
    run.report.warn(`There is no child ${index}: there are ${children.count}.`, at);
    return false;
  }
}

function indicesIn(wanted: Value): number[] {
  // `children(1.7)` gives child 1. A number that is NaN stays so and is refused by `isThere`,
  // since no comparison with it holds.
  if (typeof wanted === 'number') return [Math.trunc(wanted)];
  // Lists may be nested: `[0, [2]]` gives 0 and 2, in that order and with any repeats.
  if (isList(wanted)) return wanted.flatMap(indicesIn);
  // Other kinds of value, and ranges of more than 100,000 steps, give no index and so no child.
  if (!(wanted instanceof NumberRange) || wanted.length > 100_000) return [];
  return Array.from({ length: wanted.length }, (_, index) => Math.trunc(wanted.at(index)));
}
