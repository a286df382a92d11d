// Finding the top of the stock with the probe.

import { workOffsets } from '@zorlen/runtime/machines/gcode';
import { carveraCommands, softMinimum } from '../device-values.ts';
import type { CarveraMill } from './mill.ts';
import { endProcedure, type Procedure } from './procedures.ts';

// Millimetres, and millimetres a minute: slow enough for the probe to stop in time.
const REACH = 30;
const FEED = 100;
const LIFT = 5;
const LONGEST = (2 * 60_000 * REACH) / FEED; // milliseconds

/** The lines that move the probe down as far as it may have to go, and never out of the travel. */
export function probingLines({ status }: CarveraMill): readonly string[] {
  const room = Math.floor((status?.machine.z ?? 0) - softMinimum.z);
  const reach = Math.min(REACH, Math.max(1, room));
  return ['G21 G91', carveraCommands.probeDown(reach, FEED), 'G90'];
}

export const probingSteps = [
  { id: 'touch', label: 'Touch the stock', actor: 'machine' },
  { id: 'zero', label: 'Set the zero and lift the probe', actor: 'machine' },
] as const;

/** Sets the zero only once the mill says that the probe has touched something. Without that, the old one stays. */
export async function followProbing(mill: CarveraMill, procedure: Procedure): Promise<void> {
  const { signal, facts } = mill;
  const answer = await mill.waitForText(/^\[PRB:.*:[01]\]/, { signal, timeout: LONGEST });
  if (procedure.state !== 'in-progress') return; // it was stopped, or has halted
  if (!answer?.endsWith(':1]')) {
    endProcedure(procedure, 'failed', mill.time, 'The probe touched nothing.');
  } else {
    procedure.index = 1;
    const place = workOffsets.indexOf(facts.workOffset) + 1;
    const { offsets } = carveraCommands;
    try {
      await mill.send([`G10 L20 P${place} Z0`, `G91 G0 Z${LIFT}`, 'G90', offsets]);
      procedure.index = probingSteps.length;
      endProcedure(procedure, 'succeeded', mill.time);
    } catch {
      endProcedure(procedure, 'unknown', mill.time, 'The link dropped while the zero was set.');
    }
  }
  mill.changes.emit();
}
