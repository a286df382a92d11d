/*
 * Runs the text of a drawing through a chain of rewrites, each taking what the one before
 * returned.
 */
import { drawnClones } from './clones.ts';
import { plainCorners } from './corners.ts';
import { plainDrawings } from './drawings.ts';
import { withoutHidden } from './hidden.ts';
import { plainOutlines } from './outlines.ts';
import { plainSize } from './size.ts';
import { plainTransforms } from './transforms.ts';
import { withoutUnseen } from './unseen.ts';

/** Writes a drawing as the library's reader understands it. */
export function plainSvg(svg: string): string {
  // The order matters: clones need their originals before definitions are dropped, and become
  // nested drawings that must turn into groups. Round corners become arcs, which the outlines then
  // replace with curves.
  const steps = [
    withoutUnseen,
    drawnClones,
    plainDrawings,
    withoutHidden,
    plainTransforms,
    plainCorners,
    plainOutlines,
    plainSize,
  ];
  return steps.reduce((drawing, step) => step(drawing), svg);
}
