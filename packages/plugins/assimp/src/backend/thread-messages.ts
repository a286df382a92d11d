import type { AssimpFailureCode, Converted, ConvertOptions, NamedFile } from './contract.ts';

/** What a conversion's thread is started with. */
export interface ConversionData {
  readonly files: readonly NamedFile[];
  readonly options: Omit<ConvertOptions, 'resolve' | 'signal'>;
}

/** The thread asks for files until it is done. */
export type ThreadMessage =
  | { readonly type: 'resolve'; readonly id: number; readonly name: string }
  | { readonly type: 'converted'; readonly result: Converted }
  | { readonly type: 'failed'; readonly message: string; readonly code: AssimpFailureCode };

export type ResolveAnswer =
  | { readonly id: number; readonly bytes: Uint8Array | undefined }
  | { readonly id: number; readonly error: unknown };
