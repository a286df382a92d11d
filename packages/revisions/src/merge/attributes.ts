import {
  generatedGitattributesContent,
  generatedTrackedPatterns,
  withEmptyBlock,
} from '../large-objects/generated-blocks.ts';
import type { Sides } from './json.ts';
import { decodeText, mergeText } from './text.ts';

/**
 * Merges attributes in which both sides have lines of the application, such as one for each large file. Nobody is asked about
 * those: a line stays unless one side has taken it out. Returns nothing where the person's own lines can't be merged.
 */
export function mergeAttributes({
  base = new Uint8Array(),
  ours,
  theirs,
}: Omit<Sides<Uint8Array>, 'base'> & {
  readonly base?: Uint8Array | undefined;
}): Uint8Array | undefined {
  const texts = { base: decodeText(base), ours: decodeText(ours), theirs: decodeText(theirs) };
  const { base: before, ours: our, theirs: their } = texts;
  if (before === undefined || our === undefined || their === undefined) return undefined;
  const merge = mergeText({
    base: withEmptyBlock(before),
    ours: withEmptyBlock(our),
    theirs: withEmptyBlock(their),
  });
  if (merge.status !== 'merged') return undefined;
  const [known, own, others] = [before, our, their].map(generatedTrackedPatterns) as [
    Set<string>,
    Set<string>,
    Set<string>,
  ];
  const removed = known.difference(own.intersection(others));
  const patterns = own.union(others).difference(removed);
  return new TextEncoder().encode(generatedGitattributesContent(merge.text, [], patterns));
}
