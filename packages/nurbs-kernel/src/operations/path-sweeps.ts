import type { PathSweepCalls, RawCalls } from '../contract.ts';
import type { Kernel } from '../objects.ts';
import { notSupported } from '../runtime/failures.ts';

/** What curves sweep along a path. */
export function pathSweepCalls(_kernel: Kernel): Pick<RawCalls, keyof PathSweepCalls> {
  const refuse = () => {
    throw notSupported('curves do not sweep along paths yet', 'extrude or revolve them');
  };
  return {
    linear_sweep: refuse,
    curve_sweep: refuse,
    oriented_sweep: refuse,
    planar_path_sweep: refuse,
  };
}
