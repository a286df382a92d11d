import type { RenderImageSettings } from '@zorlen/runtime';

const STEPS = 4096; // with fewer, dark colours would show bands
const BRIGHTEST = 4; // more light is as white

/** Gives the samples of a picture for linear light. */
export function createTones({
  toneMapping,
  exposure,
}: Pick<RenderImageSettings, 'toneMapping'> & { readonly exposure: number }): (
  light: number,
) => number {
  const samples = Uint8Array.from({ length: STEPS * BRIGHTEST + 1 }, (_, step) => {
    const light = (step / STEPS) * exposure;
    return encodeSrgb(toneMapping === 'neutral' ? soften(light) : Math.min(1, light));
  });
  return (light) => samples[Math.round(Math.min(BRIGHTEST, light) * STEPS)]!;
}

/** Leaves most tones alone, and lets bright ones come near to white without reaching it. */
function soften(light: number): number {
  const start = 0.76;
  const room = 1 - start;
  return light < start ? light : 1 - room ** 2 / (light - start + room);
}

/** The sample of a picture for linear light from 0 to 1. */
export function encodeSrgb(light: number): number {
  const encoded = light <= 0.0031308 ? 12.92 * light : 1.055 * light ** (1 / 2.4) - 0.055;
  return Math.round(encoded * 255);
}

/** Lays one colour over another, both as 0xBBGGRR. */
export function mix(behind: number, before: number, alpha: number): number {
  let mixed = 0;
  for (const shift of [0, 8, 16]) {
    const [from, to] = [(behind >> shift) & 255, (before >> shift) & 255];
    mixed |= Math.round(from + (to - from) * alpha) << shift;
  }
  return mixed;
}
