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

  return {
    load(kernels) {
      assertUniqueIds('kernel', kernels);
      kernels.forEach(assertDeclarations);
      loaded = kernels.map((entry) => ({ entry, started: undefined }));
      latest = undefined;
    },

    get kernels() {
      return loaded.map(({ entry }) => entry);
    },

    resolveKernelBinding(entryPath) {
      const span = services.tracer.startSpan('kernel.select', { file: entryPath });
      const selection = selectKernel(loaded, entryPath);
      span.end(selection && { kernelId: selection.kernel.entry.id, method: selection.method });
      return selection && { entryPath, kernel: selection.kernel };
    },

    async startedKernel({ file, binding }, runtime) {
      if (!binding) {
        const message = describeUnhandledExtension(file.filename, extensionsOf(loaded));
        throw new KernelBuildError([
          { message, code: 'KERNEL_CAPABILITY_MISSING', type: 'kernel', severity: 'error' },
        ]);
      }
      const { kernel } = binding;
      latest = kernel;
      if (!kernel.started) {
        onStart?.();
        services.logger.trace(`Initializing kernel: ${kernel.entry.id}`);
        kernel.started = await startKernel(kernel.entry, runtime);
        onStarted?.();
      }
      return kernel.started;
    },

    get latestKernel() {
      return latest?.started;
    },

    async onCleanup() {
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
  readonly method: 'extension' | 'wildcard';
}

/** The longest extension decides, then the order of the runtime definition; "*" is for all that is left. */
function selectKernel(kernels: readonly LoadedKernel[], entryPath: string): Selection | undefined {
  const format = entryFormatOf(fileNameOf(entryPath), extensionsOf(kernels));
  const kernel = kernels.find(({ entry }) =>
    entry.extensions.some((extension) => extension.toLowerCase() === (format ?? '*')),
  );
  return kernel && { kernel, method: format === undefined ? 'wildcard' : 'extension' };
}

function extensionsOf(kernels: readonly LoadedKernel[]): string[] {
  return kernels.flatMap(({ entry }) => entry.extensions);
}

/** More than this would hide the rest of the message. */
const listedExtensionLimit = 12;

function describeUnhandledExtension(filename: string, extensions: readonly string[]): string {
  const extension = filename.slice(Math.max(0, filename.lastIndexOf('.')));
  const handled = new Set(extensions);
  handled.delete('*');
  const listed = [...handled].slice(0, listedExtensionLimit).join(', ') || 'none';
  const ending = handled.size > listedExtensionLimit ? ', …' : '.';
  return `No kernel handles "${extension}". Registered kernels handle: ${listed}${ending} Install a plugin that declares this extension and add it to the runtime definition.`;
}

async function startKernel(
  entry: KernelRegistration,
  runtime: KernelRuntime,
): Promise<StartedKernel> {
  try {
    const operations = await resolveRuntimePluginDefinition<KernelOperations>('kernel', entry);
    const options = await parseOptions(entry.optionsSchema, entry.options);
    return { operations, context: await operations.initialize(options, runtime) };
  } catch (error) {
    const [first = createKernelBindingIssue(error), ...others] = carriedIssues(error) ?? [];
    const details = { producer: { kernelId: entry.id }, ...first.details };
    throw new KernelBuildError([{ ...first, details }, ...others], { cause: error });
  }
}

function createKernelBindingIssue(error: unknown): KernelIssue {
  const message =
    error instanceof WebAssembly.Exception
      ? 'KernelError: The geometry kernel threw an undecodable C++ exception'
      : messageOf(error);
  return { message, code: 'KERNEL_BINDING_FAILED', type: 'kernel', severity: 'error' };
}
