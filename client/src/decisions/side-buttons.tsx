import type { ConflictRead } from '@zorlen/revisions/channel';
import type { KeptPart, SideWords } from '../project/side-words.ts';

export interface SideButtonsProps {
  readonly lacking: ConflictRead['files'][number]['lacking'];
  readonly words: SideWords;
  /** What of the file is taken. */
  readonly what: KeptPart;
  readonly onChoose: (side: 'ours' | 'theirs') => void;
}

/** Decides for one of the sides. Where one has no such file, the buttons say what is deleted. */
export function SideButtons({ lacking, words, what, onChoose }: SideButtonsProps) {
  const titleOf = (side: 'ours' | 'theirs') => {
    const { keep, as } = words[side];
    if (!lacking) return keep(what);
    if (side === lacking.side)
      return `Delete it${lacking.isFolder ? ' for the folder' : ''}, ${as}`;
    return `Keep it${lacking.isFolder ? ' and delete the folder' : ''}, ${as}`;
  };
  return (['theirs', 'ours'] as const).map((side) => (
    <button key={side} type="button" onClick={() => onChoose(side)}>
      {titleOf(side)}
    </button>
  ));
}
