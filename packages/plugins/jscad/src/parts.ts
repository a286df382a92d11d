import { isPlainRecord, type JsonObject } from '@zorlen/core';
import { resolveShapeName, uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import { fileAdvice } from './advice.ts';
import { shapeTypeOf, type Modeling, type Shape } from './modeling.ts';

/** What an evaluation leaves for renders and exports. */
export interface JscadHandle {
  readonly parts: readonly JscadPart[];
  /** Makes the parts again with other segment counts. */
  readonly program?: JscadProgram;
}

export interface JscadPart {
  readonly shape: Shape;
  /** A name that is unique among the parts. */
  readonly name: string;
  readonly index: number;
  /** The name as the model gives it. */
  readonly sourceName?: string;
}

export interface JscadProgram {
  readonly code: string;
  readonly parameters: JsonObject;
  /** False where the model gives the segments of all its circles, so that another run would make the same parts. */
  readonly followsDetail: boolean;
}

/**
 * The shapes in what a model returned, depth first. Anything else is left out, but not an imported file or a part that is
 * yet to be made: the library hands them through its operations, and the model would lack a part without a word.
 */
export function normalizeJscadParts(returned: unknown, modeling: Modeling): JscadPart[] {
  const usedNames: UsedNames = new Map();
  const candidates = flatten(returned).map(toCandidate);
  for (const { shape } of candidates) refuseUnmade(shape);
  return candidates.filter(hasShape(modeling)).map(({ shape, sourceName }, index) => {
    const name = resolveShapeName({ index, name: sourceName, source: 'authored' });
    return {
      shape,
      name: uniqueShapeName(name, usedNames),
      index,
      ...(sourceName !== undefined && { sourceName }),
    };
  });
}

function refuseUnmade(value: unknown): void {
  if (value instanceof Uint8Array) {
    throw new TypeError(`The model returned a file in place of its shapes. ${fileAdvice}`);
  }
  if (typeof value === 'function') {
    const call = `${value.name || 'part'}()`;
    throw new TypeError(`The model returned a function in place of a shape. Call it: ${call}.`);
  }
  if (value instanceof Promise) {
    throw new TypeError(
      'The model returned a promise in place of a shape. Write "await" before it.',
    );
  }
}

function flatten(returned: unknown): unknown[] {
  try {
    return [returned].flat(Infinity);
  } catch (error) {
    if (!(error instanceof RangeError)) throw error;
    const message = 'The model returned a list that holds itself, or lists too deep in each other.';
    throw new TypeError(message, { cause: error });
  }
}

interface Candidate<Value> {
  readonly shape: Value;
  readonly sourceName: string | undefined;
}

/** The library keeps a shape's further members when it moves it, so a model may give the shape a name. */
function toCandidate(value: unknown): Candidate<unknown> {
  const { shape, sourceName } =
    isPlainRecord(value) && 'shape' in value ? value : { shape: value, sourceName: undefined };
  const name = sourceName ?? (isPlainRecord(shape) ? shape['name'] : undefined);
  return { shape, sourceName: typeof name === 'string' ? name : undefined };
}

function hasShape(modeling: Modeling) {
  return (candidate: Candidate<unknown>): candidate is Candidate<Shape> =>
    shapeTypeOf(modeling, candidate.shape) !== undefined;
}
