import type { ContentDigest, JsonObject, JsonValue } from '@zorlen/core';
import type { RuntimeContent } from './content/content-request.ts';

/** One thing that a result was made from. The list's canonical text, in its order, names the result. */
export type Dependency =
  | {
      readonly type: 'file';
      readonly path: string;
      /** Lower-case hexadecimal SHA-256, or "missing". */
      readonly contentHash: string;
    }
  /** Stands in for the content of the files that the bundle read. */
  | { readonly type: 'bundle'; readonly entryPath: string; readonly codeHash: string }
  | {
      readonly type: 'kernel';
      readonly id: string;
      readonly version: string;
      /** What the kernel is configured with, such as the service that does its work. */
      readonly options?: JsonObject | undefined;
      readonly implementationAssets?: readonly ContentDigest[] | undefined;
    }
  | {
      readonly type: 'middleware';
      readonly id: string;
      readonly version: string;
      /** The middleware's place in the whole list. */
      readonly index: number;
      readonly options: JsonObject;
    }
  | { readonly type: 'parameters'; readonly value: JsonObject }
  | { readonly type: 'option'; readonly key: string; readonly value: JsonValue }
  // What a render or an export asked for. It never decides how geometry is built.
  | { readonly type: 'render-options'; readonly value: JsonObject }
  | { readonly type: 'content'; readonly value: RuntimeContent }
  | { readonly type: 'export'; readonly exportId: string; readonly options: JsonObject };
