const CALM_MILLISECONDS = 900; // of no key, after which somebody reads what is wrong

let calmAt = 0;

export function noteKey(): void {
  calmAt = performance.now() + CALM_MILLISECONDS;
}

/** Milliseconds until what is wrong can be told: half-typed code is built too, and nearly always wrong. */
export function untilCalm(): number {
  return Math.max(0, calmAt - performance.now());
}
