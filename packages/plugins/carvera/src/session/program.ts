/*
 * Reads a stored program into memory and says whether the mill can take one at this moment. The
 * refusal is a receipt that the mill itself makes, and undefined means that nothing stands in the
 * way. It describes only the moment of the call, so a caller that awaits something afterwards has
 * to ask again.
 */
import { concatBytes, type JsonValue } from '@zorlen/core';
import type { MachineArtifactReference, MachineReceipt } from '@zorlen/runtime/machines';
import { notConnected } from './admission.ts';
import type { CarveraMill } from './mill.ts';
import { isIdle } from './procedures.ts';

const maximumProgramBytes = 64 * 1024 * 1024; // some two million lines: days of cutting

/** What the person chose in the form for starting a job. */
export const workOffsetIn = (values: JsonValue) =>
  (values as { readonly workOffset?: string }).workOffset ?? 'G54';

export async function readProgram(
  { options }: CarveraMill,
  artifact: MachineArtifactReference,
  signal: AbortSignal,
): Promise<Uint8Array> {
  const request = { artifact, maximumBytes: maximumProgramBytes, signal };
  const chunks: Uint8Array[] = [];
  for await (const chunk of options.runtime.readArtifact(request)) chunks.push(chunk);
  // A single chunk is handed on as it came, which saves a second copy of what may be many
  // megabytes.
  return chunks.length === 1 ? chunks[0]! : concatBytes(chunks);
}

/** Why the mill can take no program now. */
export function refusalNow(mill: CarveraMill): MachineReceipt | undefined {
  const { status, facts } = mill;
  if (!status || !mill.isOpen) return mill.rejected(notConnected.code, notConnected.message);
  // This comes before the idle check, because a mill that cuts is not idle either and would get
  // the vaguer message.
  if (facts.run || facts.pendingStart) {
    return mill.rejected('MACHINE_ACTION_RUN_ACTIVE', 'Another program is running.');
  }
  if (mill.upload) return mill.rejected('MACHINE_ACTION_BUSY', 'Another program is being sent.');
  // An idle status alone is not enough: a mill that is holding is refused too.
  if (isIdle(status) && !mill.isHolding) return undefined;
  return mill.rejected(
    'MACHINE_ACTION_PRECONDITION_FAILED',
    'The machine must be idle to start a program.',
  );
}

export const stopped = (mill: CarveraMill) =>
  mill.rejected('MACHINE_UNAVAILABLE', 'The machine was stopped before the program started.');
