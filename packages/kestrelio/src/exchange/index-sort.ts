type Compare = (a: number, b: number) => number;

/** Stretches up to this length are sorted by insertion. */
const SHORT = 15;

/**
 * The order of n entries: a permutation of their indices. The steps are fixed, since files keep the order that equal
 * entries get here, and it isn't theirs.
 */
export function _argsortQuick(n: number, compare: Compare): Uint32Array {
  const t = Uint32Array.from({ length: n }, (_, index) => index);
  const less = (a: number, b: number) => compare(a, b) < 0;
  const swap = (i: number, j: number) => {
    [t[i], t[j]] = [t[j]!, t[i]!];
  };
  const pending: (readonly [low: number, high: number, depth: number])[] = [
    [0, n - 1, n < 2 ? 0 : 2 * (31 - Math.clz32(n))],
  ];
  while (pending.length > 0) {
    let [lo, hi, depth] = pending.pop()!;
    if (depth < 0) {
      _aheapsort(t, lo, hi - lo + 1, compare);
      continue;
    }
    while (hi - lo > SHORT) {
      const middle = lo + ((hi - lo) >> 1);
      if (less(t[middle]!, t[lo]!)) swap(middle, lo);
      if (less(t[hi]!, t[middle]!)) swap(hi, middle);
      if (less(t[middle]!, t[lo]!)) swap(middle, lo);
      const pivot = t[middle]!;
      swap(middle, hi - 1);
      let [i, j] = [lo, hi - 1];
      for (;;) {
        do i += 1;
        while (less(t[i]!, pivot));
        do j -= 1;
        while (less(pivot, t[j]!));
        if (i >= j) break;
        swap(i, j);
      }
      swap(i, hi - 1);
      depth -= 1;
      if (i - lo < hi - i) {
        pending.push([i + 1, hi, depth]);
        hi = i - 1;
      } else {
        pending.push([lo, i - 1, depth]);
        lo = i + 1;
      }
    }
    for (let place = lo + 1; place <= hi; place += 1) {
      const held = t[place]!;
      let at = place;
      for (; at > lo && less(held, t[at - 1]!); at -= 1) t[at] = t[at - 1]!;
      t[at] = held;
    }
  }
  return t;
}

/** Sorts `count` entries of a permutation from `start` on, in place. */
export function _aheapsort(t: Uint32Array, start: number, count: number, compare: Compare): void {
  const base = start - 1; // children are found by counting from 1
  const sift = (held: number, from: number, size: number) => {
    let i = from;
    for (let j = 2 * i; j <= size; j = 2 * i) {
      if (j < size && compare(t[base + j]!, t[base + j + 1]!) < 0) j += 1;
      if (compare(held, t[base + j]!) >= 0) break;
      t[base + i] = t[base + j]!;
      i = j;
    }
    t[base + i] = held;
  };
  for (let l = count >> 1; l > 0; l -= 1) sift(t[base + l]!, l, count);
  for (let size = count; size > 1;) {
    const held = t[base + size]!;
    t[base + size] = t[base + 1]!;
    size -= 1;
    sift(held, 1, size);
  }
}
