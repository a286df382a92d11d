/*
 * Replaces sweepSketch and loftWith of the library's sketches by versions that check the profiles
 * and then call the earlier methods. A loft has its profiles at hand and checks them first. The
 * outline of a sweep exists only once the library calls back with a plane, so there the check
 * wraps the callback.
 */
import type { Sketch } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

type Sweep = (this: Sketch, place: unknown, ...settings: readonly unknown[]) => unknown;
type Loft = (this: Sketch, others: unknown, ...settings: readonly unknown[]) => unknown;

/** Names the fault where a sweep or a loft is given no single outline. The library only misses its wire. */
export function refuseOtherProfiles({ Sketch }: ReplicadLibrary): void {
  // Both methods must be taken before the assignment below, or the new ones would call themselves.
  const sweepSketch = Sketch.prototype.sweepSketch as Sweep;
  const loftWith = Sketch.prototype.loftWith as Loft;
  Object.assign(Sketch.prototype, {
    sweepSketch(this: Sketch, ...[place, ...settings]: Parameters<Sweep>) {
      if (typeof place !== 'function') {
        throw new TypeError(
          'A sweep says where its outline belongs: "path.sweepSketch((plane) => outline.sketchOnPlane(plane))".',
        );
      }
      const placeOutline = (...at: unknown[]) => {
        const outline: unknown = place(...at);
        refuseOthers(outline, 'A sweep', 'sketchOnPlane(plane)');
        return outline;
      };
      return sweepSketch.call(this, placeOutline, ...settings);
    },
    loftWith(this: Sketch, ...[others, ...settings]: Parameters<Loft>) {
      // One sketch and a list of them both become a flat list.
      for (const other of [others].flat()) refuseOthers(other, 'A loft', "sketchOnPlane('XY', 30)");
      return loftWith.call(this, others, ...settings);
    },
  });
}

function refuseOthers(profile: unknown, user: string, place: string): void {
  // A callback that returns nothing ends up below too, as undefined has no wire.
  if ((profile as Partial<Sketch> | undefined)?.wire) return;
  throw new TypeError(
    `${user} takes an outline without holes, placed by ".${place}". Make a hole as a solid of its own, and cut that out.`,
  );
}
