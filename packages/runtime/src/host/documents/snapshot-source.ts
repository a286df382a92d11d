/*
 * Collects the files of a model with their content and hashes, as one operation on the lane.
 * Staged files are written first, retained ones are checked again, and then the dependencies are
 * discovered and the paths read. The source revision comes from the discovered dependencies alone,
 * so middleware paths and additional paths add files without changing it.
 */
import { assertRootedPath, contentDigestOf, isNotFoundError, mapInLanes } from '@zorlen/core';
import type {
  SnapshotSourceRequest,
  SourceSnapshot,
} from '../../contracts/document-protocol/calls.ts';
import { filesOf, sourceRevisionOf } from '../builds/build-identity.ts';
import { withModelFaults } from '../runtime-issues.ts';
import { entryPathOf } from '../sources/geometry-file.ts';
import { createOperationOwner, writeStage, type DocumentWork } from './document-work.ts';

export type SnapshotSource = (
  request: SnapshotSourceRequest,
  signal?: AbortSignal,
) => Promise<SourceSnapshot>;

/** Gives all files that a model is made from, so that it can be built elsewhere. */
export function createSnapshotSource(work: DocumentWork): SnapshotSource {
  const { lane, services, revisions, dependencies, parameters } = work;

  return ({ file, stage, additionalPaths = [] }, signal) => {
    const snapshot = async (): Promise<SourceSnapshot> => {
      signal?.throwIfAborted();
      // Comes before revalidation and discovery, so that both work on the staged content.
      if (stage) await writeStage(work, stage);
      await revisions.revalidateRetainedFiles();
      const owner = await createOperationOwner(work, file, 'request');
      const sources = await dependencies.sourceDependencies(owner, services.createRuntime());
      // A set, because a path may be named by more than one of the three groups and is to be read
      // once.
      const paths = new Set([
        ...filesOf(sources)
          .filter(({ contentHash }) => contentHash !== 'missing')
          .map(({ path }) => path),
        ...(await parameters.discoverSnapshotMiddlewarePaths(owner)),
        ...additionalPaths.map(assertRootedPath),
      ]);
      const files = await mapInLanes([...paths], readLanes, readSnapshotFile);
      // The request may have been aborted during the reads, which don't get the signal.
      signal?.throwIfAborted();
      return {
        success: true,
        data: { files: files.filter((found) => found !== undefined) },
        sourceRevision: sourceRevisionOf(entryPathOf(owner.file), sources),
      };
    };
    return lane.enqueueOperation(() => withModelFaults(snapshot), signal);
  };

  /** Nothing when there is no such file, such as parameters that nobody has saved yet. */
  async function readSnapshotFile(path: string) {
    try {
      const { filesystem } = services;
      // Whichever function is taken is called apart from `filesystem`, so neither may depend on
      // `this`.
      const content = await (filesystem.lendFile ?? filesystem.readFile)(path);
      return { path, sha256: contentDigestOf(content), content };
    } catch (error) {
      // A file that is gone drops out of the result, while any other failure fails the whole
      // snapshot.
      if (isNotFoundError(error)) return undefined;
      throw error;
    }
  }
}

const readLanes = 8;
