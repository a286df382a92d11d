import { assertRootedPath, joinRootedPath, parentPathOf } from '@zorlen/core';

/** How a line begins that takes something from another file, in OpenSCAD, KCL or JavaScript. */
const reference =
  /^\s*(?:(?:include|use)\s*<|(?:import|\} from)\b[^"']*["']|[^/"']*\brequire\(["'])([^>"']+)/;

/** Whether a text names the file, which lies beside it or, as libraries do, in the project's folder. */
export function usesFile(text: string, path: string, file: string): boolean {
  return text.split('\n').some((line) => {
    const name = reference.exec(line)?.[1];
    if (name === undefined) return false;
    return [parentPathOf(path), ''].some((folder) => isPathOf(file, joinRootedPath(folder, name)));
  });
}

function isPathOf(file: string, path: string): boolean {
  try {
    return assertRootedPath(path) === file;
  } catch {
    return false; // it leads out of the project
  }
}
