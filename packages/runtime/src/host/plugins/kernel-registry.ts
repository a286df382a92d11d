/*
 * Keeps the loaded kernels, chooses one for a file and starts it on demand. `resolveKernelBinding`
 * chooses through `selectKernel` and remembers the choice in `bound`; the binding is then handed
 * to `startedKernel`, which starts the kernel if need be and stores the result on the shared
 * `LoadedKernel`, so that later bindings find it running. `load` comes first, since the choice is
 * made among `loaded`, and `onCleanup` ends whatever was started.
 */
import { fileNameOf, messageOf } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';
import { entryFormatOf } from '../../contracts/entry-format.ts';
import type { KernelRuntime } from '../../contracts/kernel-runtime.ts';
import type { KernelOperations, StartedKernel } from '../../contracts/kernel.ts';
import type { KernelRegistration } from '../../contracts/registrations.ts';
import { KernelBuildError } from '../../kernel-services/kernel-issues.ts';
import { assertDeclaration } from '../../plugins/kernel-declarations.ts';
import { resolveRuntimePluginDefinition } from '../../plugins/plugin-capabilities.ts';
import type { KernelRegistry, RuntimeServices } from '../parts.ts';
import { carriedIssues } from '../runtime-issues.ts';
import type { LoadedKernel } from './kernel-binding.ts';
import { kernelOfScript, type ReadScript } from './kernel-of-script.ts';
import { assertUniqueIds, parseOptions } from './plugin-registrations.ts';

export interface KernelStartHandlers {
  readonly onStart?: (() => void) | undefined;
  /** Called before the kernel gets to see a model. */
  readonly onStarted?: (() => void) | undefined;
}

/** Knows the kernels of the runtime, finds the one for a file and starts it when a model needs it. */
export function createKernelRegistry(
  services: Pick<RuntimeServices, 'logger' | 'tracer'>,
  { onStart, onStarted }: KernelStartHandlers = {},
): KernelRegistry {
  let loaded: readonly LoadedKernel[] = [];
  let latest: LoadedKernel | undefined;
  const bound = new Map<string, KernelRegistration>();

  return {
    // Both checks come before the first assignment, so a refused list leaves the earlier kernels
    // and bindings in place.
    load(kernels) {
      assertUniqueIds('kernel', kernels);
      kernels.forEach(assertDeclarations);
      loaded = kernels.map((entry) => ({ entry, started: undefined }));
      latest = undefined;
      bound.clear();
    },

    get kernels() {
      return loaded.map(({ entry }) => entry);
    },

    async resolveKernelBinding(entryPath, readScript) {
      const span = services.tracer.startSpan('kernel.select', { file: entryPath });
      const selection = await selectKernel(loaded, entryPath, readScript);
      // Without a selection the span ends with no attributes, and nothing is bound.
      span.end(selection && { kernelId: selection.kernel.entry.id, method: selection.method });
      if (!selection) return undefined;
      bound.set(entryPath, selection.kernel.entry);
      return { entryPath, kernel: selection.kernel };
    },

    boundKernel: (entryPath) => bound.get(entryPath),

    async startedKernel({ file, binding }, runtime) {
      if (!binding) {
        const message = describeUnhandledExtension(file.filename, extensionsOf(loaded));
        throw new KernelBuildError([
          { message, code: 'KERNEL_CAPABILITY_MISSING', type: 'kernel', severity: 'error' },
        ]);
      }
      const { kernel } = binding;
      // Set before the start, so `latestKernel` is undefined while this kernel starts and after
      // its start fails, and doesn't show the kernel used before.
      latest = kernel;
      if (!kernel.started) {
        onStart?.();
        services.logger.trace(`Initializing kernel: ${kernel.entry.id}`);
        // Assigned only once the start has succeeded: a throw leaves `started` undefined, skips
        // `onStarted` and lets the next call try again.
        kernel.started = await startKernel(kernel.entry, runtime);
        onStarted?.();
      }
      return kernel.started;
    },

    get latestKernel() {
      return latest?.started;
    },

    async onCleanup() {
      // The state is emptied before the first await, so `latestKernel` no longer gives a kernel
      // that is being disposed of. Kernels end one after the other, and a failure is logged so
      // that the rest still get their turn.
      const kernels = loaded;
      loaded = [];
      latest = undefined;
      for (const { entry, started } of kernels) {
        try {
          await started?.operations.onDispose?.(started.context);
        } catch (error) {
          const data = { kernelId: entry.id, error: messageOf(error) };
          services.logger.warn('Kernel cleanup failed', { data });
        }
      }
    },
  };
}

function assertDeclarations({ id: kernelId, views, exports }: KernelRegistration): void {
  for (const [id, view] of Object.entries(views)) {
    assertDeclaration(kernelId, { kind: 'view', id }, { ...view });
  }
  for (const [id, declaration] of Object.entries(exports)) {
    assertDeclaration(kernelId, { kind: 'export', id }, { ...declaration });
  }
}

interface Selection {
  readonly kernel: LoadedKernel;
  readonly method: 'extension' | 'source' | 'wildcard';
}

/** Several libraries have their scripts called so. */
const openFormats: readonly (string | undefined)[] = ['js', 'mjs', 'ts'];

/**
 * The longest extension decides, then the order of the runtime definition; "*" is for all that is left. Where only the
 * language can be told from the name, the script itself or those that it imports may name another kernel.
 */
async function selectKernel(
  kernels: readonly LoadedKernel[],
  entryPath: string,
  readScript: ReadScript,
): Promise<Selection | undefined> {
  // "A.Lattice.TS" has the format "lattice.ts" if a kernel declares that, else "ts" if that is
  // declared. No declared extension gives undefined, which the search below turns into "*".
  const format = entryFormatOf(fileNameOf(entryPath), extensionsOf(kernels));
  const kernel = kernels.find(({ entry }) =>
    entry.extensions.some((extension) => extension.toLowerCase() === (format ?? '*')),
  );
  if (!kernel) return undefined;
  // A format such as "lattice.ts" or "kcl" settles the kernel, and the script isn't even read.
  if (!openFormats.includes(format)) {
    return { kernel, method: format === undefined ? 'wildcard' : 'extension' };
  }
  // Nothing comes back when the script can't be read or no kernel claims it; then the kernel found
  // by extension stays.
  const meant = await kernelOfScript(entryPath, readScript, kernels, kernel);
  return meant ? { kernel: meant, method: 'source' } : { kernel, method: 'extension' };
}

function extensionsOf(kernels: readonly LoadedKernel[]): string[] {
  return kernels.flatMap(({ entry }) => entry.extensions);
}

function describeUnhandledExtension(filename: string, extensions: readonly string[]): string {
  // Without a dot `lastIndexOf` gives -1, which `Math.max` raises to 0: "README" is kept whole,
  // while "part.kcl" gives ".kcl".
  const extension = filename.slice(Math.max(0, filename.lastIndexOf('.')));
  const handled = new Set(extensions);
  handled.delete('*');
  const listed = [...handled].join(', ') || 'none';
  return `No kernel handles "${extension}". Registered kernels handle: ${listed}. Install a plugin that declares this extension and add it to the runtime definition.`;
}

async function startKernel(
  entry: KernelRegistration,
  runtime: KernelRuntime,
): Promise<StartedKernel> {
  // Resolving the plug-in, parsing its options and `initialize` all lie within the `try`, so a
  // failure of any of them is reported as an issue of this kernel.
  try {
    const operations = await resolveRuntimePluginDefinition<KernelOperations>('kernel', entry);
    const options = await parseOptions(entry.optionsSchema, entry.options);
    return { operations, context: await operations.initialize(options, runtime) };
  } catch (error) {
    // The default applies both when the error carries no issues and when its list is empty.
    // Details of the issue are spread last and so win over the `producer` set here; issues after
    // the first pass unchanged.
    const [first = createKernelBindingIssue(error), ...others] = carriedIssues(error) ?? [];
    const details = { producer: { kernelId: entry.id }, ...first.details };
    throw new KernelBuildError([{ ...first, details }, ...others], { cause: error });
  }
}

function createKernelBindingIssue(error: unknown): KernelIssue {
  // A `WebAssembly.Exception` isn't an `Error` and has no `message` to show, hence the fixed text.
  const message =
    error instanceof WebAssembly.Exception
      ? 'KernelError: The geometry kernel threw an undecodable C++ exception'
      : messageOf(error);
  return { message, code: 'KERNEL_BINDING_FAILED', type: 'kernel', severity: 'error' };
}
