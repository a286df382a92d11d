import { isPlainRecord, type JsonObject } from '@zorlen/core';
import type { ProtocolSchemas } from '@zorlen/rpc';
import type { RegisteredModule, SourceBundle } from '@zorlen/runtime';
import { z } from 'zod';

type Bundled = Extract<SourceBundle, { success: true }>;

/** The texts as bytes, which a port carries as they are. */
export type SentBundle =
  | (Omit<Bundled, 'code' | 'sourceMap'> & {
      readonly code: Uint8Array;
      readonly sourceMap: Uint8Array;
    })
  | Extract<SourceBundle, { success: false }>;

/** The kernel host that asks runs model code, so what it sends is checked. */
export const remoteBundlerProtocol = {
  hello: z.unknown(),
  calls: {
    bundle: {
      args: z.object({
        entryPath: z.string(),
        globals: z.custom<JsonObject>(isPlainRecord).exactOptional(),
        requiredFiles: z
          .object({ extensions: z.array(z.string()).readonly(), reader: z.string() })
          .exactOptional(),
        locked: z.boolean(),
      }),
      result: z.custom<SentBundle>(isPlainRecord),
    },
  },
  listens: {},
  notifies: {
    /** A library, which comes before the first bundle that may need it. */
    module: z.object({
      name: z.string(),
      module: z.object({
        code: z.string(),
        globalName: z.string().exactOptional(),
        globalMembers: z.array(z.string()).exactOptional(),
        registryExpression: z.string().exactOptional(),
        version: z.string().exactOptional(),
        package: z.custom<JsonObject>(isPlainRecord).exactOptional(),
      }) satisfies z.ZodType<RegisteredModule>,
    }),
  },
} as const satisfies ProtocolSchemas;
