// The manifest that comes with the files of a revision.

import {
  convertLegacyProjectManifestBytes,
  projectIdentityPath,
  projectManifestPath,
} from '@zorlen/project';
import { RevisionPortError } from '../contract/errors.ts';
import type { ImmutableRevisionTree } from '../contract/tree.ts';
import type { TreeWriter } from './landing.ts';

/** The target with its manifest in the form of today. */
export function prepareTarget(
  projectId: string,
  target: ImmutableRevisionTree,
): ImmutableRevisionTree {
  const manifest = target.file(projectManifestPath);
  const legacy = manifest && convertLegacyProjectManifestBytes(manifest.content);
  if (!legacy?.success) return target;
  if (legacy.data.projectId !== projectId) {
    throw new RevisionPortError('UNSUPPORTED_OPERATION', 'These files belong to another project.');
  }
  const content = new TextEncoder().encode(`${JSON.stringify(legacy.data.manifest, null, 2)}\n`);
  return target.with(new Map([[projectManifestPath, { ...manifest, content }]]));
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
