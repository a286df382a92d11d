import type { Position } from './syntax.ts';

interface FaultFacts {
  readonly isWarning?: boolean;
  readonly entryCall?: Position | undefined;
}

/** Ends the model where it stands. What was built before is kept. */
export class ModelFault extends Error {
  readonly at: Position;
  /** A warning keeps nobody from exporting the model. */
  readonly isWarning: boolean;
  /** Where the entry calls what leads there, for a fault that shows only once the model has run. */
  readonly entryCall: Position | undefined;

  constructor(message: string, at: Position, { isWarning = false, entryCall }: FaultFacts = {}) {
    super(message);
    this.at = at;
    this.isWarning = isWarning;
    this.entryCall = entryCall;
  }
}
