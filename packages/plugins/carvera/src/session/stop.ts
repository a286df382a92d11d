import { CodedError } from '@zorlen/core';
import type { MachineReceipt } from '@zorlen/runtime/machines';
import { realtime } from '../device-values.ts';
import { carveraRealtime } from '../link/frames.ts';
import type { CarveraMill } from './mill.ts';

/** Goes out before anything else, and ends whatever is under way. */
export function stopMill(mill: CarveraMill, operationId: string): Promise<MachineReceipt> {
  const { facts } = mill;
  return facts.receipts.once(operationId, async () => {
    if (!mill.isOpen) return mill.unknown('The Carvera is not connected.');
    const stopping = mill.write(carveraRealtime(realtime.stop));
    mill.stops += 1;
    if (facts.run) facts.run.endedBy = 'stop';
    mill.upload?.fail(new CodedError('CARVERA_STOPPED', 'The mill was stopped.'));
    facts.timedSpindle = undefined;
    try {
      await stopping;
    } catch {
      return mill.unknown('The link dropped while stopping.');
    }
    facts.procedures.failAll('Stopped from Qiv.', mill.time);
    mill.changes.emit();
    return mill.accepted();
  });
}
