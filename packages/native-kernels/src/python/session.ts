/*
 * Opens a session with a Python worker on top of `NativeProcessSession`. It puts together the
 * command line and the hashed files, and checks the ready line and each response against a schema.
 * The object returned sends requests, reads artifacts and tells which generation of the worker is
 * live. Issues that the worker reports are thrown as `PythonWorkerError`, while other errors pass
 * unchanged.
 */
import type { KernelLogger } from '@zorlen/runtime';
import { z } from 'zod';
import { responseOf } from '../session/frames.ts';
import type { NativeArtifact } from '../session/artifacts.ts';
import { tellPrinted } from '../session/printed-lines.ts';
import { NativeProcessSession } from '../session/session.ts';
import { NativeWorkerReportedError } from '../session/worker.ts';
import {
  WorkerIssuesError,
  workerResponseSchema,
  type WorkerIssue,
} from '../session/worker-issues.ts';
import type { WorkspaceMirror } from '../session/workspace-mirror.ts';
import type { PythonWorkerOptions, PythonWorkerRecord } from './worker-options.ts';

/** What the programs of "python-worker" speak. */
const protocolVersion = 1;

/** What is wrong with a model, as its Python program tells it. */
export class PythonWorkerError extends WorkerIssuesError {
  override readonly name = 'PythonWorkerError';
}

export interface PythonSessionOptions {
  readonly worker: PythonWorkerRecord;
  readonly options: PythonWorkerOptions & PythonBounds;
  readonly mirror: Pick<WorkspaceMirror, 'workspacePath' | 'artifactPath'>;
  readonly logger: Pick<KernelLogger, 'debug'>;
}

/** What the host of a kernel allows its workers. */
export interface PythonBounds {
  readonly requestTimeout?: number;
  readonly maxArtifactBytes?: number;
}

export interface PythonRequest<Schema extends z.ZodType> {
  readonly method: string;
  readonly params: unknown;
  /**
   * Parses the worker's result, and its output type becomes the type of the answer.
   */
  readonly schema: Schema;
  readonly signal: AbortSignal;
  /** Hears what the worker tells meanwhile, besides what the model prints. */
  readonly events?: (event: unknown) => void;
}

export type PythonSession = ReturnType<typeof createPythonSession>;

export function createPythonSession({ worker, options, mirror, logger }: PythonSessionOptions) {
  const { kernelName, entry } = worker;
  const { workspacePath, artifactPath } = mirror;
  // The interpreter is passed with its own hash, the entry script and support files as `resources`
  // with theirs. `-I` keeps the user's Python settings and packages out, and `-B` stops Python
  // from writing bytecode beside the modules.
  const session = new NativeProcessSession({
    sessionName: kernelName,
    executablePath: options.pythonExecutable,
    executableSha256: options.pythonSha256,
    executableName: `${kernelName} Python`,
    arguments: [
      '-I',
      '-B',
      options.workerPath,
      `--workspace=${workspacePath}`,
      `--artifacts=${artifactPath}`,
      `--parent-pid=${process.pid}`,
    ],
    runtimePath: options.runtimePath,
    resources: [
      { path: options.workerPath, sha256: options.workerSha256, label: `${kernelName} ${entry}` },
      ...options.supportFiles.map((file) => ({ ...file, label: `${kernelName} ${file.path}` })),
    ],
    workspacePath,
    artifactPath,
    protocolVersion,
    // The version is a literal in the schema, so a worker that announces another one fails here,
    // at its ready line.
    parseReady(line) {
      z.object({ type: z.literal('ready'), protocolVersion: z.literal(protocolVersion) }).parse(
        line,
      );
    },
    parseResponse: (line) => responseOf(workerResponseSchema.parse(line)),
    requestTimeout: options.requestTimeout,
    maxArtifactBytes: options.maxArtifactBytes,
    logger,
    shutdown: { method: 'shutdown' },
  });
  return {
    async request<Schema extends z.ZodType>({
      schema,
      events,
      ...request
    }: PythonRequest<Schema>): Promise<z.output<Schema>> {
      try {
        return await session.request({
          ...request,
          cancelMethod: 'cancel',
          parseResult: (result) => schema.parse(result),
          events(event) {
            // Each event goes to `tellPrinted` first, and then to the caller's listener if there
            // is one.
            tellPrinted(event);
            events?.(event);
          },
        });
      } catch (error) {
        // Only errors that the worker reported carry issues to wrap. Anything else is thrown as it
        // came, so callers can still tell it apart, and `cause` keeps the first error of a wrapped
        // one.
        if (!(error instanceof NativeWorkerReportedError)) throw error;
        throw new PythonWorkerError(error.issues as readonly WorkerIssue[], { cause: error });
      }
    },
    readArtifact: (artifact: NativeArtifact) => session.readArtifact(artifact),
    /** Whether the worker still lives that made a handle. */
    isHandleGenerationValid: (generation: number) => session.liveGeneration === generation,
    // Read anew at each access. `restoreModel` copies the value into its handle, and
    // `isHandleGenerationValid` later compares such a copy with the live generation, so a handle
    // from an earlier worker no longer matches.
    get generation() {
      return session.liveGeneration;
    },
    sampleResident: () => session.sampleResident(),
    cleanup: () => session.cleanup(),
  };
}
