import type { Shape } from '../geometry/shapes.ts';
import type { Expression, Position, Statement } from '../language/syntax.ts';
import type { RunResources } from '../modules/module-request.ts';
import type { Chance } from './chance.ts';
import type { Compiled } from './expressions.ts';
import type { Dynamics, Names } from './scope.ts';
import type { Block } from './statements.ts';
import type { UsedFiles } from './used-files.ts';

/** What a model and its evaluation share while it runs. */
export interface Run extends RunResources {
  readonly report: Report;
  readonly used: UsedFiles;
  /** The special variables that a model begins with. */
  readonly dynamics: Dynamics | undefined;
  readonly chance: Chance;
  /** Counts steps, and lets whoever waits for the result end the model. */
  step(): void;
  /** Where the latest call stands, for faults that come from anywhere. */
  lastCall: Position;
  /** Shapes marked "!": when there are any, only the first is shown. */
  readonly shownAlone: Shape[];

  /** Compiles what calls, lists and modules hold, for a place where these names are known. */
  compileExpression(expression: Expression, names: Names, isReturned?: boolean): Compiled;
  compileBlock(statements: readonly Statement[], names: Names): Block;
}

export type Severity = 'error' | 'warning';

export interface Report {
  /** Where the entry calls what is running: faults in other files are told there. */
  entryCall: Position | undefined;
  warn(message: string, at: Position): void;
  fail(message: string, at: Position): void;
  echo(text: string): void;
}

/** More steps than any model needs: a list of them would fill the memory. */
export const MOST_STEPS = 10_000_000;
