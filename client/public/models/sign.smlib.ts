/*
 * Lifts the extruded text onto a plate with a handle, and returns two coloured solids. The letters
 * have to be made first, as their measured box decides the width of the plate and the span of the
 * handle.
 */
import {
  Circle,
  extrude,
  RoundedRectangle,
  Spline,
  sweep,
  Text,
} from 'kestrelio';

export const defaultParams = {
  text: 'Qiv',
  letterHeight: 18,
  margin: 10,
  thickness: 4,
};

/** A sign as long as its text, with a bent handle. */
export function main({
  text,
  letterHeight,
  margin,
  thickness,
}: typeof defaultParams) {
  const letters = extrude(
    Text(text, letterHeight),
    2,
  ).translate([0, 0, thickness]);
  const width = letters.bbox().size.x + 2 * margin;
  // Goes by the nominal size, not the measured box: 18 + 20 = 38.
  const height = letterHeight + 2 * margin;
  const plate = extrude(
    RoundedRectangle(width, height, 5),
    thickness,
  );

  const middle = thickness / 2;
  const foot = height / 2 - 1; // inside the plate
  const path = Spline(
    [-width / 3, foot, middle],
    [0, height, middle],
    [width / 3, foot, middle],
  );
  const handle = sweep(Circle(middle * 0.75), path);
  return [
    plate.fuse(handle).named('Sign').colored('steelblue'),
    letters.named('Letters').colored('white'),
  ];
}
