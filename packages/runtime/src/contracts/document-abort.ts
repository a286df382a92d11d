// How a client stops native work that can't read messages: one word of shared memory, which the kernel
// compares between two native calls.
//
// The word tells who owns it (the sequence of the running operation, 0 for none), how often it was
// released (the generation) and why its owner shall stop (a reason, 0 for none). Both ends touch it only
// by atomic loads and exchanges, so an abort never hits a later operation.

/** Why an operation is stopped. The same reasons travel in messages, for work that does read them. */
export const abortReason = {
  cancelled: 0,
  /** A deadline passed. */
  timeout: 1,
  /** Something newer replaced the operation. */
  superseded: 2,
} as const;

export type AbortReason = (typeof abortReason)[keyof typeof abortReason];

/** The size of the shared memory that a client hands to its host. */
export const documentAbortBytes = Int32Array.BYTES_PER_ELEMENT;

// From the highest bit: 16 bits sequence, 12 bits generation, 4 bits reason.
const generationShift = 4;
const sequenceShift = 16;
const reasonMask = 0xf;
const generationMask = 0xfff;
const sequenceMask = 0xffff;

/** Names one native operation, as the host reports it when the operation starts. */
export interface DocumentAbortTarget {
  /** The operation's number, or an evaluation's id, which is its number as text. */
  readonly sequence: number | string;
  readonly generation?: number | undefined;
}

/** Asks the target to stop, and answers whether it was still running. */
export function signalDocumentAbort(
  word: Int32Array,
  { sequence, generation }: DocumentAbortTarget,
  reason: Exclude<AbortReason, typeof abortReason.cancelled>,
): boolean {
  return exchange(word, (state) => {
    const isTarget =
      sequenceOf(state) === foldSequence(Number(sequence)) &&
      (generation === undefined || documentAbortGeneration(state) === generation);
    return isTarget ? (state & ~reasonMask) | reason : undefined;
  });
}

/** Stops the target by a third process, which exchanges the word for a client that shares no memory with its host. */
export function documentAbortExchange(
  { sequence, generation = 0 }: DocumentAbortTarget,
  reason: Exclude<AbortReason, typeof abortReason.cancelled>,
): { readonly current: number; readonly next: number } {
  const current = takenState(Number(sequence), generation);
  return { current, next: current | reason };
}

/** Takes the word for an operation, and answers what it reads until somebody wants the operation to stop. */
export function beginDocumentAbort(word: Int32Array, sequence: number): number {
  const generation = documentAbortGeneration(Atomics.load(word, 0));
  const taken = takenState(sequence, generation);
  Atomics.store(word, 0, taken); // nobody writes to a word that has no owner
  return taken;
}

/** Releases the word, unless another operation owns it by now. */
export function endDocumentAbort(word: Int32Array, sequence: number): void {
  exchange(word, (state) =>
    sequenceOf(state) === foldSequence(sequence)
      ? ((documentAbortGeneration(state) + 1) & generationMask) << generationShift
      : undefined,
  );
}

export function documentAbortGeneration(state: number): number {
  return (state >>> generationShift) & generationMask;
}

export function documentAbortReason(state: number): number {
  return state & reasonMask;
}

function takenState(sequence: number, generation: number): number {
  return (foldSequence(sequence) << sequenceShift) | (generation << generationShift);
}

function sequenceOf(state: number): number {
  return state >>> sequenceShift;
}

/** Numbers grow without end, the word's sequence starts again after 65,535; 0 stays free. */
function foldSequence(sequence: number): number {
  return (sequence % sequenceMask) + 1;
}

/** Replaces the word by what `next` makes of it, again when the other end was faster. */
function exchange(word: Int32Array, next: (state: number) => number | undefined): boolean {
  for (;;) {
    const state = Atomics.load(word, 0);
    const replacement = next(state);
    if (replacement === undefined) return false;
    if (Atomics.compareExchange(word, 0, state, replacement) === state) return true;
  }
}
