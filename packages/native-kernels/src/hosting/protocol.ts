/*
 * Describes the messages between those who ask for native workers and the service that runs them.
 * Listening to "run" starts a worker under a name that the asker picks, and its output and end
 * come back as events. The calls that end or measure a worker, and the input sent to it, refer to
 * it by that same name.
 */
import type { ProtocolSchemas } from '@zorlen/rpc';
import { z } from 'zod';

/**
 * Checks only that it is a byte array; neither its length nor its content is limited here.
 */
const bytes = z.custom<Uint8Array<ArrayBuffer>>((value) => value instanceof Uint8Array);
/**
 * 64 hex digits in either case, so comparisons must not depend on the case.
 */
const sha256 = z.string().regex(/^[0-9a-f]{64}$/i);
const worker = z.string().min(1);

/** Who asks runs model code, so what comes is checked. */
export const workerProtocol = {
  hello: z.unknown(),
  calls: {
    terminate: { args: z.object({ worker }), result: z.undefined() },
    sampleResident: { args: z.object({ worker }), result: z.number().optional() },
    verify: {
      args: z.object({ runtimePath: z.string() }),
      result: z.object({ files: z.array(z.string()), remedy: z.string() }).optional(),
    },
  },
  listens: {
    /** Runs a worker for as long as somebody listens. */
    run: {
      args: z.object({
        /** A name of the asker's choice. */
        worker,
        launch: z.object({
          executablePath: z.string(),
          executableSha256: sha256,
          executableName: z.string(),
          arguments: z.array(z.string()),
          runtimePath: z.string(),
          resources: z.array(z.object({ path: z.string(), sha256, label: z.string() })),
          workspacePath: z.string(),
          artifactPath: z.string(),
          commandId: z.string(),
        }),
      }),
      event: z.union([
        z.object({ type: z.literal('started'), canSample: z.boolean() }),
        z.object({ type: z.enum(['stdout', 'stderr']), bytes }),
        z.object({
          type: z.literal('ended'),
          exitCode: z.number().optional(),
          signal: z.string().optional(),
          message: z.string().optional(),
        }),
      ]),
    },
  },
  notifies: { input: z.object({ worker, bytes }) },
} as const satisfies ProtocolSchemas;

export type WorkerEvent = z.infer<typeof workerProtocol.listens.run.event>;
/**
 * The launch has the members of NativeLaunch except sandboxRoot; z.object strips members that it
 * doesn't list when it parses.
 */
export type WorkerRun = z.infer<typeof workerProtocol.listens.run.args>;
