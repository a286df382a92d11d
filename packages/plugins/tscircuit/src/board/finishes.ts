/*
 * Derives the finish type and the list of names from one table, so a new entry reaches both.
 */
import type { Color } from './colors.ts';

/** How exposed copper is protected, in sRGB. */
export const finishes = {
  enig: { color: [0.95, 0.78, 0.42], roughness: 0.28 },
  hasl: { color: [0.82, 0.83, 0.84], roughness: 0.3 },
  silver: { color: [0.9, 0.9, 0.88], roughness: 0.22 },
  osp: { color: [0.85, 0.47, 0.32], roughness: 0.35 },
} as const satisfies Record<string, { readonly color: Color; readonly roughness: number }>;

export type Finish = keyof typeof finishes;

/**
 * The cast promises at least one name, which holds while the table has an entry.
 */
export const finishNames = Object.keys(finishes) as [Finish, ...Finish[]];
export const defaultFinish: Finish = 'enig';
