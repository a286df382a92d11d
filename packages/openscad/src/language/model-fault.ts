import type { Position } from './syntax.ts';

/** Ends the model where it stands. What was built before is kept. */
export class ModelFault extends Error {
  readonly at: Position;
  /** A warning keeps nobody from exporting the model. */
  readonly isWarning: boolean;

  constructor(message: string, at: Position, { isWarning = false } = {}) {
    super(message);
    this.at = at;
    this.isWarning = isWarning;
  }
}
