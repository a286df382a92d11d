import type { JsonObject } from '@zorlen/core';
import type { z } from 'zod';
import type { BundleResult, ExecuteResult, RegisteredModule } from './kernel-runtime.ts';
import type { RequiredFiles } from './kernel.ts';
import type { WorkerFileSystem } from './worker-file-system.ts';

interface Abortable {
  readonly signal: AbortSignal;
}

/** What a bundler's author declares. `Context` is what `initialize` gives to the other operations. */
export interface BundlerDefinition<
  OptionsSchema extends z.ZodType = z.ZodType,
  Context = unknown,
> extends Omit<BundlerImplementation<OptionsSchema, Context>, 'extensions'> {
  readonly id: string;
  /** File extensions without the leading dot, or how they follow from the options. */
  readonly extensions:
    | readonly string[]
    | ((options: z.input<OptionsSchema> | undefined) => readonly string[]);
  readonly permissions?: unknown;
}

/** What a kernel host runs. */
export interface BundlerImplementation<
  OptionsSchema extends z.ZodType = z.ZodType,
  Context = unknown,
> {
  readonly extensions: readonly string[];
  readonly optionsSchema?: OptionsSchema;
  initialize(
    options: z.output<OptionsSchema>,
    services: { readonly filesystem: WorkerFileSystem },
  ): Context | Promise<Context>;
  bundle(
    input: {
      readonly entryPath: string;
      /** Names that the code finds without importing them. */
      readonly globals?: JsonObject;
      readonly requiredFiles?: RequiredFiles;
    },
    services: Abortable,
    context: Context,
  ): Promise<BundleResult>;
  execute(
    input: { readonly code: string },
    services: Abortable,
    context: Context,
  ): Promise<ExecuteResult>;
  /** The next execution of this code runs it anew. */
  forgetExecution(input: { readonly code: string }, context: Context): void;
  registerModule(
    input: { readonly name: string; readonly module: RegisteredModule },
    context: Context,
  ): void;
  onDispose?(context: Context): void | Promise<void>;
}

/** What a model is bundled with, where its files are. */
export interface SourceBundleRequest {
  readonly entryPath: string;
  /** Names that the code finds without importing them. */
  readonly globals?: JsonObject;
  readonly requiredFiles?: RequiredFiles;
  /** The libraries that kernels offer, by the name that model code imports. */
  readonly modules: ReadonlyMap<string, RegisteredModule>;
  /** Whether packages come from the project's lock file only. */
  readonly locked: boolean;
}

export type SourceBundle = BundleResult & {
  /** The files as the bundle has them: lower-case hexadecimal SHA-256 by rooted path. */
  readonly hashes: Readonly<Record<string, string>>;
};
