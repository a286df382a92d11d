/*
 * Sets up one run of a model and gathers the shapes it makes. `evaluateModel` builds the `run`
 * object that all compiled code shares, runs the entry's statements followed by the caller's
 * values, and combines the shapes of the top level into one. Faults of the model and an exhausted
 * stack become reports, while other errors, such as one thrown by `checkpoint`, reach the caller.
 * What the shapes still need is only noted under a name during the run, and `prepare` loads it.
 */
import type { ModelFiles } from '../files/model-files.ts';
import type { Shape, ShapeTable } from '../geometry/shapes.ts';
import type { GivenFormats } from '../imports/given-formats.ts';
import { ModelFault } from '../language/model-fault.ts';
import { parseExpression } from '../language/parser.ts';
import type { Expression, Literal, Position, Statement } from '../language/syntax.ts';
import { FontBook, type ParsedFonts } from '../text/font-book.ts';
import type { Value } from '../values/values.ts';
import { Chance } from './chance.ts';
import { compileExpression } from './expressions.ts';
import { keepOneDimension } from './one-dimension.ts';
import type { Report, Run } from './run.ts';
import { Names, type Dynamics } from './scope.ts';
import { Block } from './statements.ts';
import { UsedFiles } from './used-files.ts';

export interface ModelRequest {
  readonly files: ModelFiles;
  readonly parameters: ReadonlyMap<string, string>;
  readonly report: Report;
  readonly shapes: ShapeTable;
  readonly parsedFonts: ParsedFonts;
  readonly givenFormats: GivenFormats;
  readonly isPreview?: boolean;
  checkpoint(): void;
}

export interface EvaluatedModel {
  readonly shape: Shape;
  /** Loads what the shapes need to be computed. */
  prepare(): Promise<void>;
}

const STEPS_BETWEEN_CHECKPOINTS = 10_000;

/** Runs a model and gives what it describes. Faults go to the report, with what was described before them. */
export function evaluateModel(request: ModelRequest): EvaluatedModel {
  // `checkpoint` is taken off the request and called by itself, so it can't rely on `this`.
  const { files, parameters, report, shapes, parsedFonts, givenFormats, checkpoint } = request;
  const { entry } = files;
  // Kept by name: a need that is announced twice is loaded once, by the loader given last.
  const needed = new Map<string, () => Promise<void>>();
  let steps = 0;
  const run: Run = {
    report,
    shapes,
    files,
    // A getter, since `used` is made from `run` below. Reading it before that line would throw.
    get used() {
      return used;
    },
    fonts: new FontBook(parsedFonts),
    givenFormats,
    dynamics: initialDynamics(request.isPreview ?? false),
    chance: new Chance(files, parameters),
    shownAlone: [],
    lastCall: entry.base,
    needs: (name, load) => void needed.set(name, load),
    compileExpression: (expression, names, isReturned) =>
      compileExpression(expression, names, run, isReturned),
    compileBlock: (statements, names) => new Block(statements, names, run),
    step() {
      steps += 1;
      if (steps % STEPS_BETWEEN_CHECKPOINTS === 0) checkpoint();
    },
  };
  const used = new UsedFiles(run);
  const made: Shape[] = [];
  const places = new Map<Shape, Position>();
  if (entry.fault) {
    // A source with a fault isn't run at all, not even the statements before it. The offset counts
    // within the entry, the report's positions from the base.
    report.fail(entry.fault.message, entry.base + entry.fault.offset);
  } else {
    runEntry([...entry.statements, ...givenValues(parameters, entry.base)], run, made, places);
  }
  // Where several shapes are to be shown alone, the first one counts.
  const shown = run.shownAlone.length > 0 ? run.shownAlone.slice(0, 1) : made;
  return {
    shape: shapes.combined('union', keepOneDimension(shown, run, entry.base, places)),
    async prepare() {
      await Promise.all([...needed.values()].map((load) => load()));
    },
  };
}

function runEntry(
  statements: readonly Statement[],
  run: Run,
  made: Shape[],
  places: Map<Shape, Position>,
): void {
  try {
    const block = new Block(statements, new Names(undefined), run);
    const scope = block.open(undefined, run.dynamics);
    // `made` and `places` are filled as the block goes on, so the shapes made before a fault are
    // still there when this throws.
    block.makeAll(scope, made, places);
  } catch (error) {
    if (error instanceof ModelFault) run.report.fail(error.message, error.at);
    else if (error instanceof RangeError) {
      run.report.fail('This calls itself without end, or too often.', run.lastCall);
    } else throw error;
  } finally {
    run.report.entryCall = undefined; // a fault leaves the calls that it ends
  }
}

/** The caller's values come last, so they take the place of what the source assigns. */
function givenValues(parameters: ReadonlyMap<string, string>, at: number): Statement[] {
  // The last assignment counts from where the first one stands. With `a = 1; b = a * 2;` and 5
  // given for `a`, `b` is therefore 10.
  return [...parameters].map(([name, text]) => ({
    kind: 'assignment',
    name,
    value: parseGivenValue(text),
    at,
  }));
}

/** Reads a value of the caller's. Most are JSON, whose texts know other escapes than those of the language. */
function parseGivenValue(text: string): Expression {
  try {
    const value = JSON.parse(text) as Literal | null;
    // JSON has `null` where the language has `undef`. Text that is no JSON, such as `undef` or
    // `1+2`, is read as an expression below.
    return { kind: 'literal', value: value ?? undefined };
  } catch {
    return parseExpression(text);
  }
}

function initialDynamics(isPreview: boolean): Dynamics | undefined {
  const initial: Readonly<Record<string, Value>> = {
    $fn: 0,
    $fa: 12,
    $fs: 2,
    $t: 0,
    $preview: isPreview,
    $vpr: [55, 0, 25],
    $vpt: [0, 0, 0],
    $vpd: 140,
    $vpf: 22.5,
  };
  // Builds a chain from the inside out: `$fn` has nothing outside it, and `$vpf`, the last entry,
  // is what is returned.
  return Object.entries(initial).reduce<Dynamics | undefined>(
    (outer, [name, value]) => ({ name, value, outer }),
    undefined,
  );
}
