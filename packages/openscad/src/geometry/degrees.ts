// Angles are in degrees, and right angles have to come out exactly: parts that are turned by them must fit.
// The last digits count as well: libraries round such results up to find out how many steps they take.

const RADIANS = Math.PI / 180;
const ROUNDING = 3e-14; // what a whole angle may miss by, in degrees

export function sinDegrees(angle: number): number {
  const turned = ((angle % 360) + 360) % 360;
  if (turned >= 180) return -firstHalfSine(turned - 180);
  return firstHalfSine(turned);
}

export function cosDegrees(angle: number): number {
  return sinDegrees(90 - Math.abs(angle % 360));
}

export function tanDegrees(angle: number): number {
  const turned = ((angle % 180) + 180) % 180;
  if (turned === 90) return Math.sign(sinDegrees(angle)) * Infinity;
  if (turned === 45) return 1;
  if (turned === 135) return -1;
  return turned > 90 ? -Math.tan((180 - turned) * RADIANS) : Math.tan(turned * RADIANS);
}

export function asinDegrees(sine: number): number {
  const angle = Math.asin(sine) * (180 / Math.PI);
  return sinDegrees(Math.round(angle)) === sine ? Math.round(angle) : angle;
}

export function acosDegrees(cosine: number): number {
  const angle = Math.acos(cosine) * (180 / Math.PI);
  return cosDegrees(Math.round(angle)) === cosine ? Math.round(angle) : angle;
}

export function atanDegrees(tangent: number): number {
  const angle = Math.atan(tangent) * (180 / Math.PI);
  return tanDegrees(Math.round(angle)) === tangent ? Math.round(angle) : angle;
}

export function atan2Degrees(y: number, x: number): number {
  const angle = Math.atan2(y, x) * (180 / Math.PI);
  const whole = Math.round(angle);
  return Math.abs(angle - whole) < ROUNDING ? whole : angle;
}

function firstHalfSine(angle: number): number {
  const acute = angle > 90 ? 180 - angle : angle;
  if (acute === 0) return 0;
  if (acute === 30) return 0.5;
  if (acute === 45) return Math.SQRT1_2;
  if (acute === 60) return Math.sqrt(3) / 2;
  if (acute === 90) return 1;
  // The cosine is the more exact one above 45 degrees.
  return acute > 45 ? Math.cos((90 - acute) * RADIANS) : Math.sin(acute * RADIANS);
}
