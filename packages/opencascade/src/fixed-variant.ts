/*
 * Makes the instance function for an entry that is bound to one build. Each call first refuses a
 * variant option, then checks what the host can do, and only then loads the build and passes it
 * the remaining options.
 */
import type { Bindings, BindingsFactory, InstanceOptions } from './instance.ts';

export interface HostCapability {
  readonly name: string;
  isPresent(): boolean;
  /** What a person can do who lacks it. */
  readonly hint: string;
}

export const wasmExceptions: HostCapability = {
  name: 'WebAssembly exceptions',
  isPresent: () => typeof WebAssembly.Exception === 'function',
  hint: 'Run it in a newer JavaScript engine.',
};

export const sharedMemory: HostCapability = {
  name: 'shared memory',
  // Browsers hide this constructor from pages that aren't isolated from other origins.
  isPresent: () => typeof SharedArrayBuffer === 'function',
  hint: 'Isolate the page from other origins, or import "./single/init".',
};

export interface FixedVariant {
  readonly variant: 'single' | 'multi';
  readonly capabilities: readonly HostCapability[];
  load(): Promise<{ readonly default: BindingsFactory }>;
}

/** The function by which an init entry makes instances of its build. */
export function createInstanceOf({ variant, capabilities, load }: FixedVariant) {
  return async (options: InstanceOptions = {}): Promise<Bindings> => {
    // Even a variant that is undefined or names this same build is refused.
    if (Object.hasOwn(options, 'variant')) {
      throw new TypeError(
        `The "${variant}" variant is fixed by the "./${variant}/init" import; remove the variant option.`,
      );
    }
    // Checked before loading, so a host that lacks something doesn't load the build. All that is
    // missing is named in one error.
    const missing = capabilities.filter((capability) => !capability.isPresent());
    if (missing.length > 0) {
      const names = missing.map(({ name }) => name).join(', ');
      const hints = missing.map(({ hint }) => hint).join(' ');
      throw new Error(
        `The "${variant}" variant requires ${names}, which this host does not provide. ${hints}`,
      );
    }
    // The thread count is dropped here and never reaches the factory.
    const { threadCount: _, ...buildOptions } = options;
    const { default: createBindings } = await load();
    return createBindings(buildOptions);
  };
}
