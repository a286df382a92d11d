/** The branch that a project begins with, and that others are shown beside. */
export const trunk = 'main';

/** Branches that keep the undecided conflicts. People see those as conflicts. */
export function isReservedBranchName(name: string): boolean {
  return name === 'conflicts' || name.startsWith('conflicts/');
}

/** Whether a branch can be called so. Git refuses all others, some of them only when the branch is used. */
export function isBranchName(name: string): boolean {
  return (
    !/[\0-\u0020\u007f~^:?*[\\]|\.\.|@\{|\/\/|^[-/]|[/.]$/.test(name) &&
    name.split('/').every((part) => !part.startsWith('.') && !part.endsWith('.lock')) &&
    !['', '@', 'HEAD'].includes(name) &&
    !isReservedBranchName(name)
  );
}
