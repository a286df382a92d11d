import { seemsBinary } from '@zorlen/filesystem/client';
import { applyHunks, changesBeside, diffHunks, splitLines } from './lines.ts';

/** The side whose change counts where both sides changed the same. Without one, that is a conflict. */
export type Preference = 'ours' | 'theirs';

export type TextMerge =
  | { readonly status: 'merged'; readonly text: string }
  | {
      readonly status: 'conflicted';
      /** "analysis-limit": the texts are too long to be compared. */
      readonly reason: 'overlap' | 'analysis-limit';
    };

const strictText = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/** The text of a file, which gives the same bytes again. Nothing for any other encoding than UTF-8. */
export function decodeText(content: Uint8Array): string | undefined {
  if (seemsBinary(content)) return undefined;
  try {
    return strictText.decode(content);
  } catch {
    return undefined;
  }
}

export interface TextSides {
  readonly base: string;
  readonly ours: string;
  readonly theirs: string;
}

/** For longer ones, the lists of their lines would take gigabytes. */
const longestText = 4 * 1024 * 1024; // UTF-16 code units

export function mergeText(texts: TextSides, prefer?: Preference): TextMerge {
  if (Object.values(texts).some((text: string) => text.length > longestText)) {
    return { status: 'conflicted', reason: 'analysis-limit' };
  }
  const base = splitLines(texts.base);
  const ours = diffHunks(base, splitLines(texts.ours));
  const theirs = ours && diffHunks(base, splitLines(texts.theirs));
  if (!ours || !theirs) return { status: 'conflicted', reason: 'analysis-limit' };
  const [kept, others] = prefer === 'theirs' ? [theirs, ours] : [ours, theirs];
  const { free, colliding } = changesBeside(base, kept, others);
  if (!prefer && colliding.length > 0) return { status: 'conflicted', reason: 'overlap' };
  return { status: 'merged', text: applyHunks(base, [...kept, ...free]).join('') };
}
