/** Answers the library's operations that model code calls, by running them or from an earlier run. */
export interface OperationHooks {
  operation(request: OperationRequest): unknown;
  /** The part of an operation that depends on which edges or faces a callback has selected. */
  step(request: StepRequest): unknown;
  /**
   * Tells what a finder has found in a shape. The ordinals are the places of the elements among the shape's distinct
   * edges or faces, in the order in which OpenCascade explores them; there are none when one isn't part of the shape.
   */
  elements(
    owner: object,
    kind: 'edge' | 'face',
    elements: readonly object[],
    ordinals: () => readonly number[] | undefined,
  ): void;
  /** Tells that model code can now change the object, and nobody will hear of it. */
  forget(object: object): void;
  /** Equal calls may give one solid, but its number differs for each of them. Copies have the number of theirs. */
  originOf(object: object): number | undefined;
}

export interface OperationRequest {
  /** Such as "Shape.fillet". */
  readonly op: string;
  /** "alias": it returns its receiver, or a view of it. */
  readonly effect?: 'pure' | 'alias' | 'mutates';
  /** Absent for free functions. */
  readonly receiver?: object;
  /** The arguments that the operation runs with: a callback may be replaced by what it said. */
  readonly args: unknown[];
  compute(): unknown;
  /** Does to the inputs what the operation would have done, such as deleting them. */
  consume?(): void;
  /** Describes a receiver that nobody has named, such as a pen. */
  freshState?(): unknown;
  /** The places of arguments that are callbacks for finders. */
  readonly finderArgs?: readonly number[];
  /** The places of arguments that matter only by what they select, which a step tells. */
  readonly selectorArgs?: readonly number[];
  /** The result is the receiver's solid in another place. */
  readonly keepsSolid?: true;
  /** A failure depends on the inputs alone, so it would come again. */
  readonly deterministicErrors: boolean;
}

export interface StepRequest extends Pick<
  OperationRequest,
  'op' | 'compute' | 'deterministicErrors'
> {
  readonly receiver: object;
  /** The ordinals of what is selected, and the step's own numbers; nothing when it isn't part of the receiver. */
  values(): readonly unknown[] | undefined;
}
