/**
 * The sine of an angle in whole turns, to 13 digits. `Math.sin` may differ in its last digit between engines and
 * processors; additions and products may not, so these bytes are the same everywhere.
 */
export function sineOfTurns(turns: number): number {
  let rest = turns - Math.floor(turns + 0.5);
  if (rest > 0.25) rest = 0.5 - rest;
  else if (rest < -0.25) rest = -0.5 - rest;
  const angle = rest * 6.283185307179586;
  const square = angle * angle;
  let sum = 1;
  // The Taylor series up to the 19th power, from its end.
  for (let power = 18; power > 0; power -= 2) sum = 1 - (square * sum) / (power * (power + 1));
  return angle * sum;
}
