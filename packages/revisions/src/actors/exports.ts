// Files that agents have exported from models lie beside the project's own, and no revision of it has them. Where the
// person wants them on other devices too, they travel with a ref of their own.

import { isAtOrBelow, isPlainRecord, sha256Hex } from '@zorlen/core';
import { projectManifestPath } from '@zorlen/project';
import { captureRevisionTree } from '../capture/capture.ts';
import { RevisionPortError } from '../contract/errors.ts';
import type { NamedHead, RevisionPort } from '../contract/port.ts';
import { ImmutableRevisionTree, type RevisionFile } from '../contract/tree.ts';
import { portableCollisions } from '../materialize/checks.ts';
import { landTree, type TreeWriter } from '../materialize/landing.ts';
import type { Recording } from '../saving/recording.ts';
import { provenanceOf, type RevisionIdentity } from './provenance.ts';

export const exportsRef = 'refs/qiv/evidence/exports';

const exportsFolder = '.qiv/artifacts';
/** What lay here when another device had something else under the same name. It stays on this device. */
const keptFolder = `${exportsFolder}/sync-conflicts`;

export interface ExportsOptions {
  readonly port: Pick<
    RevisionPort,
    'mergeBase' | 'readRef' | 'readRevision' | 'readTree' | 'updateRef' | 'writeRevision'
  >;
  /** The files of the project folder. */
  readonly files: TreeWriter;
  readonly recording: Recording;
  readonly identity: RevisionIdentity;
}

export type Exports = ReturnType<typeof createExports>;

export function createExports({ port, files, recording, identity }: ExportsOptions) {
  let last: ImmutableRevisionTree | undefined;

  const exclude = (path: string) =>
    isAtOrBelow(path, keptFolder) ||
    !(isAtOrBelow(path, exportsFolder) || isAtOrBelow(exportsFolder, path));

  /** Makes room for another device's file of the same name. */
  const moveAside = async (path: string, digest: string, head: string): Promise<void> => {
    const name = `${keptFolder}/${encodeURIComponent(path)}.${head.slice(0, 12)}`;
    for (let count = 0; ; count += 1) {
      const candidate = count === 0 ? name : `${name}.${count}`;
      const { [candidate]: there } = await files.hashFiles([candidate]);
      if (there === digest) return files.unlink(path);
      if (there !== 'missing') continue;
      await files.mkdir(keptFolder, { recursive: true });
      return files.rename(path, candidate);
    }
  };

  return {
    /** Whether the person wants exports to travel: they may be large. */
    async areShared(): Promise<boolean> {
      try {
        const manifest: unknown = JSON.parse(await files.readFile(projectManifestPath, 'utf8'));
        return isPlainRecord(manifest) && manifest['syncLargeExports'] === true;
      } catch {
        return false;
      }
    },

    /** The remote's own revision, if there is one, becomes a part of ours. */
    async record(remote: string | undefined): Promise<void> {
      const tree = await captureRevisionTree(files, {
        exclude,
        previous: last,
        largeFiles: recording.largeFilesOver(undefined),
      });
      last = tree;
      const head = await port.readRef(exportsRef);
      if (tree.size === 0 && head === undefined) return;
      const isContained =
        remote === undefined ||
        (head !== undefined && (await port.mergeBase(head, remote)) === remote);
      const { treeId } = await recording.recordable(tree, undefined);
      const known = head === undefined ? undefined : await port.readRevision(head);
      if (isContained && known?.treeId === treeId) return;
      const { commitId } = await port.writeRevision({
        tree,
        parents: [...new Set([head, remote])].filter((id) => id !== undefined),
        provenance: await provenanceOf(identity, { trigger: 'save', leaseIds: [] }),
        summary: { generated: 'Backed up generated exports' },
      });
      await port.updateRef({ name: exportsRef, expectedHead: head, head: commitId });
    },

    /** Puts the exports of other devices beside ours. */
    async take({ head }: NamedHead, signal: AbortSignal): Promise<void> {
      const own = await port.readRef(exportsRef);
      if (own !== undefined && (await port.mergeBase(own, head)) === head) return;
      const tree = await port.readTree(head, { signal });
      if (!tree) {
        const message = 'The generated-export record has no tree.';
        throw new RevisionPortError('UNKNOWN_REVISION', message);
      }
      const entries = Array.from(tree.entries());
      const foreign = entries.find(({ path }) => exclude(path));
      if (foreign) {
        const message = `Generated export record contains a reserved path: ${foreign.path}`;
        throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
      }
      const [collision] = portableCollisions(tree);
      if (collision) {
        const message = `Generated export paths collide on a supported filesystem: ${collision.paths.join(', ')}`;
        throw new RevisionPortError('UNSUPPORTED_OPERATION', message);
      }
      const digests = await files.hashFiles(entries.map(({ path }) => path));
      const arrived = new Map<string, RevisionFile>();
      for (const { path, ...file } of entries) {
        signal.throwIfAborted();
        const { [path]: there = 'missing' } = digests;
        if (there === (file.largeObject?.oid ?? sha256Hex(file.content))) continue;
        if (there !== 'missing') await moveAside(path, there, head);
        arrived.set(path, file);
      }
      const none = new ImmutableRevisionTree();
      await landTree({ writer: files, from: none, to: none.with(arrived), signal });
    },
  };
}
