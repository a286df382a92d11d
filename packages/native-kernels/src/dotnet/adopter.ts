/*
 * Ties a .NET kernel to its prepared closure: it names the files that each launch checks and turns
 * a closure into the options that a worker starts with. Both answers select from the file list
 * with the same patterns, so the checked files and the resources handed to the worker agree.
 * Declaring an adopter reads no files; a closure that lacks something is refused only when its
 * options are asked for.
 */
import { join } from 'node:path';
import type {
  InstalledFile,
  LaunchView,
  NativeDeployment,
  NativeResourceFile,
} from '../contract.ts';

/** Where the files of a .NET kernel lie in what is prepared for it. */
export interface DotnetClosureLayout {
  readonly kernel: string;
  readonly displayName: string;
  readonly workerAssembly: string;
  readonly resources: readonly DotnetResource[];
}

export interface DotnetResource {
  /**
   * Tested against the "/"-separated path inside the closure. It must not have the g or y flag,
   * since test() would then carry its position over from one path to the next.
   */
  readonly pattern: RegExp;
  /** What messages call it when nothing matches. */
  readonly required: string;
}

export interface DotnetWorkerOptions {
  readonly workerExecutable: string;
  readonly workerSha256: string;
  readonly workerArguments: readonly string[];
  readonly runtimePath: string;
  readonly resourceFiles: readonly NativeResourceFile[];
}

/** The program that runs assemblies. */
const muxerPath = 'dotnet/dotnet';

/**
 * The muxer loads hostfxr, which in turn loads hostpolicy, so both run in every start although no
 * layout names them. The version folders are left open.
 */
const hostLibraries: readonly DotnetResource[] = [
  {
    pattern: /^dotnet\/host\/fxr\/[^/]+\/libhostfxr\.(?:so|dylib)$/,
    required: 'dotnet/host/fxr/<version>/libhostfxr.so',
  },
  {
    pattern: /^dotnet\/shared\/[^/]+\/[^/]+\/libhostpolicy\.(?:so|dylib)$/,
    required: 'dotnet/shared/<framework>/<version>/libhostpolicy.so',
  },
];

/** What a package of a .NET kernel declares. Loading the module that calls this must load no kernel. */
export function defineDotnetKernelAdopter({
  package: owner,
  manifest,
  directory,
  moduleUrl,
  ...layout
}: DotnetClosureLayout &
  Pick<NativeDeployment, 'package' | 'manifest' | 'directory'> & {
    readonly moduleUrl: string;
  }): NativeDeployment<DotnetWorkerOptions> & { readonly moduleUrl: string } {
  const resources = launchResources(layout);
  return {
    package: owner,
    manifest,
    moduleUrl,
    ...(directory !== undefined && { directory }),
    // The muxer is put in front without a look at the files; the rest is the same selection, in
    // the same order, that optionsFromClosure returns as resourceFiles.
    launchSet: (files) => [muxerPath, ...resourcesIn(files, resources).map(({ path }) => path)],
    optionsFromClosure: dotnetOptionsFromClosure(layout),
  };
}

export function dotnetOptionsFromClosure(layout: DotnetClosureLayout) {
  const { kernel, displayName, workerAssembly } = layout;
  const resources = launchResources(layout);
  // Runs for each closure, while the patterns above are built once for a layout.
  return ({ root, files }: LaunchView): DotnetWorkerOptions => {
    const absolute = (path: string) => join(root, ...path.split('/'));
    const missing = (path: string) =>
      new Error(
        `The ${displayName} closure at ${root} has no ${path}. Run \`qiv prepare ${kernel} --verify\` to repair it.`,
      );
    // A symlink doesn't count as the muxer, as its row would not vouch for the content of the file
    // it leads to.
    const muxer = files.find(
      ({ path, symlinkTarget }) => path === muxerPath && symlinkTarget === undefined,
    );
    if (!muxer) throw missing(muxerPath);
    const found = resourcesIn(files, resources);
    // One match is enough for a pattern, and further matches are kept as resources too. The first
    // pattern without any names the missing file.
    const absent = resources.find(({ pattern }) => !found.some(({ path }) => pattern.test(path)));
    if (absent) throw missing(absent.required);
    return {
      workerExecutable: absolute(muxerPath),
      workerSha256: muxer.sha256,
      workerArguments: [absolute(workerAssembly)],
      runtimePath: root,
      resourceFiles: found.map(({ path, sha256 }) => ({
        path: absolute(path),
        sha256,
        label: `${displayName} closure ${path}`,
      })),
    };
  };
}

/** All that a start runs besides the muxer. */
function launchResources({ resources, workerAssembly }: DotnetClosureLayout): DotnetResource[] {
  // Escaped and anchored, so that the dot in "Worker.dll" matches only a dot and "old/Worker.dll"
  // doesn't pass for it.
  const pattern = new RegExp(`^${RegExp.escape(workerAssembly)}$`);
  return [...resources, ...hostLibraries, { pattern, required: workerAssembly }];
}

function resourcesIn(
  files: readonly InstalledFile[],
  resources: readonly DotnetResource[],
): InstalledFile[] {
  // Filtering the files rather than the patterns lists a file once even if two patterns match it.
  // Sorting makes the result independent of the order in which the files were recorded.
  return files
    .filter(
      ({ path, symlinkTarget }) =>
        symlinkTarget === undefined && resources.some(({ pattern }) => pattern.test(path)),
    )
    .toSorted((one, other) => (one.path < other.path ? -1 : 1));
}
