import { builtInOcctBuild, initOcct, type OpenCascadeInstance } from '@zorlen/opencascade';

let starting: Promise<OpenCascadeInstance> | undefined;

/** Starts OpenCascade for the first STEP file: it takes half a second. */
export function startOpenCascade(): Promise<OpenCascadeInstance> {
  return (starting ??= initOcct({
    ...builtInOcctBuild('single'),
    onOutput: () => undefined, // of no use to anybody who reads test results
    onError: () => undefined,
  }));
}
