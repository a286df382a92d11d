import type { ModelFiles } from '../files/model-files.ts';
import type { Shape, ShapeTable } from '../geometry/shapes.ts';
import type { GivenFormats } from '../imports/given-formats.ts';
import type { Position } from '../language/syntax.ts';
import type { FontBook } from '../text/font-book.ts';
import type { Dynamics } from './scope.ts';
import type { UsedFiles } from './used-files.ts';

/** What a model and its evaluation share while it runs. */
export interface Run {
  readonly report: Report;
  readonly shapes: ShapeTable;
  readonly files: ModelFiles;
  readonly used: UsedFiles;
  readonly fonts: FontBook;
  readonly givenFormats: GivenFormats;
  /** The special variables that a model begins with. */
  readonly dynamics: Dynamics | undefined;
  /** Has something of that name loaded before the shapes are computed. */
  needs(name: string, load: () => Promise<void>): void;
  /** Counts steps, and lets whoever waits for the result end the model. */
  step(): void;
  /** Where the latest call stands, for faults that come from anywhere. */
  lastCall: Position;
  /** Shapes marked "!": when there are any, only they are shown. */
  readonly shownAlone: Shape[];
}

export type Severity = 'error' | 'warning';

export interface Report {
  warn(message: string, at: Position): void;
  fail(message: string, at: Position): void;
  echo(text: string): void;
}

/** Ends the model where it stands. What was built before is kept. */
export class ModelFault extends Error {
  readonly at: Position;

  constructor(message: string, at: Position) {
    super(message);
    this.at = at;
  }
}

/** More steps than any model needs: a list of them would fill the memory. */
export const MOST_STEPS = 10_000_000;
