/*
 * Starts the `single` build of OpenCascade with its messages dropped, from a compiled module if
 * the caller has one.
 */
import { builtInOcctBuild, initOcct, type OpenCascadeInstance } from '@zorlen/opencascade';

export function startOpenCascade(
  compiledModule?: WebAssembly.Module,
): Promise<OpenCascadeInstance> {
  const ignore = () => undefined;
  const build = builtInOcctBuild('single');
  return initOcct({ ...build, compiledModule, onOutput: ignore, onError: ignore });
}
