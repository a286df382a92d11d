/*
 * Sets up what the PicoGK kernel keeps between requests, and takes it down again. The deployment
 * is bound first, since the session needs its options and the transport the digests of its files.
 * The workspace mirror provides the two directories that session and transport have in common. The
 * resulting context is what the dispose and memory functions work on.
 */
import {
  bindNativeKernel,
  createDotnetWorkspaceMirror,
  type DotnetKernelOptions,
  type WorkspaceMirror,
} from '@zorlen/native-kernels';
import type { KernelRuntime } from '@zorlen/runtime';
import { picogkNative } from './deployment.ts';
import { kernelId } from './identity.ts';
import { createComputeWorkerTransport, type ComputeWorkerTransport } from './reuse/transport.ts';
import { createPicogkSession, type PicogkSession } from './worker-protocol.ts';

/** The project's picture, which no model reads. */
export const thumbnailPath = 'thumbnail.webp';

export interface PicogkContext {
  readonly session: PicogkSession;
  readonly mirror: WorkspaceMirror;
  readonly computeTransport: ComputeWorkerTransport;
}

/** The .NET program starts with the first request. */
export async function initialize(
  options: DotnetKernelOptions | undefined,
  { logger }: KernelRuntime,
): Promise<PicogkContext> {
  const { options: bound } = await bindNativeKernel({
    deployment: picogkNative!, // without one the kernel isn't offered
    kernel: kernelId,
    options: options ?? {},
  });
  const mirror = createDotnetWorkspaceMirror({
    temporaryPrefix: 'qiv-picogk-',
    excludedPaths: [thumbnailPath],
  });
  const { workspacePath, artifactPath } = mirror;
  // The session gets the same two paths as the transport below, so both find each other's files.
  const session = createPicogkSession({ ...bound, workspacePath, artifactPath, logger });
  // The digests of the worker and its resources identify the implementation, so another build
  // counts as another producer. They are sorted below, so the order in which resources are listed
  // makes no difference.
  const digests = [bound.workerSha256, ...bound.resourceFiles.map(({ sha256 }) => sha256)];
  const computeTransport = createComputeWorkerTransport({
    workspacePath,
    artifactPath,
    producer: {
      id: kernelId,
      version: 'operation-v1.codec2.layout1',
      implementationAssets: digests
        .toSorted()
        .map((sha256) => `sha256:${sha256.toLowerCase()}` as const),
    },
    environment: {
      platform: process.platform,
      architecture: process.arch,
      endian: 'little',
      arithmetic: 'float32-ordered',
      archive: 'openvdb-8.1.0-seekless-uuid21',
      layout: 'qiv-vertex-normals-v3.qiv-surface-coordinates-v1',
    },
    maxEncodedBytes: 256 * 1024 * 1024,
    maxNativeBytes: 256 * 1024 * 1024,
    maxEntries: 4096,
  });
  return { session, mirror, computeTransport };
}

/**
 * The session ends before the mirror is removed, since it works in the mirror's directories.
 */
export async function onDispose({ session, mirror }: PicogkContext): Promise<void> {
  await session.cleanup();
  await mirror.dispose();
}

export function observedChildResidentBytes({ session }: PicogkContext) {
  return session.sampleResident();
}
