// The library brings no types of its own.
declare module 'occt-import-js' {
  import type { OcctBackend } from './load-occt-backend.ts';

  // With `instantiateWasm` the host makes the instance itself and hands it to `done`, which may
  // happen after the function has returned.
  export default function loadOcct(options: {
    print(line: string): void;
    printErr(line: string): void;
    locateFile(name: string): string;
    instantiateWasm?(
      imports: WebAssembly.Imports,
      done: (instance: WebAssembly.Instance, module: WebAssembly.Module) => void,
    ): object;
  }): Promise<OcctBackend>;
}
