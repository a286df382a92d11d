// What is reported of one piece of work. Everything is reduced here, before it is queued: numbers are held within
// bounds, and labels are taken from closed lists, so that no text of a person's can be among them.

import type {
  ClientOperationRecord,
  LateOperationRecord,
  OperationOutcome,
} from '@zorlen/runtime/client';
import {
  clampCount,
  clampMilliseconds,
  closedCode,
  closedValue,
  runtimeVocabulary,
} from './vocabulary.ts';

/**
 * Preparation, machine and admission entries share OPERATION and are told apart by `operation` in
 * their detail. The queue merges only entries of this name (see mergeKey), so late, sync and
 * delivery entries stay single.
 */
export const RuntimeEntryName = {
  OPERATION: 'runtime.operation',
  LATE: 'runtime.operation-late',
  SYNC: 'observability.syncAttempt',
  DELIVERY: 'telemetry.delivery',
} as const;

export interface RuntimeEntry {
  readonly name: (typeof RuntimeEntryName)[keyof typeof RuntimeEntryName];
  /** Milliseconds. */
  readonly duration: number;
  readonly detail: Readonly<Record<string, unknown>>;
}

/** Tells for whom the work was done. */
export interface HostFields {
  readonly caller: 'agent' | 'editor' | 'parameters';
  readonly route?: string;
}

/**
 * Picks the record's fields one by one, so a field that is added to the record isn't reported
 * until it is named here. Optional labels stay away when undefined, and otherwise go through a
 * closed list. The modelEndings widen that list for entryFormat alone; a sourceFormat with such an
 * ending still has to be in the vocabulary itself.
 */
export function toRuntimeEntry(
  record: ClientOperationRecord,
  context: HostFields,
  modelEndings: ReadonlySet<string> = new Set(),
): RuntimeEntry {
  const { operation, outcome, kernel, transport, limit, worker } = record;
  const { format, plugin, sourceFormat, entryFormat } = record;
  const closed = runtimeVocabulary;
  return {
    name: RuntimeEntryName.OPERATION,
    duration: clampMilliseconds(record.duration),
    detail: present({
      operation,
      ...outcomeFields(outcome),
      kernel: closedOrNone(closed.kernel, kernel),
      transport: closedValue(closed.transport, transport),
      limit: limit && { id: closedValue(closed.limit, limit.limit) },
      format: closedOrNone(closed.format, format),
      plugin: closedOrNone(closed.plugin, plugin),
      sourceFormat: closedOrNone(closed.format, sourceFormat),
      entryFormat: closedOrNone(closed.format.union(modelEndings), entryFormat),
      ...context,
      worker: worker && workerEntry(worker, operation),
    }),
  };
}

/** A call that the host or the client turned away is told apart from a model that has an issue. */
function outcomeFields(outcome: OperationOutcome) {
  if (outcome.type === 'issue') return { outcome: 'issue', code: closedCode(outcome.code) };
  if (outcome.type === 'failed') return { outcome: 'refused', code: closedCode(outcome.code) };
  // These types go out unchanged and without a code. The queue compares them with its
  // mergedOutcomes, so a success under another name would no longer be merged.
  return { outcome: outcome.type };
}

/**
 * The duration is the record's `after`, and the outcome is the one that the operation was settled
 * with.
 */
export function toLateEntry(
  { operation, settledAs, after }: LateOperationRecord,
  context: HostFields,
): RuntimeEntry {
  return {
    name: RuntimeEntryName.LATE,
    duration: clampMilliseconds(after),
    detail: { operation, outcome: settledAs, ...context },
  };
}

type WorkerFacts = NonNullable<ClientOperationRecord['worker']>;

const GIBIBYTE = 2 ** 30;
/**
 * Both lists are cut only after closing and removing duplicates, see closedList.
 */
const mostFeatures = 4;
const mostMiddleware = 8;

/**
 * Reduces what a worker tells of its run. Numbers that may be missing, such as heapBytes, stay
 * missing instead of becoming 0, which would read as a measurement. A heap of 2 ** 50 bytes is
 * reported as 64 GiB, and a realm that isn't in the vocabulary as "other". Parameters are reported
 * for "evaluate" only, even if the facts of another operation have them.
 */
export function workerEntry(facts: WorkerFacts, operation: string) {
  const { queue, execution, cold, reuse, heapBytes, heapSource, realm, plugin } = facts;
  const { triangles, parameters, phases, middleware, bundler } = facts;
  const closed = runtimeVocabulary;
  return present({
    queue: clampMilliseconds(queue),
    execution: clampMilliseconds(execution),
    cold,
    reuse: closedOrNone(closed.reuse, reuse),
    heapBytes: heapBytes === undefined ? undefined : clampCount(heapBytes, 64 * GIBIBYTE),
    heapSource: closedOrNone(closed.heapSource, heapSource),
    realm: closedOrNone(closed.realm, realm),
    plugin: closedOrNone(closed.plugin, plugin),
    triangles: triangles === undefined ? undefined : clampCount(triangles, 1_000_000_000),
    parameters: operation === 'evaluate' && parameters ? parameterFields(parameters) : undefined,
    phases: phases && phaseFields(phases),
    middleware: middleware && middlewareFields(middleware),
    bundler: closedOrNone(closed.bundler, bundler),
  });
}

/**
 * The counts of declared and modified parameters are there in any case, as 0 when the worker
 * didn't give them. The other fields are left out then.
 */
function parameterFields(parameters: NonNullable<WorkerFacts['parameters']>) {
  const { declared = 0, modified = 0, unknown, truncated, features } = parameters;
  return present({
    declared: clampCount(declared, 1000),
    modified: clampCount(modified, 1000),
    unknown: unknown === undefined ? undefined : clampCount(unknown, 1000),
    truncated,
    features: features && closedList(runtimeVocabulary.parameterFeature, features, mostFeatures),
  });
}

/**
 * Here the labels are keys, so unknown ones are dropped and not renamed: several would collide
 * under one "other". { bundling: 3.6, 'my phase': 4 } becomes { bundling: 4 }.
 */
function phaseFields(phases: NonNullable<WorkerFacts['phases']>) {
  const known = Object.entries(phases).filter(
    ([phase, time]) => runtimeVocabulary.phase.has(phase) && time !== undefined,
  );
  return Object.fromEntries(known.map(([phase, time]) => [phase, clampMilliseconds(time)]));
}

/**
 * Middleware outside the vocabulary keeps its times but loses its name, which becomes "other".
 */
function middlewareFields({
  total,
  slowestId,
  slowest,
  ran,
}: NonNullable<WorkerFacts['middleware']>) {
  const { middleware } = runtimeVocabulary;
  return present({
    total: clampMilliseconds(total),
    slowestId: closedValue(middleware, slowestId),
    slowest: clampMilliseconds(slowest),
    ran: ran && closedList(middleware, ran, mostMiddleware),
  });
}

/** How the preparation of a native kernel ended. */
export type PreparationState =
  | { readonly status: 'blocked'; readonly reason: string }
  | { readonly status: 'failed'; readonly code: string }
  | { readonly status: 'cancelled' | 'ready' };

/**
 * Returns nothing for a status that preparationOutcome doesn't know, so the caller has to expect
 * that there is no entry to record. The outcome is spread last and would win over a field of the
 * same name in the context.
 */
export function preparationEntry(
  state: PreparationState,
  duration: number,
  context: HostFields,
): RuntimeEntry | undefined {
  const outcome = preparationOutcome(state);
  return (
    outcome && {
      name: RuntimeEntryName.OPERATION,
      duration: clampMilliseconds(duration),
      detail: { operation: 'prepare', ...context, ...outcome },
    }
  );
}

function preparationOutcome(state: PreparationState) {
  switch (state.status) {
    case 'blocked':
      // The reason may be free text, such as one with a path in it. What isn't a known code
      // becomes "OTHER".
      return { outcome: 'refused', code: closedCode(state.reason) };
    case 'failed':
      return { outcome: 'refused', code: closedCode(state.code) };
    case 'cancelled':
      return { outcome: 'cancelled' };
    case 'ready':
      return { outcome: 'succeeded' };
    // The type rules this out, but a state from outside the type's reach then yields no entry
    // instead of one without an outcome.
    default:
      return undefined;
  }
}

/** How a try to reach the backup of a project has ended. */
export interface SyncAttempt {
  readonly direction: 'pull' | 'push';
  readonly outcome: 'ok' | 'retry' | 'fatal';
  readonly milliseconds: number;
  readonly pending: number;
  readonly lag?: { readonly milliseconds: number; readonly since: string };
}

/**
 * The two lag fields come together or not at all. A backlog above 1000 is reported as 1000.
 */
export function syncEntry(attempt: SyncAttempt, placement: string): RuntimeEntry {
  const { direction, outcome, milliseconds, pending, lag } = attempt;
  return {
    name: RuntimeEntryName.SYNC,
    duration: clampMilliseconds(milliseconds),
    detail: present({
      direction,
      outcome,
      placement,
      lagMilliseconds: lag && clampMilliseconds(lag.milliseconds),
      lagSince: lag?.since,
      pending: clampCount(pending, 1000),
    }),
  };
}

/**
 * Keeps "not told" apart from "told, but unknown": undefined stays undefined, and any other value
 * outside the vocabulary is replaced by closedValue.
 */
export function closedOrNone(vocabulary: ReadonlySet<string>, value: string | undefined) {
  return value === undefined ? undefined : closedValue(vocabulary, value);
}

/**
 * Closes the values first, then drops duplicates, then cuts. So ['unit', 'x', 'y', 'space',
 * 'space'] becomes unit, other, space: two unknown values take one place, and repeated ones don't
 * push others out of the list.
 */
function closedList(
  vocabulary: ReadonlySet<string>,
  values: readonly string[],
  most: number,
): string[] {
  return [...new Set(values.map((value) => closedValue(vocabulary, value)))].slice(0, most);
}

/**
 * Drops only undefined. A false, a 0 or an empty list is a fact and stays, such as `cold: false`.
 */
export function present(fields: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
}
