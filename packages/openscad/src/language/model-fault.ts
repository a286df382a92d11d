import type { Position } from './syntax.ts';

/** Ends the model where it stands. What was built before is kept. */
export class ModelFault extends Error {
  readonly at: Position;

  constructor(message: string, at: Position) {
    super(message);
    this.at = at;
  }
}
