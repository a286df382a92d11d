/*
 * Adapts the module VM to the bundler interface of the runtime. What initialize returns is the
 * context that the runtime hands back as the last argument of the other methods, so one VM holds
 * the registered modules and executions until onDispose ends it.
 */
import type { ModuleVm } from '@zorlen/module-vm';
import { defineBundler, definePlugin } from '@zorlen/runtime';
import { z } from 'zod';

const bundler = defineBundler({
  id: 'script',
  extensions: ['js', 'jsx', 'ts', 'tsx', 'mjs', 'cjs', 'mts', 'cts', 'jscad'],
  optionsSchema: z.object({
    /** "locked": packages come from the project's lock file only. */
    acquisition: z.enum(['open', 'locked']).optional(),
  }),
  // The VM is imported here, so loading the plug-in doesn't load it yet; the import at the top is
  // of a type only.
  async initialize({ acquisition }, { filesystem }): Promise<ModuleVm> {
    const { createBundlerModuleVm } = await import('@zorlen/module-vm');
    return createBundlerModuleVm({ filesystem, acquisition });
  },
  bundle: (input, { signal }, vm) => vm.bundle(input, signal),
  execute: ({ code }, { signal }, vm) => vm.execute(code, signal),
  forgetExecution: ({ code }, vm) => vm.forgetExecution(code),
  registerModule: ({ name, module }, vm) => vm.registerModule(name, module),
  onDispose: (vm) => vm.dispose(),
});

/** Bundles models that are written as JavaScript or TypeScript modules. */
export const scriptBundler = definePlugin({
  meta: { name: '@zorlen/bundler-plugin' },
  presets: { default: ['bundlers.default'] },
  bundlers: { default: bundler },
});
