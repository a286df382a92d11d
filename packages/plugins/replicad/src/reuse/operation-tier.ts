import { OcKernelError } from '@zorlen/opencascade';
import { checkAbort } from '@zorlen/runtime/kernel-services';
import type { ReplicadLibrary } from '../library/replicad-library.ts';
import type { OperationHooks, OperationRequest, StepRequest } from '../library/operation-hooks.ts';
import { listenToWarnings, warnOfModel } from '../library/warnings.ts';
import { callback, classNameOf, createCanonical, digestOf, Opaque } from './canonical.ts';
import { createEntryCost } from './entry-cost.ts';
import { recordFinder, type FinderCallback } from './finder-recording.ts';
import { createIdentities } from './identities.ts';
import { createResultStore, type ResultStoreOptions } from './result-store.ts';
import { createValues } from './values.ts';

export interface OperationTierOptions extends ResultStoreOptions {
  readonly library: ReplicadLibrary;
}

/** One call in progress. */
interface OperationFrame {
  /** The results that its inputs come from. */
  readonly parents: Set<string>;
  /** The named objects that it was called with. */
  readonly inputs: Set<unknown>;
  hasInputTwice?: boolean;
  /** The call's name, but for what its callback will select. */
  partial?: string;
  /** The whole name. */
  stepKey?: string;
}

interface NamedCall {
  readonly recipe: string;
  /** Absent where only the receiver's state is known. */
  readonly receiverId: string | undefined;
  readonly hasCallback: boolean;
}

export interface OperationTier extends OperationHooks {
  beginBuild(): void;
  /** Only after a build that was "delivered" do others grow old. */
  endBuild(outcome: string): void;
  /** Frees results as long as all tiers together hold too much. */
  relieve(): void;
  /** Tells what the last build reused and computed. */
  statistics(): OperationStatistics;
  dispose(): void;
}

const counters = {
  calls: 0,
  keyed: 0,
  hits: 0,
  misses: 0,
  failureHits: 0,
  stored: 0,
  failuresStored: 0,
  /** Calls that are known only by what a callback selected. */
  pending: 0,
};

export type OperationStatistics = Readonly<typeof counters> & {
  readonly entries: number;
  readonly bytes: number;
  /** How often a call had no name, by the reason. */
  readonly opaque: Readonly<Record<string, number>>;
};

/** Keys are SHA-256 digests in hexadecimal, and begin the ids of all that comes from the result. */
const KEY_LENGTH = 64;
const textOperations = new Set(['drawText', 'sketchText']);

/**
 * Keeps what the library's operations give, from one build of a model to the next. An operation is known by its name
 * and its inputs, and these by the operations that they come from.
 */
export function createOperationTier({ library, ...storage }: OperationTierOptions): OperationTier {
  const store = createResultStore(storage);
  const identities = createIdentities(library);
  const { canCopy, copy } = createValues(library);
  const costOf = createEntryCost(library);
  const canonical = createCanonical({ library, idOf: useId });
  const nameFont = createFontNames(library);
  const origins = new WeakMap<object, number>(); // see "originOf" of the hooks
  let solidCount = 0;
  const countSolid = () => (solidCount += 1);
  let frames: OperationFrame[] = [];
  let isBuilding = false;
  let counts = { ...counters };
  let opaque: Record<string, number> = {};

  function useId(value: object): string | undefined {
    const id = identities.idOf(value);
    const frame = frames.at(-1);
    if (id === undefined || !frame) return id;
    frame.parents.add(id.slice(0, KEY_LENGTH));
    if (frame.inputs.has(value)) frame.hasInputTwice = true;
    frame.inputs.add(value);
    return id;
  }

  function note(reason: string): void {
    opaque[reason] = (opaque[reason] ?? 0) + 1;
  }

  function operation(request: OperationRequest): unknown {
    if (!isBuilding) return request.compute();
    const frame: OperationFrame = { parents: new Set(), inputs: new Set() };
    frames.push(frame);
    counts.calls += 1;
    const { receiver, keepsSolid } = request;
    const origin = keepsSolid && receiver && origins.getOrInsertComputed(receiver, countSolid);
    try {
      const result = operationIn(frame, request);
      for (const made of [result].flat()) {
        if (made instanceof library.Shape) origins.set(made, origin ?? countSolid());
      }
      return result;
    } finally {
      frames.pop();
    }
  }

  function operationIn(frame: OperationFrame, request: OperationRequest): unknown {
    const { op, receiver, effect = 'pure' } = request;
    const call = nameCall(frame, request);
    if (call instanceof Opaque) {
      note(`${op}: ${call.reason}`);
      return compute(request);
    }
    if (call.hasCallback) {
      counts.pending += 1;
      frame.partial = call.recipe;
      const result = compute(request);
      if (frame.stepKey !== undefined) identities.assign(result, frame.stepKey);
      return result;
    }
    const key = digestOf(call.recipe);
    if (effect === 'pure') return keyed(key, frame, request);
    const result = compute(request);
    if (effect === 'alias') {
      if (call.receiverId !== undefined) identities.assign(result, call.receiverId);
      return result;
    }
    const [origin] = frame.parents; // of the receiver, which keeps parts of that result
    const id = origin === undefined ? key : `${origin}~${key}`;
    identities.assign(receiver, id);
    if (result !== receiver) identities.assign(result, `${id}>`);
    return result;
  }

  /** An object that is changed has no name until it gets another one. */
  function compute({ effect, receiver, compute }: OperationRequest): unknown {
    if (effect === 'mutates' && receiver) identities.forget(receiver);
    return compute();
  }

  function nameCall(frame: OperationFrame, request: OperationRequest): NamedCall | Opaque {
    const { op, receiver, args, finderArgs = [], selectorArgs = [], freshState } = request;
    const receiverId = receiver && useId(receiver);
    const receiverName = receiver ? (receiverId ?? nameState(freshState)) : '';
    if (receiverName === undefined) return new Opaque(`receiver ${classNameOf(receiver!)}`);

    const texts: string[] = [];
    let hasCallback = false;
    for (const [index, argument] of args.entries()) {
      const recording =
        finderArgs.includes(index) && typeof argument === 'function'
          ? recordFinder(argument as FinderCallback, canonical)
          : undefined;
      if (recording) args[index] = recording.replay;
      const text = recording?.log ? `rec${JSON.stringify(recording.log)}` : canonical(argument);
      if (typeof text === 'string') {
        texts.push(text);
        continue;
      }
      if (text !== callback && !selectorArgs.includes(index)) return text;
      hasCallback = true;
      texts.push('fn');
    }
    // A shape and its copy have one name, but only copies can be used up one after the other.
    if (frame.hasInputTwice && request.consume) return new Opaque('used up twice');
    if (textOperations.has(op)) {
      const font = nameFont(args[1]);
      if (font === undefined) return new Opaque('no font');
      texts.push(font);
    }
    return { recipe: `${op}|${receiverName}|${texts.join(',')}`, receiverId, hasCallback };
  }

  function nameState(freshState: (() => unknown) | undefined): string | undefined {
    try {
      const text = freshState && canonical(freshState());
      return typeof text === 'string' ? `new:${text}` : undefined;
    } catch {
      return undefined; // such as a drawing without curves, of which the operation may know what to make
    }
  }

  function step(request: StepRequest): unknown {
    const frame = frames.at(-1);
    if (!isBuilding || frame?.partial === undefined || frame.stepKey !== undefined) {
      return request.compute();
    }
    const selection = nameSelection(request);
    if (selection instanceof Opaque) {
      note(`${request.op} step: ${selection.reason}`);
      return request.compute();
    }
    frame.stepKey = digestOf(`${frame.partial}>${request.op}|${selection}`);
    return keyed(frame.stepKey, frame, request);
  }

  function nameSelection({ values }: StepRequest): string | Opaque {
    const texts = values()?.map((value) => canonical(value));
    if (!texts) return new Opaque('selection not in receiver');
    const unnamed = texts.find((text) => typeof text !== 'string');
    if (unnamed) return unnamed === callback ? new Opaque('function') : unnamed;
    return texts.join(',');
  }

  function keyed(
    key: string,
    frame: OperationFrame,
    request: Pick<OperationRequest, 'compute' | 'consume' | 'deterministicErrors'>,
  ): unknown {
    counts.keyed += 1;
    const retained = store.find(key);
    if (retained) {
      counts.hits += 1;
      if (retained.kind === 'failure') {
        counts.failureHits += 1;
        throw repeatError(retained.error);
      }
      const result = copy(retained.value);
      retained.warnings?.forEach(warnOfModel);
      request.consume?.();
      identities.assign(result, key);
      return result;
    }
    counts.misses += 1;
    const { result, warnings } = listenToWarnings(() => computeNew(key, frame, request));
    if (!canCopy(result) || frame.inputs.has(result)) return result;
    identities.assign(result, key);
    store.admit(
      key,
      { kind: 'value', value: copy(result), warnings },
      costOf(result),
      frame.parents,
    );
    counts.stored += 1;
    return result;
  }

  function computeNew(
    key: string,
    { parents, inputs }: OperationFrame,
    { compute, deterministicErrors }: Pick<OperationRequest, 'compute' | 'deterministicErrors'>,
  ): unknown {
    try {
      const result = compute();
      checkAbort(); // the library takes some errors for an answer, also that the model shall stop
      return result;
    } catch (error) {
      checkAbort(); // it may have been taken for a failure of OpenCascade, which would come again
      const hasUsedUp = [...inputs].some((input) => identities.idOf(input as object) === undefined);
      if (deterministicErrors && comesAgain(error) && !hasUsedUp) {
        store.admit(key, { kind: 'failure', error }, 0, parents);
        counts.failuresStored += 1;
      }
      throw error;
    }
  }

  return {
    operation,
    step,
    elements(...found) {
      if (isBuilding) identities.elements(...found);
    },
    forget: identities.forget,
    originOf: (object) => origins.get(object),
    beginBuild() {
      isBuilding = true;
      solidCount = 0;
      counts = { ...counters };
      opaque = {};
      store.beginBuild();
    },
    endBuild(outcome) {
      isBuilding = false;
      frames = [];
      store.endBuild(outcome === 'delivered');
    },
    relieve: store.evictToCap,
    statistics: () => ({ ...counts, ...store.size(), opaque }),
    dispose: store.dispose,
  };
}

/** Names the font in which a text will be drawn. */
function createFontNames({ getFont }: ReplicadLibrary): (config: unknown) => string | undefined {
  const names = new WeakMap<object, string>();
  let count = 0;
  return (config) => {
    const { fontFamily } = (config ?? {}) as { readonly fontFamily?: unknown };
    const font =
      getFont(typeof fontFamily === 'string' ? fontFamily : 'default') ?? getFont('default');
    if (!font) return undefined;
    return names.getOrInsertComputed(font, () => `font:f${(count++).toString(36)}`);
  };
}

/** Whether the same call fails again: not when OpenCascade had no memory left, or when the model was stopped. */
function comesAgain(error: unknown): error is Error {
  if (error instanceof OcKernelError) return !/alloc|memory/i.test(error.typeName);
  return error instanceof Error && error.constructor === Error;
}

/** The same error, thrown from where it comes now. */
function repeatError(error: Error): Error {
  const { stack: _, ...properties } = Object.getOwnPropertyDescriptors(error);
  const repeated = Object.setPrototypeOf(new Error(error.message), Object.getPrototypeOf(error));
  return Object.defineProperties(repeated, properties);
}
