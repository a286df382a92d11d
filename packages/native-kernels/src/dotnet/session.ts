/*
 * Runs a .NET worker through the general process session and gives it typed requests. The worker
 * record says how messages are read, the options say what is started and where. A request passes
 * its result through the caller's schema, and issues that the worker reports come back as the
 * kernel's own error. The other members hand straight on to the session.
 */
import { dirname } from 'node:path';
import type { z } from 'zod';
import { responseOf } from '../session/frames.ts';
import {
  NativeProcessSession,
  type NativeSessionOptions,
  type NativeSessionRequest,
} from '../session/session.ts';
import { NativeWorkerReportedError } from '../session/worker.ts';
import type { DotnetWorkerOptions } from './adopter.ts';

/** How one kind of .NET worker speaks. */
export interface DotnetWorkerRecord<Issue extends z.ZodType> extends Pick<
  NativeSessionOptions,
  'sessionName' | 'executableName' | 'protocolVersion' | 'maxProtocolLineBytes'
> {
  readonly readySchema: z.ZodType;
  readonly responseSchema: z.ZodType<Parameters<typeof responseOf>[0]>;
  readonly issueSchema: Issue;
  /** Makes the error that the kernel tells from others. */
  readonly workerError: (issues: z.output<Issue>[]) => Error;
}

/**
 * Only the runtime folder and the leading arguments may be left out: the folder then becomes the
 * one that holds the executable, and the arguments start with "--workspace". The resource files
 * are still required, even if the list is empty.
 */
export interface DotnetSessionOptions
  extends
    Omit<DotnetWorkerOptions, 'runtimePath' | 'workerArguments'>,
    Partial<Pick<DotnetWorkerOptions, 'runtimePath' | 'workerArguments'>>,
    Pick<
      NativeSessionOptions,
      'workspacePath' | 'artifactPath' | 'requestTimeout' | 'maxArtifactBytes' | 'logger'
    > {}

export function createDotnetSession<Issue extends z.ZodType>(
  worker: DotnetWorkerRecord<Issue>,
  { workerExecutable, workerSha256, workerArguments = [], ...options }: DotnetSessionOptions,
) {
  const { sessionName, executableName, protocolVersion, maxProtocolLineBytes } = worker;
  const { workspacePath, artifactPath, resourceFiles } = options;
  // The worker's own arguments must come first: when the muxer is the executable, the first one is
  // the assembly to run, and what follows reaches that assembly.
  const session = new NativeProcessSession({
    sessionName,
    executableName,
    protocolVersion,
    maxProtocolLineBytes,
    executablePath: workerExecutable,
    executableSha256: workerSha256,
    arguments: [
      ...workerArguments,
      '--workspace',
      workspacePath,
      '--artifacts',
      artifactPath,
      '--parent-pid',
      String(process.pid),
    ],
    runtimePath: options.runtimePath ?? dirname(workerExecutable),
    resources: resourceFiles,
    workspacePath,
    artifactPath,
    requestTimeout: options.requestTimeout,
    maxArtifactBytes: options.maxArtifactBytes,
    logger: options.logger,
    // Parsed only for the error that a malformed ready line throws; the value is dropped.
    parseReady: (line) => void worker.readySchema.parse(line),
    parseResponse: (line) => responseOf(worker.responseSchema.parse(line)),
    shutdown: { method: 'shutdown' },
  });
  return {
    async request<Schema extends z.ZodType>({
      schema,
      ...request
    }: Omit<NativeSessionRequest<unknown>, 'parseResult'> & {
      readonly schema: Schema;
    }): Promise<z.output<Schema>> {
      try {
        // The await has to stay inside the try, or a rejected request would pass by the catch
        // below.
        return await session.request({ ...request, parseResult: (result) => schema.parse(result) });
      } catch (error) {
        // Other failures, such as a result that doesn't fit the schema, go on unchanged.
        if (!(error instanceof NativeWorkerReportedError)) throw error;
        // Issues of an unexpected shape make this parse throw, so the caller then gets the
        // schema's error instead of the kernel's.
        throw worker.workerError(worker.issueSchema.array().parse(error.issues));
      }
    },
    readArtifact: session.readArtifact.bind(session),
    recycle: () => session.recycle(),
    cleanup: () => session.cleanup(),
    sampleResident: () => session.sampleResident(),
    /** The number of the worker that lives. */
    get generation() {
      // A getter, so that each look asks the session anew instead of keeping the number from when
      // this object was made.
      return session.liveGeneration;
    },
  };
}
