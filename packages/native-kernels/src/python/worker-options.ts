import { join } from 'node:path';
import type { LaunchView } from '../contract.ts';

/** What a package says of its Python program. Paths are those within what is prepared for it. */
export interface PythonWorkerRecord {
  readonly kernelId: string;
  /** What messages call it. */
  readonly kernelName: string;
  readonly entry: string;
  /** The modules that the entry script brings along. */
  readonly support: readonly string[];
}

export interface PythonWorkerOptions {
  readonly pythonExecutable: string;
  readonly pythonSha256: string;
  readonly workerPath: string;
  readonly workerSha256: string;
  readonly supportFiles: readonly { readonly path: string; readonly sha256: string }[];
  readonly runtimePath: string;
}

/** Where the interpreter lies in everything that is prepared with Python. */
export const pythonPath = 'python/bin/python3';

export function pythonOptionsFromClosure({ kernelId, entry, support }: PythonWorkerRecord) {
  return ({ package: owner, root, files }: LaunchView): PythonWorkerOptions => {
    const locate = (path: string) => {
      const row = files.find((file) => file.path === path);
      if (row) return { path: join(root, ...path.split('/')), sha256: row.sha256 };
      throw new Error(
        `The ${owner} closure at ${root} has no ${path}; it was not prepared from this package's qiv-plugin.json. Run qiv prepare ${kernelId} --verify.`,
      );
    };
    const python = locate(pythonPath);
    const worker = locate(entry);
    return {
      pythonExecutable: python.path,
      pythonSha256: python.sha256,
      workerPath: worker.path,
      workerSha256: worker.sha256,
      supportFiles: support.map(locate),
      runtimePath: root,
    };
  };
}

/** The files that each start checks. */
export function pythonLaunchSet({ entry, support }: PythonWorkerRecord) {
  return (): readonly string[] => [pythonPath, entry, ...support];
}
