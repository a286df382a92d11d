const TURN = 6.283185307179586;

// The coefficients of the Taylor series, from t to t¹⁹.
const coefficients = [TURN];
for (let power = 3; power <= 19; power += 2) {
  coefficients.push((-coefficients.at(-1)! * TURN * TURN) / (power * (power - 1)));
}
const [c1, c3, c5, c7, c9, c11, c13, c15, c17, c19] = coefficients as [
  ...[number, number, number, number, number],
  ...[number, number, number, number, number],
];

/**
 * The sine of an angle in whole turns, to 15 digits. `Math.sin` may differ in its last digit between engines and
 * processors; additions and products may not, so these bytes are the same everywhere.
 */
export function sineOfTurns(turns: number): number {
  let t = turns - Math.floor(turns + 0.5);
  if (t > 0.25) t = 0.5 - t;
  else if (t < -0.25) t = -0.5 - t;
  if (t === 0.25 || t === -0.25) return 4 * t;
  const s = t * t;
  const high = s * (c11 + s * (c13 + s * (c15 + s * (c17 + s * c19))));
  return t * (c1 + s * (c3 + s * (c5 + s * (c7 + s * (c9 + high)))));
}
