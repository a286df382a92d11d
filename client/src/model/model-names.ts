import { modelExtensionsOf } from '@zorlen/desktop-runtime/kernel-ids';
import { isMetrovaName } from '@zorlen/types';
import { isPrintProgram } from '../program/names.ts';

/** Scripts with no other ending may be models, or only help them. */
const scriptExtensions = ['js', 'mjs', 'ts', 'py', 'tsx', 'jsx'];
const modelExtensions = modelExtensionsOf(qivPage.bootstrap.runtimeKernelIds);
const writtenExtensions = modelExtensionsOf(['brep', 'assimp']);
const sureExtensions = modelExtensions.filter((one) => !scriptExtensions.includes(one));

/** Whether some kernel shows files of this name. */
export function isModelName(path: string): boolean {
  return endsWithOneOf(path, modelExtensions) && !isMetrovaName(path);
}

/** Whether the name alone says that the file is a model. */
export function isSurelyModelName(path: string): boolean {
  return endsWithOneOf(path, sureExtensions);
}

/** Whether it is a model that a program has written, in a text or not. People read none of it. */
export function isWrittenByProgram(path: string): boolean {
  return endsWithOneOf(path, writtenExtensions);
}

/** Other programs also write "PART.STL". */
function endsWithOneOf(path: string, extensions: readonly string[]): boolean {
  if (isPrintProgram(path)) return false; // ".gcode.3mf" holds what a model became
  const name = path.toLowerCase();
  return extensions.some((extension) => name.endsWith(`.${extension}`));
}
