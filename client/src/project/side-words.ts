import type { ResolutionFacet, SavedSide } from '@zorlen/revisions/channel';
import { whenOf } from './revision-words.ts';

/** What people read of the two sides of a conflict. */
export type SideWords = Readonly<Record<'ours' | 'theirs', WordsOfSide>>;

interface WordsOfSide {
  /** Stands above what the side has: "Wider-foot", or "ada-laptop, 9:33". */
  readonly title: string;
  /** Follows on what is done with a file: "as in Wider-foot". */
  readonly as: string;
  /** The button that takes its version, or only its part where both have changed the same. */
  readonly keep: (what: KeptPart) => string;
}

export type KeptPart = 'file' | 'lines' | 'values';

export function wordsOfSides({
  labels: [ours = '', theirs = ''] = [],
  computers: [here, there] = [],
}: Pick<ResolutionFacet, 'labels' | 'computers'>): SideWords {
  if (here && there) return { ours: ofComputer(here), theirs: ofComputer(there) };
  if (ours !== theirs) return { ours: ofBranch(ours), theirs: ofBranch(theirs) };
  return {
    ours: { title: 'Yours', as: 'as you wrote it', keep: (what) => `Keep your ${what}` },
    theirs: { title: 'Saved', as: 'as it is saved', keep: (what) => `Keep the saved ${what}` },
  };
}

function ofBranch(name: string): WordsOfSide {
  return { title: name, as: `as in ${name}`, keep: (what) => `Keep the ${what} of ${name}` };
}

function ofComputer({ person, computer, isHere, savedAt }: SavedSide): WordsOfSide {
  const time = whenOf(savedAt);
  if (person !== undefined) {
    const title = `${person}, ${time}`;
    return { title, as: `like ${title}`, keep: (what) => `Keep the ${what} of ${title}` };
  }
  const title = isHere ? 'This computer' : (computer ?? 'Another device');
  const name = isHere ? 'this computer' : (computer ?? 'another device');
  return {
    title: `${title}, ${time}`,
    as: `as on ${name}, ${time}`,
    keep: (what) => `Keep the ${what} of ${name}, ${time}`,
  };
}
