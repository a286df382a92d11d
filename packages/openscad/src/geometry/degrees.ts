// Angles are in degrees, and right angles have to come out exactly: parts that are turned by them must fit.

export function sinDegrees(angle: number): number {
  const turned = ((angle % 360) + 360) % 360;
  if (turned >= 180) return -firstHalfSine(turned - 180);
  return firstHalfSine(turned);
}

export function cosDegrees(angle: number): number {
  return sinDegrees(90 - Math.abs(angle % 360));
}

export function tanDegrees(angle: number): number {
  const cosine = cosDegrees(angle);
  return Math.abs(angle % 180) === 45
    ? Math.sign(sinDegrees(angle) * cosine)
    : sinDegrees(angle) / cosine;
}

export function arcDegrees(radians: number): number {
  const angle = (radians * 180) / Math.PI;
  const whole = Math.round(angle);
  return Math.abs(angle - whole) < 1e-12 ? whole : angle;
}

function firstHalfSine(angle: number): number {
  const acute = angle > 90 ? 180 - angle : angle;
  if (acute === 0) return 0;
  if (acute === 30) return 0.5;
  if (acute === 90) return 1;
  // The cosine is the more exact one above 45 degrees.
  return acute > 45 ? Math.cos(((90 - acute) * Math.PI) / 180) : Math.sin((acute * Math.PI) / 180);
}
