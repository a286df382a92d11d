import type { MachineReceipt } from '@zorlen/runtime/machines';
import { realtime } from '../device-values.ts';
import { carveraRealtime } from '../link/frames.ts';
import type { CarveraStatus } from '../link/lines.ts';
import type { CarveraMill } from './mill.ts';

const SHOWS_WITHIN = 2000; // milliseconds; a mill that hears answers within a tenth of a second
const STOPPED = 'Stopped from Qiv.';

/** Goes out before anything else, and ends whatever is under way. It is done once the mill shows it. */
export function stopMill(mill: CarveraMill, operationId: string): Promise<MachineReceipt> {
  const { facts } = mill;
  return facts.receipts.once(operationId, async () => {
    if (!mill.isOpen) return mill.unknown('The Carvera is not connected.');
    const sending = mill.write(carveraRealtime(realtime.stop));
    mill.noteStop();
    facts.ending('stop');
    facts.procedures.stopping(STOPPED);
    const hasStopped = await showsRest(mill, sending);
    if (!hasStopped) {
      return mill.unknown(
        mill.isOpen ? 'The mill doesn’t answer.' : 'The link dropped while stopping.',
      );
    }
    mill.confirmStop();
    facts.spindleStopped();
    facts.procedures.failAll(STOPPED, mill.time);
    mill.changes.emit();
    return mill.accepted();
  });
}

/** Whether the mill comes to rest once the stop is sent: a written byte has stopped nothing yet. */
export async function showsRest(mill: CarveraMill, sending: Promise<void>): Promise<boolean> {
  const resting = mill.waitFor(restAfter(mill.facts.status, mill), SHOWS_WITHIN);
  const asking = sending.then(() => mill.write(carveraRealtime(realtime.ask)));
  return Promise.race([
    resting,
    asking.then(
      () => resting,
      () => false,
    ),
  ]);
}

/**
 * Whether the mill shows that it rests since it had the last status. One that comes now may have been on its way before the
 * stop: of a mill that seemed to rest already, only the next one tells anything.
 */
function restAfter(before: CarveraStatus | undefined, { facts }: CarveraMill): () => boolean {
  let last = before;
  let heard = 0;
  return () => {
    const { status } = facts;
    if (status === undefined) return false;
    if (status !== last) heard += 1;
    last = status;
    return isAtRest(status) && (heard > 1 || (heard === 1 && status.state !== before?.state));
  };
}

const isAtRest = ({ state, playing, atc }: CarveraStatus) =>
  !playing && atc === undefined && (state === 'Alarm' || state === 'Idle' || state === 'Sleep');
