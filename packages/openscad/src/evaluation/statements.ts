import type { Shape } from '../geometry/shapes.ts';
import type { Position, Statement } from '../language/syntax.ts';
import { isTrue } from '../values/values.ts';
import { ModelFunction } from './calls.ts';
import { compileExpression, type Compiled } from './expressions.ts';
import { compileInstantiation, ModelModule } from './modules.ts';
import type { Run } from './run.ts';
import { Names, Scope, setVariable, type Dynamics, type ModuleCall } from './scope.ts';

/** A statement that may make a shape. */
export type Maker = (scope: Scope) => Shape | undefined;

/**
 * The statements of a module, of a file, or between the braces behind a module's call. Definitions hold everywhere
 * in it; assignments run first, and of several for one variable the last one counts.
 */
export class Block {
  readonly names: Names;
  readonly #run: Run;
  readonly #assignments: readonly Assignment[];
  readonly #makers: readonly Maker[];
  /** Where the call of each maker stands. */
  readonly #places: readonly (Position | undefined)[];

  constructor(statements: readonly Statement[], names: Names, run: Run) {
    this.names = names;
    this.#run = run;
    const flat = flatten(statements, run);
    const values = new Map<string, AssignmentStatement>();
    const replaced: AssignmentStatement[] = [];
    const definitions = new Map<string, Position>();
    for (const statement of flat) {
      if (statement.kind === 'assignment') {
        const former = values.get(statement.name);
        if (former) replaced.push(former);
        values.set(statement.name, statement);
      } else {
        define(statement, names, run);
        warnIfDefinedBefore(statement, definitions, run);
      }
    }
    for (const former of replaced) warnIfReplaced(former, values.get(former.name)!, run);
    for (const name of values.keys()) names.add(name);
    this.#assignments = [...values.values()].map(({ name, value }) => ({
      name,
      slot: names.add(name),
      value: compileExpression(value, names, run),
    }));
    const made = flat.flatMap((statement) => {
      const make = compileMaker(statement, names, run);
      return make ? [{ make, at: 'at' in statement ? statement.at : undefined }] : [];
    });
    this.#makers = made.map(({ make }) => make);
    this.#places = made.map(({ at }) => at);
  }

  /** How many children it is for the module that it stands behind. */
  get count(): number {
    return this.#makers.length;
  }

  /** Runs the assignments in a scope of their own. */
  open(outer: Scope | undefined, dynamics: Dynamics | undefined, call?: ModuleCall): Scope {
    const scope = new Scope(outer, this.names.variables.size, dynamics, call);
    this.assign(scope);
    return scope;
  }

  /** Runs the assignments in a scope that has the parameters of a module already. */
  assign(scope: Scope): void {
    for (const { name, slot, value } of this.#assignments) {
      setVariable(scope, name, slot, value(scope));
    }
  }

  /** With a list given, the shapes before a fault are in it; with a map, where each of them is made. */
  makeAll(scope: Scope, shapes: Shape[] = [], places?: Map<Shape, Position>): Shape[] {
    for (const [index, maker] of this.#makers.entries()) {
      this.#run.step();
      const shape = maker(scope);
      if (shape === undefined) continue;
      shapes.push(shape);
      const at = this.#places[index];
      if (at !== undefined) places?.set(shape, at);
    }
    return shapes;
  }

  make(index: number, scope: Scope): Shape | undefined {
    return this.#makers[index]?.(scope);
  }
}

type AssignmentStatement = Extract<Statement, { kind: 'assignment' }>;

function warnIfReplaced(former: AssignmentStatement, last: AssignmentStatement, run: Run): void {
  const origin = originOfReplacement(former.at, last.at, run);
  if (origin) run.report.warn(`"${last.name}" gets its value from ${origin}.`, former.at);
}

/** A copied module that keeps its old name would take the first one's shape out of the model without a word. */
function warnIfDefinedBefore(
  statement: Statement,
  definitions: Map<string, Position>,
  run: Run,
): void {
  if (statement.kind !== 'module' && statement.kind !== 'functionDefinition') return;
  const [kind, at] =
    statement.kind === 'module' ? ['module', statement.at] : ['function', statement.definition.at];
  const title = `${kind} "${statement.name}"`;
  const former = definitions.get(title);
  definitions.set(title, at);
  const origin = former !== undefined && originOfReplacement(former, at, run);
  if (origin) run.report.warn(`The ${title} is replaced by that of ${origin}.`, former);
}

/**
 * Whoever changes what something else takes the place of sees nothing happen, least of all where that stands in an
 * included file. What the caller sets stands before the entry's own text.
 */
function originOfReplacement(former: Position, last: Position, { files }: Run): string | undefined {
  if (!files.isInEntry(former)) return undefined;
  const { fileName, lineNumber } = files.placeOf(last);
  if (fileName !== undefined) return `"${fileName}", which is included below`;
  return last > former ? `line ${lineNumber}` : undefined;
}

interface Assignment {
  readonly name: string;
  readonly slot: number;
  readonly value: Compiled;
}

/** Braces by themselves and included files change nothing: their statements belong to the block around them. */
function flatten(statements: readonly Statement[], run: Run): Statement[] {
  return statements.flatMap((statement) => {
    if (statement.kind === 'block') return flatten(statement.statements, run);
    if (statement.kind !== 'include') return [statement];
    return run.used.include(statement, (included) => flatten(included, run)) ?? [];
  });
}

function define(statement: Statement, names: Names, run: Run): void {
  if (statement.kind === 'functionDefinition') {
    const { name, definition } = statement;
    names.functions.set(name, new ModelFunction(definition, names, run));
  } else if (statement.kind === 'module') {
    names.modules.set(statement.name, new ModelModule(statement, names, run));
  } else if (statement.kind === 'use') {
    const file = run.used.use(statement);
    if (file) names.used.push(file);
  }
}

/** Each maker is a child of the module around it, also where it makes nothing. */
function compileMaker(statement: Statement, names: Names, run: Run): Maker | undefined {
  if (statement.kind !== 'if' && statement.kind !== 'instantiation') return undefined;
  const { modifier, at } = statement;
  if (modifier === '*') return undefined;
  const make =
    statement.kind === 'if'
      ? compileChoice(statement, names, run)
      : compileInstantiation(statement, names, run);
  if (modifier === '!') return showAlone(make, run, at);
  if (modifier === undefined) return make;
  return (scope) => {
    const shape = make(scope);
    return shape && run.shapes.marked(shape, modifier, at);
  };
}

function compileChoice(
  { test, whenTrue, whenFalse, isBare, at }: Extract<Statement, { kind: 'if' }>,
  names: Names,
  run: Run,
): Maker {
  const condition = compileExpression(test, names, run);
  const chosen = new Block(whenTrue, new Names(names), run);
  const otherwise = new Block(whenFalse, new Names(names), run);
  return (scope) => {
    if (isBare) {
      run.report.warn('This "if" has nothing behind it. Is there a semicolon too many?', at);
    }
    const block = isTrue(condition(scope)) ? chosen : otherwise;
    if (block === otherwise && block.count === 0) return undefined;
    const inner = block.open(scope, scope.dynamics, scope.call);
    return run.shapes.combined('union', block.makeAll(inner));
  };
}

/** Only the first one counts, as they stand in the model: what is around another one comes before it. */
function showAlone(make: Maker, run: Run, at: Position): Maker {
  return (scope) => {
    const { shownAlone, report } = run;
    const place = shownAlone.length;
    const shape = make(scope);
    if (shape !== undefined) shownAlone.splice(place, 0, shape);
    if (shownAlone.length > 1) report.warn('Of all that "!" marks, only the first is shown.', at);
    return shape;
  };
}
