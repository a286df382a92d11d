import type { Value } from '../values/values.ts';
import type { FunctionCall } from './functions.ts';
import { MOST_STEPS } from './run.ts';

/**
 * `rands(from, to, count, seed)`. A seed gives the same numbers everywhere, so models keep their look. Without one, they
 * are others for each model, but the same whenever it runs: files and prints run it again, and shall be what was seen.
 */
export function randomNumbers(
  [from, to, count, seed]: readonly Value[],
  { warn, chance }: FunctionCall,
): Value {
  if (typeof from !== 'number' || typeof to !== 'number' || typeof count !== 'number') {
    warn('It takes a lower limit, an upper limit and a count.');
    return undefined;
  }
  if (!(count <= MOST_STEPS)) {
    warn(`It gives no more than ${MOST_STEPS} numbers.`);
    return undefined;
  }
  const next = typeof seed === 'number' ? seededNumbers(seed) : chance();
  return Array.from({ length: Math.max(0, Math.trunc(count)) }, () => from + (to - from) * next());
}

const LENGTH = 624;
const DISTANCE = 397;

/** The Mersenne Twister with 32 bits, two of whose numbers make one with the precision of a double. */
function seededNumbers(seed: number): () => number {
  const state = new Uint32Array(LENGTH);
  state[0] = wordOfSeed(seed);
  for (let index = 1; index < LENGTH; index += 1) {
    const previous = state[index - 1]!;
    state[index] = Math.imul(1_812_433_253, previous ^ (previous >>> 30)) + index;
  }
  let place = LENGTH;
  const next = (): number => {
    if (place === LENGTH) {
      twist(state);
      place = 0;
    }
    let word = state[place]!;
    place += 1;
    word ^= word >>> 11;
    word ^= (word << 7) & 0x9d2c_5680;
    word ^= (word << 15) & 0xefc6_0000;
    return (word ^ (word >>> 18)) >>> 0;
  };
  return () => {
    const low = next();
    return (next() + low / 2 ** 32) / 2 ** 32;
  };
}

const PRIME = 2n ** 31n - 1n;

/** OpenSCAD takes seeds modulo a prime, where a fraction is what its denominator times gives the numerator. */
function wordOfSeed(seed: number): number {
  if (Number.isNaN(seed)) return 0;
  if (!Number.isFinite(seed)) return 314_159 * Math.sign(seed);
  let size = Math.abs(seed);
  let word = 1n;
  for (; !Number.isInteger(size); size *= 2) word = (word << 30n) % PRIME; // 2³⁰ halves a number there
  return Number((BigInt(size) * word) % PRIME) * Math.sign(seed);
}

function twist(state: Uint32Array): void {
  for (let index = 0; index < LENGTH; index += 1) {
    const word = (state[index]! & 0x8000_0000) | (state[(index + 1) % LENGTH]! & 0x7fff_ffff);
    const mask = (word & 1) === 1 ? 0x9908_b0df : 0;
    state[index] = state[(index + DISTANCE) % LENGTH]! ^ (word >>> 1) ^ mask;
  }
}
