import { compileExpression } from './expression.ts';
import { createStepEstimate } from './step-estimate.ts';

/** An authored regular expression. Only `withPatternLimits` may run it: it can be made to run for ever. */
export interface Pattern {
  readonly source: string;
  readonly expression: RegExp;
  /** At most how many steps a search takes in a text of this length. */
  estimateSteps(textLength: number): number;
}

/** The pattern of a source text, or nothing when that is no regular expression. */
export function compilePattern(source: string): Pattern | undefined {
  const expression = compileExpression(source);
  if (expression === undefined) return undefined;
  let estimate: ((textLength: number) => number) | undefined;
  return {
    source,
    expression,
    estimateSteps: (textLength) => (estimate ??= createStepEstimate(source))(textLength),
  };
}
