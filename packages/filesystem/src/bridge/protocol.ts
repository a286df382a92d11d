/*
 * Defines what may cross the filesystem bridge: the hello, the arguments and result of each call,
 * and the one event stream, `watch`. The hello comes first and is checked for its version before
 * its state is looked at, so a foreign version is told as such, whatever else the message holds.
 * Small schemas for paths, contents, counts and records are shared by the calls. Paths, options
 * and uploads are described closely, while many results are merely checked to be records.
 */
import { CodedError, isPlainRecord } from '@zorlen/core';
import { bridgeAnswerSchema, type ProtocolSchemas } from '@zorlen/rpc';
import type { FileSystemCapabilities } from '@zorlen/types';
import { z } from 'zod';
import { bytes, changeEntry, glob, path, preconditions, watchFields } from '../wire/schemas.ts';
import { uploadId, uploadPart } from '../wire/uploads.ts';
import type { FileSystemBridgeCalls } from './calls.ts';
import { fileMapSchema, pendingProjectDirectorySchema } from './pending-project-directory.ts';

/** Both ends are built for exactly this version. */
export const fileSystemBridgeVersion = 11;

/**
 * Keeps the received value as it came, beside the expected version, so that a caller can inspect
 * both without parsing the message.
 */
class FileSystemBridgeProtocolVersionError extends CodedError {
  readonly expected = fileSystemBridgeVersion;
  readonly received: unknown;

  constructor(received: unknown) {
    super(
      'FILESYSTEM_BRIDGE_PROTOCOL_VERSION_MISMATCH',
      `Filesystem bridge protocol version mismatch: expected ${fileSystemBridgeVersion}, received ${textOf(received)}.`,
    );
    this.received = received;
  }
}

/** A far side may send anything, also a record that fails when it is asked for its text. */
function textOf(received: unknown): string {
  return isPlainRecord(received) ? JSON.stringify(received) : String(received);
}

/** The far side can't reach the root of its files; the code says why. */
export class RootedFileSystemError extends CodedError {
  /**
   * The code also opens the message: `EACCES` gives "EACCES: the project folder cannot be
   * reached."
   */
  constructor(code: string) {
    super(code, `${code}: the project folder cannot be reached.`);
  }
}

/** What the serving side says of the files before it answers anything. */
export type FileSystemBridgeHello = { readonly protocolVersion: number } & (
  | {
      readonly state: 'ready';
      readonly capabilities: FileSystemCapabilities;
      /** Watches may be opened. */
      readonly watchable: boolean;
      /** Files can be digested without sending their bytes. */
      readonly hashable: boolean;
    }
  /** The root can't be reached; the code says why. */
  | { readonly state: 'unavailable'; readonly error: { readonly code: string } }
  /** The files don't lie below a root. */
  | { readonly state: 'unrooted' }
);

/**
 * Checks that the value is a plain record and nothing more. `Type` is a claim to the compiler: a
 * missing or wrong field inside passes here and shows up where it is used.
 */
const record = <Type extends object>() => z.custom<Type>(isPlainRecord, 'Expected a record');
/**
 * File contents may cross as bytes or as text, and neither is converted into the other here.
 */
const content = z.union([bytes, z.string()]);
const paths = z.array(path);

/**
 * Works in two steps: the transform lets through nothing but the exact version, then the piped
 * union picks the shape by `state`. A hello of version 11 with an unknown state therefore fails as
 * an ordinary schema issue, not as a version mismatch.
 */
const helloSchema = z
  .unknown()
  .transform((hello) => {
    // A hello that is no record has no version, so the error reports `undefined` as received.
    const received = isPlainRecord(hello) ? hello['protocolVersion'] : undefined;
    // A foreign version is thrown rather than reported as an issue, so that `ready` fails with this very error.
    if (received === fileSystemBridgeVersion) return hello;
    throw new FileSystemBridgeProtocolVersionError(received);
  })
  .pipe(
    z.discriminatedUnion('state', [
      z.object({
        protocolVersion: z.number(),
        state: z.literal('ready'),
        capabilities: record<FileSystemCapabilities>(),
        watchable: z.boolean(),
        hashable: z.boolean(),
      }),
      z.object({
        protocolVersion: z.number(),
        state: z.literal('unavailable'),
        error: z.object({ code: z.string() }),
      }),
      z.object({ protocolVersion: z.number(), state: z.literal('unrooted') }),
    ]),
  );

/**
 * Both content slots of an entry take bytes or text. `phase` may be left out, but a key that is
 * present with the value `undefined` is refused.
 */
const changesetEntry = changeEntry(content, content, { phase: z.exactOptional(z.number()) });

const pattern = z.string().max(10_000); // reading one holds up all other calls

/**
 * Without a `form` the request is for plain events, the default case of the serving side's
 * `watch`.
 */
const watchRequest = z.object({
  ...watchFields,
  form: z.enum(['events', 'change-sets']).optional(),
});

/**
 * Zero passes and so does leaving it out; negative numbers and fractions are refused.
 */
const count = z.int().nonnegative().optional();
const searchScope = { path: path.optional() };
/**
 * Zod drops keys that an object schema doesn't name, so a new search option has to be added here
 * too, or it is missing from the parsed arguments without an error.
 */
const grepOptions = z.object({
  ...searchScope,
  fixedStrings: z.boolean().optional(),
  caseSensitive: z.boolean().optional(),
  glob: glob.optional(),
  maxFileBytes: count,
  limit: count,
  maxMatches: count,
  context: count,
  maxLine: count,
});

/** A call takes the list of the operation's arguments. Writes may have more than are named here. */
const call = <Args extends z.ZodType, Value extends z.ZodType>(args: Args, value: Value) => ({
  args,
  result: bridgeAnswerSchema(value),
});
/**
 * Turns whatever an operation returned into `undefined`, so callers can't come to depend on it.
 */
const nothing = z.unknown().transform(() => undefined);
const onePath = z.tuple([path]);
/**
 * Path and content are checked; further arguments pass unchecked through the rest element.
 */
const write = call(z.tuple([path, content]).rest(z.unknown()), nothing);
/**
 * As for a plain write, but the third argument is required and must be a whole number from zero
 * up.
 */
const fencedAppend = z.tuple([path, content, z.int().nonnegative()]).rest(z.unknown());

/**
 * The `satisfies` clause at the end of `calls` demands one entry for each operation of
 * `FileSystemBridgeCalls` and for `sendUpload`, and refuses others. The proxy builds its methods
 * from these keys, so an entry added here becomes callable there without more code. The signal and
 * progress callback of a long call are absent from the options, because `splitLongCall` takes them
 * out before sending.
 */
export const fileSystemBridgeProtocol = {
  hello: helloSchema,
  calls: {
    readFile: call(z.tuple([path, z.literal('utf8').optional()]), content),
    readdir: call(onePath, z.array(z.string())),
    stat: call(onePath, record()),
    lstat: call(onePath, record()),
    exists: call(onePath, z.boolean()),
    mkdir: call(
      z.tuple([path, z.object({ recursive: z.boolean().optional() }).optional()]),
      nothing,
    ),
    unlink: call(onePath, nothing),
    rmdir: call(onePath, nothing),
    rename: call(z.tuple([path, path]), nothing),

    writeFile: write,
    writeFileStream: call(z.tuple([path, uploadId]), nothing),
    sendUpload: call(z.tuple([uploadId, uploadPart]), nothing),
    appendFile: write,
    appendFileFenced: call(fencedAppend, nothing),
    writeFiles: call(z.tuple([fileMapSchema]).rest(z.unknown()), nothing),
    commitPendingProjectDirectory: call(
      z.tuple([pendingProjectDirectorySchema]).rest(z.unknown()),
      nothing,
    ),
    writeFileChecked: call(z.tuple([z.object({ path, data: bytes, preconditions })]), record()),
    deleteFileChecked: call(z.tuple([z.object({ path, preconditions })]), record()),
    apply: call(
      z.tuple([z.object({ entries: z.array(changesetEntry), lifecycle: z.boolean().optional() })]),
      record(),
    ),

    hashFiles: call(z.tuple([paths]), record()),
    statTree: call(
      z.tuple([path, z.object({ excludedNames: z.array(glob).optional() }).optional()]),
      z.array(record()),
    ),
    readMany: call(z.tuple([paths, record().optional()]), z.array(bytes.nullable())),
    readRange: call(
      z.tuple([path, z.object({ position: count, length: count }).optional()]),
      bytes,
    ),
    readFileWithDigest: call(onePath, record()),
    glob: call(z.tuple([glob, z.object(searchScope).optional()]), z.array(z.string())),
    grep: call(z.tuple([pattern, grepOptions.optional()]), record()),
    indexStats: call(z.tuple([]), record()),
    facts: call(
      z.tuple([
        paths,
        z
          .object({
            lineCount: z.boolean().optional(),
            byteCap: z.number().optional(),
            listed: z
              .array(z.object({ size: z.number(), mtimeMs: z.number() }).optional())
              .optional(),
          })
          .optional(),
      ]),
      z.instanceof(Map),
    ),
    changedSince: call(
      z.tuple([z.number(), z.object({ epoch: z.string().optional() }).optional()]),
      record(),
    ),
  } satisfies Record<keyof FileSystemBridgeCalls | 'sendUpload', unknown>,
  listens: {
    watch: { args: z.object({ request: watchRequest }), event: record() },
  },
  notifies: {},
} as const satisfies ProtocolSchemas;
