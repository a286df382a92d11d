// Two files say which project a folder is. Revisions keep them, but a revision never makes another project of the folder.

import {
  convertLegacyProjectManifestBytes,
  projectIdentityPath,
  projectManifestPath,
} from '@zorlen/project';
import { RevisionPortError } from '../contract/errors.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import { isSameFile } from '../merge/compare.ts';
import type { TreeWriter } from './landing.ts';

/** The target with the folder's own identity, and with its manifest in the form of today. */
export function prepareTarget(
  projectId: string,
  before: ImmutableRevisionTree,
  target: ImmutableRevisionTree,
): ImmutableRevisionTree {
  const identity = before.file(projectIdentityPath);
  const isOwn = !identity || isSameFile(identity, target.file(projectIdentityPath));
  const own = isOwn ? target : target.with(new Map([[projectIdentityPath, identity]]));
  const manifest = own.file(projectManifestPath);
  const legacy = manifest && convertLegacyProjectManifestBytes(manifest.content);
  if (!legacy?.success) return own;
  if (legacy.data.projectId !== projectId) {
    throw new RevisionPortError('UNSUPPORTED_OPERATION', 'These files belong to another project.');
  }
  const content = new TextEncoder().encode(`${JSON.stringify(legacy.data.manifest, null, 2)}\n`);
  return own.with(new Map([[projectManifestPath, { ...manifest, content }]]));
}

/** Fails when somebody else changed what the folder says of itself while its files were replaced. */
export async function verifyPreparedProjectManifest(
  writer: TreeWriter,
  prepared: { readonly bytes: Uint8Array; readonly identityBytes: Uint8Array },
  signal?: AbortSignal,
): Promise<void> {
  signal?.throwIfAborted();
  // Nothing is written as long as both hold what they should.
  const { status } = await writer.writeFileChecked({
    path: projectManifestPath,
    data: prepared.bytes,
    preconditions: [
      { path: projectManifestPath, expected: prepared.bytes },
      { path: projectIdentityPath, expected: prepared.identityBytes },
    ],
  });
  signal?.throwIfAborted();
  if (status === 'unchanged') return;
  const message = 'The manifest or identity changed during materialization.';
  throw new RevisionPortError('CHECKOUT_CONFLICT', message);
}
