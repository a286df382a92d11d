import type { Argument, Parameter, Position } from '../language/syntax.ts';
import type { Value } from '../values/values.ts';
import type { Compiled } from './expressions.ts';
import type { Run } from './run.ts';
import type { Dynamics, Names, Scope } from './scope.ts';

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

/** Named arguments take their parameters, and the others follow in order. */
export function matchArguments(
  { list, special }: CompiledArguments,
  parameters: readonly string[],
  report: Run['report'],
): Matching {
  const matching: (Compiled | undefined)[] = parameters.map(() => undefined);
  for (const { name, value } of special) {
    const index = parameters.indexOf(name!);
    if (index !== -1) matching[index] = value;
  }
  for (const { name, value, at } of list) {
    if (name === undefined) continue;
    const index = parameters.indexOf(name);
    if (index === -1) report.warn(`There is no parameter "${name}" here.`, at);
    else matching[index] = value;
  }
  let next = 0;
  for (const { name, value, at } of list) {
    if (name !== undefined) continue;
    while (matching[next] !== undefined) next += 1;
    if (next >= parameters.length) {
      report.warn('There are more arguments than parameters.', at);
      break;
    }
    matching[next] = value;
  }
  return matching;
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
}

/** Adds the parameters to the names of what is called. What they are at first is found where that is defined. */
export function compileParameters(
  parameters: readonly Parameter[],
  inner: Names,
  run: Run,
): CompiledParameters {
  const outer = inner.parent!;
  return {
    names: parameters.map(({ name }) => name),
    slots: parameters.map(({ name }) => inner.add(name)),
    initial: parameters.map(({ initial }) => initial && run.compileExpression(initial, outer)),
  };
}

/** Gives the parameters their values in the new scope of what is called. */
export function fillParameters(
  target: Scope,
  matching: Matching,
  { names, slots, initial }: CompiledParameters,
  caller: Scope,
): void {
  for (let index = 0; index < names.length; index += 1) {
    const value = valueOf(matching[index], initial[index], caller, target.parent!);
    target.values[slots[index]!] = value;
    if (names[index]!.startsWith('$')) {
      target.dynamics = { name: names[index]!, value, outer: target.dynamics };
    }
  }
}

function valueOf(
  given: Compiled | undefined,
  initial: Compiled | undefined,
  caller: Scope,
  definition: Scope,
): Value {
  if (given !== undefined) return given(caller);
  return initial === undefined ? undefined : initial(definition);
}
