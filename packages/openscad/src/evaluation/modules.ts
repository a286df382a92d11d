/*
 * Turns the instantiation of a module into a maker, a closure that builds a shape from the
 * caller's scope. The name is resolved once, while compiling: control modules first, then modules
 * of the surrounding levels from the inside out, those of used files, and built-in ones last. A
 * model can therefore replace a built-in module but not a control module. At each call the
 * arguments are evaluated in the caller's scope, then either the model's body runs in a new scope
 * or the built-in `make` does its work.
 */
import type { Instantiation, ModuleDefinition } from '../language/syntax.ts';
import { builtInModules } from '../modules/built-in-modules.ts';
import type { BuiltInModule } from '../modules/module-request.ts';
import type { Value } from '../values/values.ts';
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
import { controlModules } from './control-modules.ts';
import type { Run } from './run.ts';
import { callEntry, findSpecial, Names, outerScope, Scope, type UsedFile } from './scope.ts';
import type { Block, Maker } from './statements.ts';
import { keepOneDimension } from './one-dimension.ts';

/** A module that a model defines. It is compiled at its first call, since libraries have thousands. */
export class ModelModule {
  readonly definition: ModuleDefinition;
  /**
   * The names around the definition, not around a call, so the body sees the variables of the
   * place where it was written.
   */
  readonly #outer: Names;
  readonly #run: Run;
  #code: { parameters: CompiledParameters; body: Block } | undefined;

  constructor(definition: ModuleDefinition, outer: Names, run: Run) {
    this.definition = definition;
    this.#outer = outer;
    this.#run = run;
  }

  /**
   * Parameters and body share one level of names, and so one scope per call. Compiling late also
   * lets a module call itself: its body only refers to this object and doesn't ask for `code`
   * until it runs.
   */
  get code() {
    if (this.#code === undefined) {
      const names = new Names(this.#outer);
      const parameters = compileParameters(this.definition.parameters, names, this.#run);
      this.#code = { parameters, body: this.#run.compileBlock(this.definition.body, names) };
    }
    return this.#code;
  }
}

/** `name(…) children`, which may be a module of the model or one of the language. */
export function compileInstantiation(statement: Instantiation, names: Names, run: Run): Maker {
  const { name, at } = statement;
  // Only own keys count, since a plain object would also answer to names like `toString`.
  if (Object.hasOwn(controlModules, name)) return controlModules[name]!(statement, names, run);
  const site: CallSite = {
    args: compileArguments(statement.args, at, names, run),
    children: run.compileBlock(statement.children, new Names(names)),
    isBare: statement.isBare,
    run,
  };
  let depth = 0;
  let root = names;
  for (let level: Names | undefined = names; level !== undefined; level = level.parent) {
    // The number of scopes to climb from the caller to the one where the module is defined, which
    // becomes the outer scope of its body.
    const home = depth;
    const known = level.modules.get(name);
    if (known) return compileModelCall(known, (scope) => outerScope(scope, home), site);
    root = level;
    depth += 1;
  }
  // `root` is now the outermost level. The first used file with the name wins, and its module runs
  // in the scope of that file, not of the caller.
  for (const file of root.used) {
    const known = file.names.modules.get(name);
    if (known) return compileModelCall(known, () => file.scope(), site, file);
  }
  if (Object.hasOwn(builtInModules, name)) {
    return compileBuiltInCall(name, builtInModules[name]!, site);
  }
  // The warning is given when the call runs, so an unknown module in a branch that isn't taken
  // goes unnoticed.
  return () => {
    run.report.warn(`The module "${name}" is unknown.`, at);
    return undefined;
  };
}

interface CallSite {
  readonly args: CompiledArguments;
  readonly children: Block;
  readonly isBare: boolean;
  readonly run: Run;
}

function compileModelCall(
  called: ModelModule,
  homeOf: (scope: Scope) => Scope,
  { args, children, run }: CallSite,
  file?: UsedFile,
): Maker {
  const { name } = called.definition;
  const { report } = run;
  const isInEntry = run.files.isInEntry(args.at);
  let matching: Matching | undefined;
  return (caller) => {
    const { entryCall } = report;
    // While the body runs, this names the innermost call written in the entry file. Calls from
    // other files leave it alone, and the former value returns after the body.
    if (isInEntry) report.entryCall = args.at;
    const { parameters, body } = called.code;
    run.lastCall = args.at;
    // Matching depends only on the call site and the parameters, so it is done at the first call
    // and kept. The values are still evaluated at every call.
    matching ??= matchArguments(args, parameters.names, report);
    const dynamics = file ? file.dynamicsFor(caller) : caller.dynamics;
    // This entry is what `$parent_modules` counts and `parent_module` reads. Built-in modules add
    // none.
    const outer = { name: callEntry, value: name, outer: dynamics };
    const scope = new Scope(
      homeOf(caller),
      body.names.variables.size,
      withSpecialArguments(args, caller, outer),
      { children, scope: caller },
    );
    // The order matters: the body's variables may be calculated from parameters, and its shapes
    // from both.
    fillParameters(scope, matching, parameters, caller, dynamics);
    body.assign(scope);
    const shapes = keepOneDimension(body.makeAll(scope), run, args.at);
    report.entryCall = entryCall;
    return run.shapes.module(run.shapes.combined('union', shapes), name, args.at);
  };
}

/** These change no shape behind a semicolon, and libraries write `union();` where there is to be none. */
const joiningModules = new Set(['union', 'group', 'render']);

function compileBuiltInCall(
  name: string,
  { parameters, unnamed, make }: BuiltInModule,
  { args, children, isBare, run }: CallSite,
): Maker {
  let matching: Matching | undefined;
  return (caller) => {
    matching ??= matchArguments(args, parameters, run.report, unnamed);
    const dynamics = withSpecialArguments(args, caller);
    const values: Record<string, Value> = {};
    for (const [index, parameter] of parameters.entries()) {
      const value = matching[index]?.(caller);
      // An argument whose value is undefined is left out, just like one that wasn't given.
      if (value !== undefined) values[parameter] = value;
    }
    let takesChildren = false;
    const shape = make({
      values,
      children() {
        takesChildren = true;
        // Children run in the caller's scope with the special arguments of this call added, so a
        // `$fn` given here reaches them. Passing on `caller.call` keeps `$children` in them bound
        // to the module they are written in.
        const scope = children.open(caller, dynamics, caller.call);
        return keepOneDimension(children.makeAll(scope), run, args.at);
      },
      special: (name) => findSpecial(dynamics, caller, name)?.value,
      warn: (message) => run.report.warn(`${name}(): ${message}`, args.at),
      run,
      at: args.at,
      entryCall: run.report.entryCall,
    });
    // `takesChildren` is known only after `make` has run, since a module asks for its children by
    // calling `children()`. With `cube(1) sphere(2);` nobody asks, so the sphere would vanish
    // without a word.
    if (!takesChildren && shape !== undefined && children.count > 0) {
      run.report.warn(
        `${name}() takes no children. Is there a semicolon missing behind it?`,
        args.at,
      );
    }
    if (isBare && takesChildren && !joiningModules.has(name)) {
      run.report.warn(`${name}() has no shape behind it. Is there a semicolon too many?`, args.at);
    }
    // A part that can't be made is missing where it stands: what is cut from it doesn't take its place.
    return shape ?? run.shapes.combined('union', []);
  };
}
