import type { ResultBudget } from '@zorlen/chat/contract';

/** Lets the results of one answer's calls take so many characters together. */
export function createResultBudget(characters: number): ResultBudget {
  let left = characters;
  return {
    get left() {
      return left;
    },
    admit(wanted) {
      if (wanted > left) return false;
      left -= wanted;
      return true;
    },
    charge(used) {
      left -= used;
    },
  };
}
