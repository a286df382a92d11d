import type { JsonObject } from '@zorlen/core';
import type { z } from 'zod';
import type { RuntimeContentDeclaration } from './content/content-request.ts';
import type { KernelLogger, SpanTracer } from './kernel-runtime.ts';
import type { ExportFile, TranscodeResult } from './results.ts';

/** Formats are file extensions without the leading dot. */
export interface TranscodeRequest {
  readonly from: string;
  readonly to: string;
  readonly files: readonly ExportFile[];
  /** Admitted by the edge's options schema before the transcoder sees them. */
  readonly options?: Readonly<Record<string, unknown>>;
}

/** What a transcoder's author declares. `Context` is what `initialize` gives to each transcode. */
export interface TranscoderDefinition<
  OptionsSchema extends z.ZodType = z.ZodType,
  Context = unknown,
> extends TranscoderImplementation<OptionsSchema, Context> {
  readonly id: string;
  readonly permissions?: unknown;
}

/** What a kernel host runs. */
export interface TranscoderImplementation<
  OptionsSchema extends z.ZodType = z.ZodType,
  Context = unknown,
> {
  readonly edges: readonly TranscoderEdge[];
  readonly optionsSchema?: OptionsSchema;
  readonly implementationAssets?: readonly ImplementationAsset[];
  /** "on-use": assets are fetched when the code asks for them, not before it starts. */
  readonly implementationAssetLoading?: 'on-use';
  initialize?(
    options: z.output<OptionsSchema>,
    services: {
      readonly logger: KernelLogger;
      readonly tracer: SpanTracer;
      readonly implementationAssets: ImplementationAssetLoader;
    },
  ): Context | Promise<Context>;
  transcode(
    request: TranscodeRequest,
    services: {
      readonly logger: KernelLogger;
      readonly tracer: SpanTracer;
      readonly signal: AbortSignal;
    },
    context: Context,
  ): Promise<TranscodeResult>;
  onDispose?(context: Context): void | Promise<void>;
}

/** One conversion that the transcoder offers. */
export interface TranscoderEdge {
  readonly from: string;
  readonly to: string;
  readonly optionsSchema?: z.ZodType;
  /** The options that a kernel exports the source with, whatever its callers choose. */
  readonly pinnedSourceOptions?: JsonObject;
  /** What the converted files can carry over. */
  readonly content?: RuntimeContentDeclaration;
}

/** A file that the plug-in runs but doesn't ship with. Nothing of it is used before the digest is checked. */
export interface ImplementationAsset {
  /** The name by which the plug-in asks for it. */
  readonly id: string;
  readonly url: string;
  /** 64 lower-case hexadecimal digits. */
  readonly sha256: string;
}

export interface ImplementationAssetLoader {
  load(id: string): Promise<Uint8Array>;
}
