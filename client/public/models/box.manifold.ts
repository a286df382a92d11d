/*
 * Extrudes a rounded outline to a block, then cuts the inside and a sideways cylinder out of it.
 */
import {
  CrossSection,
  Manifold,
} from 'manifold-3d/manifoldCAD';

export const defaultParams = {
  width: 60,
  depth: 40,
  height: 25,
  wall: 2,
  corner: 6,
};

/** An open, rounded box with a hole for a cable. */
export default function main({
  width,
  depth,
  height,
  wall,
  corner,
}: typeof defaultParams) {
  // The offset gives back what the square lacks: 60 - 12 + 2 * 6 = 60, now with round corners.
  const outline = CrossSection.square(
    [width - 2 * corner, depth - 2 * corner],
    true,
  ).offset(corner);
  const body = outline.extrude(height);
  // Raised by the wall, it leaves a floor and passes the top, 27 against 25.
  const inside = outline
    .offset(-wall)
    .extrude(height)
    .translate([0, 0, wall]);
  const hole = Manifold.cylinder(4 * wall, 3, 3, 0, true)
    .rotate([0, 90, 0])
    .translate([width / 2, 0, height / 2]);
  return Manifold.difference([body, inside, hole]);
}
