import type { Argument, Parameter, Position } from '../language/syntax.ts';
import type { Value } from '../values/values.ts';
import type { Compiled } from './expressions.ts';
import type { Run } from './run.ts';
import { Names, Scope, type Dynamics } from './scope.ts';

/** The arguments of a call, ready to run. */
export interface CompiledArguments {
  readonly list: readonly CompiledArgument[];
  /** The arguments that set special variables for what is called. */
  readonly special: readonly CompiledArgument[];
  readonly at: Position;
}

export interface CompiledArgument {
  readonly name: string | undefined;
  readonly value: Compiled;
  readonly at: Position;
}

export function compileArguments(
  args: readonly Argument[],
  at: Position,
  names: Names,
  run: Run,
): CompiledArguments {
  const compiled = args.map((argument) => ({
    name: argument.name,
    value: run.compileExpression(argument.value, names),
    at: argument.at,
  }));
  const isSpecial = ({ name }: CompiledArgument) => name?.startsWith('$') === true;
  return {
    list: compiled.filter((argument) => !isSpecial(argument)),
    special: compiled.filter(isSpecial),
    at,
  };
}

/** For each parameter the argument that it gets, if any. */
export type Matching = readonly (Compiled | undefined)[];

/**
 * Named arguments take their parameters, also from those before them, and the others follow in order. Of a parameter
 * that is listed twice, the last one gets the named argument. Only the first parameters take unnamed ones.
 */
export function matchArguments(
  { list, special }: CompiledArguments,
  parameters: readonly string[],
  report: Run['report'],
  unnamed = parameters.length,
): Matching {
  const matching: (Compiled | undefined)[] = parameters.map(() => undefined);
  const named = new Set<string | undefined>();
  let next = 0;
  for (const { name, value, at } of [...special, ...list]) {
    if (name !== undefined) {
      named.add(name);
      const index = parameters.lastIndexOf(name);
      if (matching[index]) {
        report.warn(`"${name}" gets two values here.${hintAtBrackets(parameters)}`, at);
      }
      if (index !== -1) matching[index] = value;
      else if (!name.startsWith('$')) report.warn(`There is no parameter "${name}" here.`, at);
      continue;
    }
    while (named.has(parameters[next])) next += 1;
    if (next >= unnamed) {
      report.warn(`There are more arguments than parameters.${hintAtBrackets(parameters)}`, at);
      continue;
    }
    matching[next] = value;
    next += 1;
  }
  return matching;
}

/** For `cube(80, 60, 30)`, which is a cube of 80 mm, and `translate(0, 0, 5)`, which moves nothing. */
function hintAtBrackets(parameters: readonly string[]): string {
  const takesList = parameters[0] === 'size' || parameters.includes('v');
  if (!takesList || parameters.length > 2) return '';
  return ' Numbers that belong together need brackets, as in [80, 60, 30].';
}

/** What the called one sees of special variables. */
export function withSpecialArguments(
  { special }: CompiledArguments,
  scope: Scope,
  outer = scope.dynamics,
): Dynamics | undefined {
  let dynamics = outer;
  for (const { name, value } of special) {
    dynamics = { name: name!, value: value(scope), outer: dynamics };
  }
  return dynamics;
}

/** Parameters with what stands for them when a call leaves them out. */
export interface CompiledParameters {
  readonly names: readonly string[];
  /** Where the scope of the called one keeps each. */
  readonly slots: readonly number[];
  readonly initial: readonly (Compiled | undefined)[];
  /** Its initial value is written there, and needs no scope. */
  readonly isWritten: readonly boolean[];
  /** Listed before: only an argument of its own changes the value that the name has from there. */
  readonly isRepeated: readonly boolean[];
}

/**
 * Adds the parameters to the names of what is called. What they are at first is found where that is defined, but with
 * the special variables of the call.
 */
export function compileParameters(
  parameters: readonly Parameter[],
  inner: Names,
  run: Run,
): CompiledParameters {
  const outer = new Names(inner.parent); // its scope has nothing but the special variables
  const names = parameters.map(({ name }) => name);
  return {
    names,
    slots: parameters.map(({ name }) => inner.add(name)),
    initial: parameters.map(({ initial }) => initial && run.compileExpression(initial, outer)),
    isWritten: parameters.map(({ initial }) => initial?.kind === 'literal'),
    isRepeated: names.map((name, index) => names.indexOf(name) < index),
  };
}

/** Gives the parameters their values in the new scope of what is called. */
export function fillParameters(
  target: Scope,
  matching: Matching,
  { names, slots, initial, isWritten, isRepeated }: CompiledParameters,
  caller: Scope,
  dynamics = caller.dynamics,
): void {
  let definition: Scope | undefined;
  for (let index = 0; index < names.length; index += 1) {
    const given = matching[index];
    if (isRepeated[index] && given === undefined) continue;
    const otherwise = initial[index];
    let value: Value;
    if (given !== undefined) {
      value = given(caller);
    } else if (isWritten[index]) {
      value = otherwise!(caller);
    } else if (otherwise !== undefined) {
      definition ??= new Scope(target.parent, 0, dynamics, target.parent!.call);
      value = otherwise(definition);
    }
    target.values[slots[index]!] = value;
    if (names[index]!.startsWith('$')) {
      target.dynamics = { name: names[index]!, value, outer: target.dynamics };
    }
  }
}
