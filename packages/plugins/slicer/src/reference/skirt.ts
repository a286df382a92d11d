import { Clipper } from 'clipper2-ts';
import type { Layer } from './layers.ts';
import type { PrintHead } from './print-head.ts';
import { grow, PER_MM, type Region } from './region.ts';
import type { ReferenceSettings } from './settings.ts';

const DISTANCE = 5;
const SPEED = 20;
/** Fills the nozzle, which has oozed while it heated. */
const LOOPS = 2;

/** Lines around the model. Where the plate has no room for them, the walls begin the print. */
export function printSkirt(
  head: PrintHead,
  { outline, z, height }: Layer,
  { lineWidth, buildVolume }: ReferenceSettings,
): void {
  const outers = withoutHoles(outline);
  for (let loop = 0; loop < LOOPS; loop += 1) {
    // Where a part is nearly closed, growing closes it: no loop runs in there.
    const around = withoutHoles(grow(outers, DISTANCE + loop * lineWidth));
    const isOnPlate = around
      .flat()
      .every(
        ({ x, y }) =>
          x >= 0 && y >= 0 && x <= buildVolume.width * PER_MM && y <= buildVolume.depth * PER_MM,
      );
    if (!isOnPlate) return;
    if (loop === 0) {
      head.comment('FEATURE: Skirt');
      head.width = lineWidth;
      head.moveToLayer(z, height);
    }
    for (const contour of around) {
      const points = contour.map((point) => ({ x: point.x / PER_MM, y: point.y / PER_MM }));
      const last = points.at(-1)!;
      head.retract();
      head.raise();
      head.travel([last]);
      for (const { x, y } of points) head.extrude(x, y, SPEED);
    }
  }
}

const withoutHoles = (region: Region) => region.filter((contour) => Clipper.area(contour) > 0);
