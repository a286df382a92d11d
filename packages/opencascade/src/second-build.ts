import type { OpenCascadeInstance } from '@bitbybit-dev/occt/bitbybit-dev-occt/bitbybit-dev-occt.js';
import { compileWasmStreaming } from '@zorlen/runtime/kernel-services';

export type SecondOcctBuild = OpenCascadeInstance;

export const secondOcctWasmUrl = import.meta
  .resolve('@bitbybit-dev/occt/bitbybit-dev-occt/bitbybit-dev-occt.wasm');

/**
 * Starts another build of OpenCascade, which takes a second and 90 MB. It reads IGES files and the names in STEP
 * files, and scales shapes by a factor for each axis: the one that does all else can't.
 */
export async function startSecondOcctBuild(
  compiledModule?: WebAssembly.Module,
): Promise<SecondOcctBuild> {
  const [{ default: startBuild }, module] = await Promise.all([
    import('@bitbybit-dev/occt/bitbybit-dev-occt/bitbybit-dev-occt.js'),
    compiledModule ?? compileWasmStreaming(secondOcctWasmUrl),
  ]);
  const ignore = () => undefined;
  return withFolderName(() =>
    (startBuild as unknown as BuildFactory)({
      instantiateWasm(imports, done) {
        done(new WebAssembly.Instance(module, imports));
        return {};
      },
      print: ignore,
      printErr: ignore,
    }),
  );
}

/** The package declares no options for what starts it. */
type BuildFactory = (options: {
  instantiateWasm(
    imports: WebAssembly.Imports,
    done: (instance: WebAssembly.Instance) => void,
  ): object;
  print(line: string): void;
  printErr(line: string): void;
}) => Promise<SecondOcctBuild>;

/** The build takes Node.js for one with CommonJS modules, and asks for its folder while it starts. */
function withFolderName<Result>(start: () => Result): Result {
  const name = '__dirname';
  Reflect.set(globalThis, name, '');
  try {
    return start();
  } finally {
    Reflect.deleteProperty(globalThis, name);
  }
}
