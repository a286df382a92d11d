import type { ReplicadLibrary } from './replicad-library.ts';
import { warnOfModel } from './warnings.ts';

/**
 * Warns of projections that the library draws from the opposite side. A plate that is cut by such a drawing comes out
 * mirrored. Published models may rely on these drawings, so they stay as they are.
 */
export function warnOfOppositeSides(library: ReplicadLibrary): ReplicadLibrary {
  return {
    ...library,
    drawProjection(shape, side) {
      const opposite = typeof side === 'string' && oppositeSides.get(side);
      if (opposite) {
        const [shown, meant, instead] = opposite;
        warnOfModel(
          `drawProjection(…, "${side}") shows the part from ${shown}. To see it from ${meant}, write ${instead}.`,
        );
      }
      return library.drawProjection(shape, side);
    },
  };
}

const oppositeSides: ReadonlyMap<string, readonly [shown: string, meant: string, instead: string]> =
  new Map([
    ['top', ['below', 'above', '"XY" in place of "top"']],
    ['bottom', ['above', 'below', 'lookFromPlane("top") in place of "bottom"']],
    ['right', ['the left', 'the right', '"YZ" in place of "right"']],
    ['left', ['the right', 'the left', 'lookFromPlane("right") in place of "left"']],
  ]);
