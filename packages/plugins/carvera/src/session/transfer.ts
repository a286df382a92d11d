/*
 * Reads a program, offers it to the mill under its remote name and turns the way the upload ends
 * into a receipt. The upload object answers the mill's questions meanwhile; here its outcome is
 * only awaited.
 */
import { codeOf, onAbort } from '@zorlen/core';
import type { MachineArtifactReference, MachineReceipt } from '@zorlen/runtime/machines';
import { carveraCommands, carveraFrameType } from '../device-values.ts';
import { encodeCarveraFrame } from '../link/frames.ts';
import type { CarveraMill } from './mill.ts';
import { readProgram, refusalNow, stopped } from './program.ts';

export interface JobTransfer {
  readonly operationId: string;
  readonly artifact: MachineArtifactReference;
  readonly remoteName: string;
  readonly signal: AbortSignal;
}

/** Stores the program on the mill. Nothing moves. */
export async function transferJob(
  mill: CarveraMill,
  { artifact, remoteName, signal }: JobTransfer,
): Promise<MachineReceipt> {
  const refusal = refusalNow(mill);
  if (refusal) return refusal;
  const { stops } = mill;
  const bytes = await readProgram(mill, artifact, signal);
  // Reading takes time, and a stop or an abort in between must keep the upload from beginning at
  // all. The mill's state may have changed as well, hence the second refusal check.
  if (mill.stops !== stops || signal.aborted) return stopped(mill);
  const refusalByNow = refusalNow(mill);
  if (refusalByNow) return refusalByNow;
  // Begun before the command goes out, so that the upload is there when the mill first asks.
  const upload = mill.beginUpload(bytes);
  const forgetSignal = onAbort(signal, (reason) => {
    // Fails the upload first, so that the wait ends even if the cancel frame can't be written.
    upload.fail(reason);
    void mill.write(encodeCarveraFrame(carveraFrameType.fileCancel)).catch(() => undefined);
  });
  try {
    await mill.send([carveraCommands.upload(remoteName)]);
    const outcome = await upload.outcome;
    if (outcome === 'done') return mill.accepted({ transferId: remoteName });
    return mill.rejected(
      'MACHINE_ACTION_PROVIDER_REJECTED',
      'The program did not arrive as it was sent. Send it again.',
    );
  } catch (error) {
    if (signal.aborted || codeOf(error) === 'CARVERA_STOPPED') return stopped(mill);
    return codeOf(error) === 'CARVERA_UPLOAD_SILENT'
      ? mill.rejected('MACHINE_UNAVAILABLE', 'The machine stopped asking for the program.')
      : mill.rejected('MACHINE_UNAVAILABLE', 'The link dropped while the program was sent.');
  } finally {
    forgetSignal();
    mill.endUpload(upload);
  }
}
