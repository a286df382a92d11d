import { mkdirSync } from 'node:fs';
import { mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createSerialQueue, type JsonObject } from '@zorlen/core';
import type {
  ActionDigest,
  CanonicalAction,
  ComputeStoreEntry,
  KernelRuntime,
  ResidentComputeStore,
} from '@zorlen/runtime';
import { digestAction, digestContent } from '@zorlen/runtime/compute';
import {
  createCanonicalFragments,
  validateComputeAction,
  type CanonicalFragments,
  type ResultFamily,
} from './actions.ts';
import { decodeStoredEnvelope } from './envelope.ts';
import { readConfined } from './confined-read.ts';
import { validateLayoutBytes } from './layout-body.ts';
import { validateMeshBytes } from './mesh-body.ts';
import { createPicogkComputeReuse, type PicogkComputeReuseOptions } from './resident-store.ts';

export interface ComputeWorkerTransportOptions extends PicogkComputeReuseOptions {
  /** The real path of the folder that the worker reads. */
  readonly workspacePath: string;
  /** The real path of the folder that the worker writes to. */
  readonly artifactPath: string;
}

/** What a build is told of earlier results. Absent where nothing is reused. */
export interface ReusableResults {
  readonly compute?: CanonicalFragments & {
    /** Holds earlier results: each is named by the digits of its action's digest and its family. */
    readonly known: string;
    /** Takes new results, named likewise. */
    readonly computed: string;
  };
}

/** What a worker tells of a result that it has written. */
interface ComputedRecord {
  readonly action?: unknown;
  readonly byteLength: number;
}

export interface ComputeWorkerTransport {
  /** Runs a build with what earlier ones have computed, and keeps what it adds. */
  reuse<Result extends { readonly computed?: readonly ComputedRecord[] | undefined }>(
    runtime: Pick<KernelRuntime, 'compute' | 'signal'>,
    build: (reusable: ReusableResults) => Promise<Result>,
  ): Promise<Result>;
}

const mediaType = 'application/vnd.qiv.picogk-result';

/**
 * Hands results between a worker and the store as files. Those for the worker lie where it can't write, since a link
 * that it put there would lead the writing elsewhere.
 */
export function createComputeWorkerTransport({
  workspacePath,
  artifactPath,
  ...options
}: ComputeWorkerTransportOptions): ComputeWorkerTransport {
  const { maxEncodedBytes, maxNativeBytes } = options;
  const store = createPicogkComputeReuse(options);
  const fragments = createCanonicalFragments(options);
  const discovery: JsonObject = { ...fragments };
  const known = join(workspacePath, '.qiv-computed'); // projects' own files of such names aren't copied there
  const computed = join(artifactPath, 'computed');
  mkdirSync(known);

  const inTurn = createSerialQueue();
  /** Makes the files that the worker finds those that the store holds. */
  const offer = () =>
    inTurn(async () => {
      const offered = new Set(await readdir(known));
      for (const { actionDigest, action, bytes } of store.entries.values()) {
        const name = filenameOf(actionDigest, validateComputeAction(action));
        if (offered.delete(name)) continue;
        const path = join(known, name);
        await writeFile(`${path}.part`, bytes);
        await rename(`${path}.part`, path); // the worker may look for it just now
      }
      await Promise.all([...offered].map((name) => rm(join(known, name))));
    });

  /** What was stored at an earlier start arrives while the first build runs, which can use it. */
  const resident: ResidentComputeStore = {
    ...store,
    async importEntries(request) {
      const outcome = await store.importEntries(request);
      await offer();
      return outcome;
    },
  };

  const take = async ({ action, byteLength }: ComputedRecord, signal: AbortSignal) => {
    const family = validateComputeAction(action);
    const actionDigest = digestAction({ action: action as CanonicalAction });
    const filename = filenameOf(actionDigest, family);
    if (byteLength > maxEncodedBytes) throw new TypeError('Compute record is too large.');
    const bytes = await readConfined({ root: computed, filename, size: byteLength, signal });
    const limits = { maximumEncoded: maxEncodedBytes, maximumNative: maxNativeBytes };
    const { body } = decodeStoredEnvelope({ bytes, family, ...limits });
    if (family === 'mesh') validateMeshBytes(body);
    if (family === 'layout') validateLayoutBytes(body);
    const entry: ComputeStoreEntry = {
      action: action as CanonicalAction,
      actionDigest,
      contentDigest: await digestContent({ bytes }),
      mediaType,
      bytes,
      determinism: 'byte-exact',
    };
    return (await store.valid(entry)) && store.store(entry) ? actionDigest : undefined;
  };

  return {
    async reuse({ compute, signal }, build) {
      if (compute.status === 'off') return build({});
      const scope = compute.openScope({ resident, discovery });
      let outcome = 'failed';
      try {
        await mkdir(computed, { recursive: true });
        await offer();
        const result = await build({ compute: { ...fragments, known, computed } });
        for (const record of result.computed ?? []) {
          // What can't be kept is computed again.
          const digest = await take(record, signal).catch(() => undefined);
          signal.throwIfAborted();
          if (digest) scope.add(digest);
        }
        outcome = 'delivered';
        return result;
      } finally {
        scope.end(outcome);
        await rm(computed, { recursive: true, force: true });
      }
    },
  };
}

function filenameOf(digest: ActionDigest, family: ResultFamily): string {
  return `${digest.slice('action-sha256:'.length)}.${family}`;
}
