/*
 * Compiles what stands in the brackets of a list, and the loop that lists and the `for` modules
 * share. Unless a list has plain values only, its parts become functions that append to an array
 * they are handed, so a condition may add nothing and a loop many values. `forEachItem` decides
 * for both `each` and `for` what a value consists of. The levels of names made while compiling
 * have to match the scopes made while running, one for one, because variables are found by
 * counting levels outwards.
 */
import type { Element, Position } from '../language/syntax.ts';
import {
  charactersOf,
  isList,
  isTrue,
  NumberRange,
  ObjectValue,
  type Value,
} from '../values/values.ts';
import { compileBindings, withoutRepeated } from './bindings.ts';
import type { Compiled } from './expressions.ts';
import { MOST_STEPS, type Run } from './run.ts';
import { Names, Scope, setVariable } from './scope.ts';

/** Adds what a part of a list gives. */
type Collect = (scope: Scope, into: Value[]) => void;

export function compileElements(elements: readonly Element[], names: Names, run: Run): Compiled {
  // Plain values give exactly one item each, so no collecting is needed. An empty list passes this
  // test too and gives a new empty array at each run.
  if (elements.every((element) => element.kind === 'value')) {
    const items = elements.map(({ value }) => run.compileExpression(value, names));
    return (scope) => items.map((item) => item(scope));
  }
  const parts = elements.map((element) => compileElement(element, names, run));
  return (scope) => {
    const list: Value[] = [];
    for (const collect of parts) collect(scope, list);
    return list;
  };
}

function compileElement(element: Element, names: Names, run: Run): Collect {
  switch (element.kind) {
    case 'value': {
      const value = run.compileExpression(element.value, names);
      return (scope, into) => void into.push(value(scope));
    }
    case 'each':
      return compileEach(element, names, run);
    case 'if': {
      const test = run.compileExpression(element.test, names);
      const whenTrue = compileElement(element.whenTrue, names, run);
      const whenFalse = element.whenFalse && compileElement(element.whenFalse, names, run);
      return (scope, into) => {
        if (isTrue(test(scope))) whenTrue(scope, into);
        else whenFalse?.(scope, into);
      };
    }
    case 'let': {
      const inner = compileBindings(element.bindings, names, run);
      const body = compileElement(element.body, inner.names, run);
      return (scope, into) => body(inner.bind(scope), into);
    }
    case 'for': {
      const loop = compileLoop(element, names, run);
      const body = compileElement(element.body, loop.names, run);
      return (scope, into) => loop.run(scope, (inner) => body(inner, into));
    }
    case 'loop':
      return compileCountingLoop(element, names, run);
  }
}

function compileEach(
  { body, at }: Extract<Element, { kind: 'each' }>,
  names: Names,
  run: Run,
): Collect {
  const collect = compileElement(body, names, run);
  return (scope, into) => {
    // The body may add several values, and each of them is to be taken apart, so they are gathered
    // here before their items go to `into`.
    const values: Value[] = [];
    collect(scope, values);
    for (const value of values) forEachItem(value, run, at, (item) => void into.push(item));
  };
}

export interface Loop {
  /**
   * What the body has to be compiled with, so that it fits the scope that `run` hands it.
   */
  readonly names: Names;
  run(scope: Scope, body: (scope: Scope) => void): void;
}

/** `for (i = …, j = …)`: the last variable changes fastest, and its values may depend on those before it. */
export function compileLoop(
  { bindings, at }: Pick<Extract<Element, { kind: 'for' }>, 'bindings' | 'at'>,
  names: Names,
  run: Run,
): Loop {
  let inner = names;
  const levels = bindings.map(({ name = '', value }) => {
    // Compiled before its own name is added: in `for (i = [0:2], j = [0:i])` the second range sees
    // `i`, while `i = i` would mean the one outside.
    const values = run.compileExpression(value, inner);
    inner = new Names(inner, [name]);
    return { name, values };
  });
  const runFrom = (level: number, scope: Scope, body: (scope: Scope) => void): void => {
    const { name, values } = levels[level]!;
    forEachItem(values(scope), run, at, (item) => {
      // Counted for each item of each level, so that a loop can be stopped even where the levels
      // inside it are empty.
      run.step();
      // One scope with one slot for each variable, as `new Names(inner, [name])` laid it out.
      const next = new Scope(scope, 1, scope.dynamics, scope.call);
      setVariable(next, name, 0, item);
      // For `i = [0:2], j = "ab"` the body runs six times: 0a, 0b, 1a, 1b, 2a, 2b.
      if (level + 1 === levels.length) body(next);
      else runFrom(level + 1, next, body);
    });
  };
  return {
    names: inner,
    // Without variables the body runs once, in the scope given, since there is no level to start
    // from.
    run: (scope, body) => (levels.length === 0 ? body(scope) : runFrom(0, scope, body)),
  };
}

/** Goes through what can be counted; anything else counts as one item, and `undef` as none. */
function forEachItem(value: Value, run: Run, at: Position, visit: (item: Value) => void): void {
  if (value === undefined) return;
  if (isList(value)) {
    for (const item of value) visit(item);
  } else if (typeof value === 'string') {
    for (const character of charactersOf(value)) visit(character);
  } else if (value instanceof ObjectValue) {
    // An object gives the names of its members, not their values.
    for (const name of value.members.keys()) visit(name);
  } else if (value instanceof NumberRange) {
    const { length } = value;
    // Refused before the first item, so a range that is too long adds nothing instead of a part.
    if (length > MOST_STEPS) {
      run.report.warn(`This range has ${length} steps, more than can be taken.`, at);
      return;
    }
    for (let index = 0; index < length; index += 1) visit(value.at(index));
  } else {
    visit(value);
  }
}

/** `for (i = 0; i < 9; i = i + 1)`: each round has variables of its own, made from those of the last one. */
function compileCountingLoop(
  { initial, test, next: changed, body, at }: Extract<Element, { kind: 'loop' }>,
  names: Names,
  run: Run,
): Collect {
  const start = compileBindings(initial, names, run);
  const next = withoutRepeated(changed, run);
  // Before the rest is compiled: a variable of these may begin as one from outside.
  const slots = next.map(({ name = '' }) => start.names.add(name));
  const condition = run.compileExpression(test, start.names);
  const changes = next.map(({ name = '', value }, index) => ({
    name,
    slot: slots[index]!,
    value: run.compileExpression(value, start.names),
  }));
  const collect = compileElement(body, start.names, run);
  return (scope, into) => {
    let round = start.bind(scope);
    for (let steps = 0; isTrue(condition(round)); steps += 1) {
      run.step();
      // The condition is asked first, so exactly `MOST_STEPS` rounds are still allowed. What was
      // collected until then stays in the list.
      if (steps === MOST_STEPS) {
        run.report.fail('This loop has no end.', at);
        return;
      }
      collect(round, into);
      // Its parent is `scope` and not the last round, so a long loop builds no growing chain of
      // scopes. It starts without slots because the values of the last round are copied in next.
      const following = new Scope(scope, 0, round.dynamics, scope.call);
      following.values.push(...round.values);
      // Changes take effect in turn: with `i = i + 1, j = i` and `i` at 0, both become 1. The
      // round before keeps its values.
      for (const { name, slot, value } of changes) {
        setVariable(following, name, slot, value(following));
      }
      round = following;
    }
  };
}
