/** A measure without the last digits, in which geometry that was worked out is never exact. */
export const _reported = (value: number): number => Number(value.toFixed(9));
