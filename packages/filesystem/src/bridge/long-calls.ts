import { getOwn } from '@zorlen/core';
import type { LongCall } from './calls.ts';

/** Which argument of a method is its options, where `signal` and `onProgress` may be found. */
const fileSystemLongCalls: Readonly<Record<string, number>> = {
  statTree: 1,
  readMany: 1,
  readRange: 1,
  glob: 1,
  grep: 1,
  facts: 1,
};

/** A call as it is sent. */
export interface PreparedCall {
  readonly args: unknown[];
  /** What stays with the caller. */
  readonly longCall?: LongCall;
}

/** Takes out of a call what can't cross a port. */
export function splitLongCall(method: string, args: readonly unknown[]): PreparedCall {
  const slot = getOwn(fileSystemLongCalls, method);
  if (slot === undefined) return { args: [...args] };
  const options = args[slot];
  if (typeof options !== 'object' || options === null) {
    const endsWithoutOptions = args.length === slot + 1 && options === undefined;
    return { args: endsWithoutOptions ? args.slice(0, slot) : [...args] };
  }
  const { signal, onProgress, ...rest } = options as LongCall;
  const sent = args.with(slot, Reflect.ownKeys(rest).length > 0 ? rest : undefined);
  while (sent.length > 0 && sent.at(-1) === undefined) sent.pop();
  return { args: sent, longCall: { ...(signal && { signal }), ...(onProgress && { onProgress }) } };
}

/** Puts the serving side's own signal and progress where the operation looks for them. */
export function joinLongCall(
  method: string,
  args: readonly unknown[],
  longCall: Required<LongCall>,
): unknown[] {
  if (method === 'apply') return [{ ...(args[0] as object), signal: longCall.signal }];
  const slot = getOwn(fileSystemLongCalls, method);
  if (slot === undefined) return [...args];
  const joined = [...args];
  joined[slot] = { ...(args[slot] as object | undefined), ...longCall };
  return joined;
}
