import type { ConflictRead } from '@zorlen/revisions/channel';
import type { SideWords } from '../project/side-words.ts';

export interface SideButtonsProps {
  readonly lacking: ConflictRead['files'][number]['lacking'];
  readonly words: SideWords;
  readonly onChoose: (side: 'ours' | 'theirs') => void;
}

/** Takes a file as one of the sides has it. Where one has none, the buttons say what is deleted. */
export function SideButtons({ lacking, words, onChoose }: SideButtonsProps) {
  const titleOf = (side: 'ours' | 'theirs') => {
    const { keep, as } = words[side];
    if (!lacking) return keep;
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
