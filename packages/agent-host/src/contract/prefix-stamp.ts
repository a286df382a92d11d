import { isPlainRecord } from '@zorlen/core';

/** Why the beginning of a request differs from the one before, so that its provider charges for all of it. */
export const prefixBreakCauses = [
  'definitions',
  'tools',
  'instructions',
  'settings',
  'compaction',
  'clearing',
  'attachment-eviction',
  'unsanctioned',
] as const;

export type PrefixBreakCause = (typeof prefixBreakCauses)[number];

/** What the request of an answer began with. It stands in the answer's metadata as `prefix`. */
export interface PrefixStamp {
  readonly digest: string;
  readonly system: string;
  readonly tools: string;
  readonly settings: string;
  readonly release?: string;
  /** The id of the last summary. */
  readonly summary?: string;
  readonly cleared?: number;
  readonly evicted?: number;
  readonly replayed?: number;
  readonly dropped?: number;
  readonly break?: PrefixBreakCause;
}

const required = ['digest', 'system', 'tools', 'settings'] as const;
const texts = ['release', 'summary'] as const;
const counts = ['cleared', 'evicted', 'replayed', 'dropped'] as const;

/** Fields of a wrong type are left out. Without one of the first four there is no stamp. */
export function readPrefixStamp(value: unknown): PrefixStamp | undefined {
  if (!isPlainRecord(value)) return undefined;
  if (!required.every((field) => typeof value[field] === 'string')) return undefined;
  const kept = [
    ...required,
    ...texts.filter((field) => typeof value[field] === 'string'),
    ...counts.filter((field) => typeof value[field] === 'number'),
    ...(prefixBreakCauses.includes(value.break as PrefixBreakCause) ? ['break'] : []),
  ];
  return Object.fromEntries(kept.map((field) => [field, value[field]])) as unknown as PrefixStamp;
}
