/*
 * Compiles the syntax tree of an expression into nested closures that take a scope and return a
 * value. Operators and the possible places of ordinary variables are settled while compiling, so a
 * running closure only reads slots and computes. `names` tells the recursion which variables
 * surround the expression, and `isReturned` whether its value is handed back unchanged. Warnings
 * are reported while the closures run. An unknown name or an unfit index gives undefined and the
 * model goes on, while a failed `assert` throws.
 */
import { ModelFault } from '../language/model-fault.ts';
import type { Argument, Expression, Position } from '../language/syntax.ts';
import { operationOf, signOperationOf } from '../values/operators.ts';
import {
  charactersOf,
  isList,
  isTrue,
  NumberRange,
  ObjectValue,
  quoteValue,
  type Value,
} from '../values/values.ts';
import { compileArguments } from './arguments.ts';
import { compileBindings } from './bindings.ts';
import { Closure, compileCall, ModelFunction } from './calls.ts';
import { compileElements } from './elements.ts';
import type { Run } from './run.ts';
import { callEntry, findSpecial, Names, outerScope, Scope, unset, type Dynamics } from './scope.ts';

/** An expression, ready to run. */
export type Compiled = (scope: Scope) => Value;

/**
 * Turns an expression into a closure, which runs several times faster than a walk over the syntax. An expression
 * whose value a function returns as it is may be a tail call (see `callFunction`).
 */
export function compileExpression(
  expression: Expression,
  names: Names,
  run: Run,
  isReturned = false,
): Compiled {
  // This drops `isReturned` on purpose: an operand's value is still worked on afterwards, so a
  // call in it can't be a tail call.
  const compile = (inner: Expression) => compileExpression(inner, names, run);
  switch (expression.kind) {
    case 'literal': {
      const { value } = expression;
      return () => value;
    }
    case 'name':
      return compileVariable(expression, names, run);
    case 'unary': {
      const { operator, at } = expression;
      const operand = compile(expression.operand);
      const operation = signOperationOf(operator, (message) => run.report.warn(message, at));
      return (scope) => operation(operand(scope));
    }
    case 'binary': {
      const { operator, at } = expression;
      const left = compile(expression.left);
      const right = compile(expression.right);
      // `&&` and `||` stay out of `operationOf` because the right side must not run once the left
      // one decides. The result is what `isTrue` gives, not the operand itself.
      if (operator === '&&') return (scope) => isTrue(left(scope)) && isTrue(right(scope));
      if (operator === '||') return (scope) => isTrue(left(scope)) || isTrue(right(scope));
      const operation = operationOf(operator, (message) => run.report.warn(message, at));
      return (scope) => operation(left(scope), right(scope));
    }
    case 'conditional': {
      const test = compile(expression.test);
      // Either branch gives the value of the whole, so both inherit `isReturned`. The test
      // doesn't, since its value is only looked at.
      const whenTrue = compileExpression(expression.whenTrue, names, run, isReturned);
      const whenFalse = compileExpression(expression.whenFalse, names, run, isReturned);
      return (scope) => (isTrue(test(scope)) ? whenTrue(scope) : whenFalse(scope));
    }
    case 'list':
      return compileElements(expression.elements, names, run);
    case 'range': {
      const begin = compile(expression.begin);
      const step = compile(expression.step ?? one);
      const end = compile(expression.end);
      const isEmpty = isWrittenEmpty(expression);
      return (scope) => {
        // Emptiness is settled while compiling, but the warning waits for the range to run. One in
        // a branch that isn't taken stays silent.
        if (isEmpty) run.report.warn('This range ends before it begins.', expression.at);
        return rangeOf(begin(scope), step(scope), end(scope));
      };
    }
    case 'index': {
      const of = compile(expression.of);
      const index = compile(expression.index);
      return (scope) => itemOf(of(scope), index(scope));
    }
    case 'member': {
      const of = compile(expression.of);
      const { name } = expression;
      return (scope) => memberOf(of(scope), name);
    }
    case 'call':
      return compileCall(expression, names, run, isReturned);
    case 'function': {
      const definition = new ModelFunction(expression, names, run);
      // The definition is made once, and each evaluation pairs it with the current scope. The
      // function thus sees the variables of the place where it was written.
      return (scope) => new Closure(definition, scope);
    }
    case 'let': {
      const inner = compileBindings(expression.bindings, names, run);
      // The body must be compiled with `inner.names` and run with the scope from `inner.bind`:
      // depths and slots counted in the one are looked up in the other.
      const body = compileExpression(expression.body, inner.names, run, isReturned);
      return (scope) => body(inner.bind(scope));
    }
    case 'assert':
    case 'echo': {
      const check = compileCheck(expression.kind, expression.args, expression.at, names, run);
      const body = expression.body && compileExpression(expression.body, names, run, isReturned);
      return (scope) => {
        // The check comes before the body, so a failed assertion keeps the body from running.
        // Without a body the value is undefined.
        check(scope);
        return body?.(scope);
      };
    }
  }
}

function compileVariable(
  { name, at, isAsked }: Extract<Expression, { kind: 'name' }>,
  names: Names,
  run: Run,
): Compiled {
  const reportUnknown = () => {
    if (!isAsked) run.report.warn(`The variable "${name}" is unknown.`, at);
  };
  if (name === '$children') return compileChildCount(reportUnknown);
  if (name === '$parent_modules') return ({ dynamics }) => countCalls(dynamics);
  if (name.startsWith('$')) {
    // Special variables are searched by name at run time, since their value depends on who is
    // calling. `found` is an entry rather than a value, so one that was set to undefined gives no
    // warning, unlike one that is missing.
    return (scope) => {
      const found = findSpecial(scope.dynamics, scope, name);
      if (found === undefined) reportUnknown();
      return found?.value;
    };
  }
  // With `x` in slot 2 of the innermost level and slot 0 two levels further out, the places are
  // (0, 2) and (2, 0). As long as the inner one is unset, the outer one is read.
  const places = placesOf(name, names);
  return (scope) => {
    for (const { depth, slot } of places) {
      const value = outerScope(scope, depth).values[slot];
      // `unset` is not undefined: a variable that was given undefined still hides the outer ones.
      if (value !== unset) return value;
    }
    // This comes after all places, so a model may define a `PI` of its own.
    if (name === 'PI') return Math.PI;
    reportUnknown();
    return undefined;
  };
}

/** Counts the children of the module that the place stands in, whatever is being called. */
function compileChildCount(reportUnknown: () => void): Compiled {
  return ({ call }) => {
    if (call === undefined) reportUnknown();
    return call?.children.count;
  };
}

function countCalls(dynamics: Dynamics | undefined): number {
  let count = 0;
  for (let entry = dynamics; entry !== undefined; entry = entry.outer) {
    // Entries with other names share this chain and are skipped: a call, a special variable and
    // another call count as 2.
    if (entry.name === callEntry) count += 1;
  }
  return count;
}

/** Where a variable may be kept, from the inside out. */
function placesOf(name: string, names: Names): { depth: number; slot: number }[] {
  const places = [];
  let depth = 0;
  for (let level: Names | undefined = names; level !== undefined; level = level.parent) {
    const slot = level.variables.get(name);
    if (slot !== undefined) places.push({ depth, slot });
    // Levels without the name count too, because `outerScope` climbs by scopes, whether they hold
    // the variable or not.
    depth += 1;
  }
  return places;
}

/** What `assert` and `echo` do, before an expression as well as by themselves. */
export function compileCheck(
  kind: 'assert' | 'echo',
  args: readonly Argument[],
  at: Position,
  names: Names,
  run: Run,
): (scope: Scope) => void {
  const { list } = compileArguments(args, at, names, run);
  if (kind === 'echo') {
    return (scope) => {
      const texts = list.map(({ name, value }) => {
        const text = quoteValue(value(scope));
        return name === undefined ? text : `${name} = ${text}`;
      });
      run.report.echo(texts.join(', '));
    };
  }
  // An argument with the right name wins over its place, so `assert(x > 0, "low")` works as well
  // as one with both names written.
  const condition = list.find(({ name }) => name === 'condition') ?? list[0];
  const message = list.find(({ name }) => name === 'message') ?? list[1];
  return (scope) => {
    // An assertion without arguments passes. The message is evaluated only after a failure, so its
    // own warnings and cost don't arise before.
    if (condition === undefined || isTrue(condition.value(scope))) return;
    const reason = message === undefined ? '' : `: ${unquoted(message.value(scope))}`;
    throw new ModelFault(`The assertion failed${reason || '.'}`, at);
  };
}

function unquoted(value: Value): string {
  return typeof value === 'string' ? value : quoteValue(value);
}

/** Whether its numbers are written so. Where a model calculates such a range, it often means that nothing is to be done. */
function isWrittenEmpty({ begin, step, end }: Extract<Expression, { kind: 'range' }>): boolean {
  // A step that isn't a written number becomes 0 and so prevents the warning. `[5:1]` is empty by
  // its writing, but `[5:-1:1]` counts down and `[5:n:1]` can't be judged here.
  const [from, by = 0, to] = [begin, step ?? one, end].map(writtenNumber);
  return from !== undefined && to !== undefined && from > to && by > 0;
}

const one: Expression = { kind: 'literal', value: 1 };

function writtenNumber(expression: Expression | undefined): number | undefined {
  // A negative number is written as a minus before a literal, so signs are unwrapped one by one:
  // `-5` gives -5 and `--5` gives 5. A sum such as `1 + 2` counts as calculated.
  if (expression?.kind === 'unary' && expression.operator === '-') {
    const operand = writtenNumber(expression.operand);
    return operand === undefined ? undefined : -operand;
  }
  const isNumber = expression?.kind === 'literal' && typeof expression.value === 'number';
  return isNumber ? (expression.value as number) : undefined;
}

function rangeOf(begin: Value, step: Value, end: Value): Value {
  return typeof begin === 'number' && typeof step === 'number' && typeof end === 'number'
    ? new NumberRange(begin, step, end)
    : undefined;
}

function itemOf(value: Value, index: Value): Value {
  if (value instanceof ObjectValue && typeof index === 'string') return value.members.get(index);
  if (typeof index !== 'number') return undefined;
  // Fractions are cut towards zero: 1.9 reads item 1 and -0.5 reads item 0. A place outside, such
  // as -1, gives undefined without a warning.
  const place = Math.trunc(index);
  if (isList(value)) return value[place];
  if (typeof value === 'string') return charactersOf(value)[place];
  // A range is indexed by its three numbers, not by its items: `[0:2:10][1]` is the step, 2.
  if (value instanceof NumberRange) return [value.begin, value.step, value.end][place];
  return undefined;
}

const memberPlaces: Readonly<Record<string, number>> = { x: 0, y: 1, z: 2, w: 3 };

function memberOf(value: Value, name: string): Value {
  if (value instanceof NumberRange) {
    return { begin: value.begin, step: value.step, end: value.end }[name];
  }
  if (value instanceof ObjectValue) return value.members.get(name);
  // A name such as `q` has no place and becomes -1, which no list holds, so the result is
  // undefined. `v.y` reads `v[1]`.
  return isList(value) ? value[memberPlaces[name] ?? -1] : undefined;
}
