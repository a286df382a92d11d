import type { Blueprint } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

type Radius = Parameters<ReplicadLibrary['roundedRectangleBlueprint']>[2];

/**
 * Draws rectangles that are as wide as their round ends. The library begins with the line below the first arc, which
 * these don't have. So upright ones are drawn lying, and turned.
 */
export function drawUprightSlots(library: ReplicadLibrary): ReplicadLibrary {
  const { Drawing, roundedRectangleBlueprint: drawByLibrary } = library;

  function roundedRectangleBlueprint(width: number, height: number, radius: Radius = 0): Blueprint {
    const { rx = 0, ry = 0 } = typeof radius === 'number' ? { rx: radius, ry: radius } : radius;
    const [across, along] = [Math.min(rx, width / 2), Math.min(ry, height / 2)];
    const startsWithArc = across > 0 && across === along && across === width / 2;
    if (!startsWithArc) return drawByLibrary(width, height, radius);
    if (across === height / 2) return library.drawCircle(across).blueprint;
    return drawByLibrary(height, width, across).rotate(90);
  }

  const drawRoundedRectangle = (width: number, height: number, radius?: Radius) =>
    new Drawing(roundedRectangleBlueprint(width, height, radius));
  return {
    ...library,
    roundedRectangleBlueprint,
    drawRoundedRectangle,
    drawRectangle: drawRoundedRectangle,
    sketchRoundedRectangle: (width, height, radius, { plane, origin } = {}) =>
      roundedRectangleBlueprint(width, height, radius).sketchOnPlane(
        plane as never,
        origin,
      ) as never,
  };
}
