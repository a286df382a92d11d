import { CodedError } from '@zorlen/core';

export interface NamedFile {
  readonly name: string;
  readonly bytes: Uint8Array;
}

/** Gives a file that the model refers to by this name, or nothing where there is none. */
export type ResolveFile = (
  name: string,
) => Uint8Array | undefined | Promise<Uint8Array | undefined>;

/** Converts models between file formats. */
export interface AssimpBackend {
  /** Fails with an `AssimpError`. */
  convert(files: readonly NamedFile[], options: ConvertOptions): Promise<Converted>;
}

export interface Converted {
  readonly files: readonly NamedFile[];
  /** Sentences on what a person should know of the model, such as what got lost. */
  readonly warnings?: readonly string[];
}

export interface ConvertOptions {
  /** The format's file extension. */
  readonly to: string;
  /** What is done to a model between reading and writing it, in this order. */
  readonly postProcess?: readonly string[];
  /** How many times larger than its file says an imported model becomes. */
  readonly scale?: number;
  /** The id of the one plate of a print project that is wanted. */
  readonly plate?: string | undefined;
  readonly resolve?: ResolveFile;
  /** The target format's own settings. */
  readonly exportOptions?: Readonly<Record<string, unknown>>;
  readonly signal?: AbortSignal;
}

/** "LIMIT_EXCEEDED": the model is too large. "CONVERSION_FAILED": whatever else is wrong with it. */
export type AssimpFailureCode = 'LIMIT_EXCEEDED' | 'CONVERSION_FAILED';

export class AssimpError extends CodedError {
  declare readonly code: AssimpFailureCode;
}
