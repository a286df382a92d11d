/*
 * Turns the function calls of a model into closures that run them. A name is looked up once, while
 * compiling: outwards through the enclosing names, then in the files that the outermost level
 * uses, then among the built-in functions, while variables further in are tried first at run time.
 * Calls of the model's own functions all end in `callFunction`, which opens a scope, fills the
 * parameters and runs the body. A call that is a body's last step only leaves its body and scope
 * in the shared `tailCall`, and the loop of the `callFunction` that ran the body takes them from
 * there at once.
 */
import { ModelFault } from '../language/model-fault.ts';
import type { Argument, CallExpression, FunctionExpression } from '../language/syntax.ts';
import { FunctionValue, kindOf, type Value } from '../values/values.ts';
import {
  compileArguments,
  compileParameters,
  fillParameters,
  matchArguments,
  withSpecialArguments,
  type CompiledArguments,
  type CompiledParameters,
  type Matching,
} from './arguments.ts';
import type { Compiled } from './expressions.ts';
import { builtInFunctions } from './functions.ts';
import { printFunction } from './print-function.ts';
import type { Run } from './run.ts';
import { findSpecial, Names, outerScope, Scope } from './scope.ts';

/**
 * Tail calls take no stack, so `function f(n) = f(n + 1)` would never overflow it and has to be
 * stopped by counting.
 */
const MOST_TAIL_CALLS = 1_000_000;

/** A function as a value, with what it sees from the place where it stands. */
export class Closure extends FunctionValue {
  readonly called: ModelFunction;
  readonly scope: Scope;

  constructor(called: ModelFunction, scope: Scope) {
    super();
    this.called = called;
    this.scope = scope;
  }

  get text(): string {
    return printFunction(this.called.definition);
  }
}

/** A function that a model defines. It is compiled at its first call, since libraries have thousands. */
export class ModelFunction {
  readonly definition: FunctionExpression;
  readonly #outer: Names;
  readonly #run: Run;
  #code: { parameters: CompiledParameters; body: Compiled; size: number } | undefined;

  constructor(definition: FunctionExpression, outer: Names, run: Run) {
    this.definition = definition;
    this.#outer = outer;
    this.#run = run;
  }

  get code() {
    if (this.#code === undefined) {
      const names = new Names(this.#outer);
      const parameters = compileParameters(this.definition.parameters, names, this.#run);
      // `true` tells that the function returns this value, so a call in last place is compiled
      // with `isReturned` and becomes a tail call.
      const body = this.#run.compileExpression(this.definition.body, names, true);
      this.#code = { parameters, body, size: names.variables.size };
    }
    return this.#code;
  }
}

/**
 * What a body gives whose last step is a call. `callFunction` then makes that call, so that models may recurse as
 * often as they like without filling the stack.
 */
const tailCall: { body: Compiled; scope: Scope } = {
  // Both fields are set before this object is returned. The loop in `callFunction` knows it by
  // identity, and reads both fields before the next body runs, so one object is enough for nested
  // calls too.
  body: () => undefined,
  scope: new Scope(undefined, 0, undefined, undefined),
};

interface CallSite {
  readonly args: CompiledArguments;
  readonly run: Run;
  readonly isInEntry: boolean;
  /** The calling function returns what this call gives. */
  readonly isReturned: boolean;
}

export function compileCall(
  { callee, args, at }: CallExpression,
  names: Names,
  run: Run,
  isReturned: boolean,
): Compiled {
  // A bare name given to `is_undef` is marked as asked for, so that `is_undef(nothing)` is true
  // without a warning about an unknown variable.
  const given = callee.kind === 'name' && callee.name === 'is_undef' ? args.map(asked) : args;
  const site: CallSite = {
    args: compileArguments(given, at, names, run),
    run,
    isInEntry: run.files.isInEntry(at),
    isReturned,
  };
  if (callee.kind === 'name') return compileNamedCall(callee.name, names, site);
  return compileValueCall(run.compileExpression(callee, names), site, (value) => {
    run.report.warn(`A value of the kind ${kindOf(value)} can't be called.`, at);
    return undefined;
  });
}

function asked(argument: Argument): Argument {
  const { value } = argument;
  return value.kind === 'name' ? { ...argument, value: { ...value, isAsked: true } } : argument;
}

/** The innermost function of that name is called, or the innermost variable that holds one. */
function compileNamedCall(name: string, names: Names, site: CallSite): Compiled {
  const variables: Compiled[] = [];
  const call = compileDefinedCall(name, names, site, variables);
  if (name.startsWith('$')) {
    variables.push((scope) => findSpecial(scope.dynamics, scope, name)?.value);
  }
  // Wraps from the last variable to the first, so the innermost is asked first. With two variables
  // the order is the first, then the second, then the function. A special variable was added last
  // and so comes just before the function.
  return variables.reduceRight<Compiled>(
    (otherwise, variable) => compileValueCall(variable, site, (_value, scope) => otherwise(scope)),
    call,
  );
}

/** Also gives the variables of that name that are further in than the function. */
function compileDefinedCall(
  name: string,
  names: Names,
  site: CallSite,
  variables: Compiled[],
): Compiled {
  let depth = 0;
  let root = names;
  for (let level: Names | undefined = names; level !== undefined; level = level.parent) {
    // A copy for the closures below: they run after the loop, when `depth` has moved on.
    const home = depth;
    const known = level.functions.get(name);
    if (known) return compileModelCall(known, (scope) => outerScope(scope, home), site);
    const slot = level.variables.get(name);
    if (slot !== undefined) {
      variables.push((scope) => {
        const value = outerScope(scope, home).values[slot];
        // A slot may hold a symbol, which is no value of the model. As `undefined` it lets the
        // search go on to the next candidate.
        return typeof value === 'symbol' ? undefined : value;
      });
    }
    root = level;
    depth += 1;
  }
  for (const file of root.used) {
    const known = file.names.functions.get(name);
    if (known) return compileModelCall(known, () => file.scope(), site);
  }
  return compileBuiltInCall(name, site);
}

function compileModelCall(
  called: ModelFunction,
  homeOf: (scope: Scope) => Scope,
  site: CallSite,
): Compiled {
  let matching: Matching | undefined; // found at the first call: the function may call itself
  return (scope) => {
    matching ??= matchArguments(site.args, called.code.parameters.names, site.run.report);
    return callFunction(called, homeOf(scope), scope, matching, site);
  };
}

/** Calls what a value holds, or does something else where that is no function. */
function compileValueCall(
  target: Compiled,
  site: CallSite,
  otherwise: (value: Value, scope: Scope) => Value,
): Compiled {
  let last: { called: ModelFunction; matching: Matching } | undefined; // mostly the same each time
  return (scope) => {
    const value = target(scope);
    if (!(value instanceof Closure)) return otherwise(value, scope);
    const { called, scope: home } = value;
    // Compares the function and not the closure: matching needs the parameter names alone, so
    // closures of one function with different scopes share it.
    if (last?.called !== called) {
      const { names } = called.code.parameters;
      last = { called, matching: matchArguments(site.args, names, site.run.report) };
    }
    return callFunction(called, home, scope, last.matching, site);
  };
}

/** One function rather than several: each call of a model that recurses costs the stack its frames. */
function callFunction(
  called: ModelFunction,
  home: Scope,
  caller: Scope,
  matching: Matching,
  site: CallSite,
): Value {
  const { code } = called;
  const { run } = site;
  const { report } = run;
  const { entryCall } = report;
  // Only calls written in the entry move this, so a fault deep in a library is told where the
  // entry called it.
  if (site.isInEntry) report.entryCall = site.args.at;
  // Ordinary variables are looked up from where the function stands, special ones from whoever
  // calls.
  const scope = new Scope(home, code.size, withSpecialArguments(site.args, caller), home.call);
  fillParameters(scope, matching, code.parameters, caller);
  run.step();
  run.lastCall = site.args.at;
  // `entryCall` isn't put back on this path. The `callFunction` that runs the loop saved its own
  // and restores that.
  if (site.isReturned) {
    tailCall.body = code.body;
    tailCall.scope = scope;
    return tailCall as never;
  }
  let result: unknown = code.body(scope);
  // For `sum(2)` of a function that adds up by tail calls, the body leaves `sum(1)`, round 0 runs
  // it and leaves `sum(0)`, and round 1 gives the number. Each round reuses this one frame.
  for (let calls = 0; result === tailCall; calls += 1) {
    if (calls === MOST_TAIL_CALLS) {
      throw new ModelFault('This function never ends.', site.args.at);
    }
    result = tailCall.body(tailCall.scope);
  }
  // Not done when a body throws: the report still needs the call to place the fault, and
  // `runEntry` clears it afterwards.
  report.entryCall = entryCall;
  return result as Value;
}

function compileBuiltInCall(name: string, { args, run }: CallSite): Compiled {
  const { at } = args;
  // Without `hasOwn`, a name such as `toString` would be found on the object's prototype.
  const call = Object.hasOwn(builtInFunctions, name) ? builtInFunctions[name] : undefined;
  if (call === undefined) {
    // The warning waits until the call runs, so an unknown function in a branch that isn't taken
    // goes untold.
    return () => {
      run.report.warn(`The function "${name}" is unknown.`, at);
      return undefined;
    };
  }
  const warn = (message: string) => run.report.warn(`${name}(): ${message}`, at);
  return (scope) => {
    const values = args.list.map(({ value }) => value(scope));
    return call(values, {
      warn,
      dynamics: scope.dynamics,
      named: (wanted) => values[args.list.findIndex(({ name }) => name === wanted)],
      fill: (parameters) => {
        // The values are computed already. Wrapping them as functions lets `matchArguments` take
        // them like compiled arguments, without running any expression twice.
        const given = args.list.map((argument, index) => ({
          ...argument,
          value: () => values[index],
        }));
        const matching = matchArguments({ ...args, list: given }, parameters, run.report);
        // This `at` is the index of the parameter and hides the position of the call. A parameter
        // without an argument gives `undefined`.
        return Object.fromEntries(parameters.map((name, at) => [name, matching[at]?.(scope)]));
      },
      fonts: run.fonts,
      readFile: (path) => run.files.data(path, at),
      chance: () => run.chance.sequenceAt(at),
    });
  };
}
