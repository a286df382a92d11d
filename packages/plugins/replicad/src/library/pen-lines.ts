import type { BaseSketcher2d, Point2D } from 'replicad';
import type { ReplicadLibrary } from './replicad-library.ts';

/** Names the fault when a pen can't draw a line. The library only says that an object has been deleted. */
export function refuseEmptyLines({ BaseSketcher2d }: ReplicadLibrary): void {
  const { lineTo } = BaseSketcher2d.prototype;
  Object.assign(BaseSketcher2d.prototype, {
    lineTo(this: BaseSketcher2d, end: Point2D) {
      const start = this.penPosition;
      if (start[0] === end[0] && start[1] === end[1]) {
        throw new Error(
          `A line must have a length, but this one ends where it begins: at [${end.join(', ')}].`,
        );
      }
      if (end.some((size) => isNaN(Number(size)))) {
        throw new Error(
          `A line must end at two numbers, but this one ends at [${end.join(', ')}]. Is a size missing?`,
        );
      }
      return lineTo.call(this, end);
    },
  });
}
