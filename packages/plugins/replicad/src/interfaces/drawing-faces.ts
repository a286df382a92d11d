/*
 * Turns closed drawings into flat faces, and refuses drawings with an open outline.
 */
import type { AnyShape, Drawing } from 'replicad';

type Profile = Drawing['innerShape'];

export function isClosedDrawing(drawing: Drawing): boolean {
  return isClosedProfile(drawing['innerShape']);
}

function isClosedProfile(profile: Profile): boolean {
  if (!profile) return false;
  // Compound profiles may nest, so the check goes down through their blueprints to the single
  // outlines; one open outline makes the whole drawing open.
  return 'blueprints' in profile ? profile.blueprints.every(isClosedProfile) : profile.isClosed();
}

/** The faces that a drawing bounds, lying in the XY plane. */
export function drawingFaces(drawing: Drawing): AnyShape {
  if (!isClosedDrawing(drawing)) {
    throw new TypeError('Only a drawing of closed profiles bounds faces.');
  }
  const sketch = drawing.sketchOnPlane('XY');
  return 'faces' in sketch ? sketch.faces() : sketch.face();
}
