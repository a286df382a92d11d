/** The branch that a project begins with, and that others are shown beside. */
export const trunk = 'main';

/** Branches that keep the undecided conflicts. People see those as conflicts. */
export function isReservedBranchName(name: string): boolean {
  return name === 'conflicts' || name.startsWith('conflicts/');
}
