/*
 * Loads the snapshot that an edit is planned from and, once a plan is prepared, sends its write to
 * the authority. Loading joins the manifest with the record's bytes; planning then works on that
 * snapshot alone, and the commit carries out the write exactly as it was prepared. Both steps take
 * an abort signal and check it before they begin.
 */
import { sameBytes } from '@zorlen/core';
import type {
  CheckedResult,
  CheckedWrite,
  ParameterManifest,
  ParameterResolution,
} from '@zorlen/types';
import { ParameterEditError } from '../edit-error.ts';
import type { PreparedPlan } from './plan.ts';
import {
  assertParameterTarget,
  resolveParameterSnapshot,
  type ParameterSnapshot,
  type ParameterTarget,
} from './snapshot.ts';

/** The access to one record file. */
export interface ParameterAuthority {
  path(target: ParameterTarget): string;
  /** Null when the file doesn't exist. */
  read(target: ParameterTarget, signal: AbortSignal): Promise<Uint8Array | null>;
  writeChecked(write: CheckedWrite & { readonly signal?: AbortSignal }): Promise<CheckedResult>;
}

export type ManifestResolver = (
  target: ParameterTarget,
  signal: AbortSignal,
  resolution?: ParameterResolution,
) => Promise<ParameterManifest>;

export type PreparedChange = PreparedPlan & {
  /** The fingerprint of the plan that the requester agreed to. */
  readonly confirmed?: string | undefined;
};

/**
 * A bad target or an ended signal is refused before the resolver or the authority is called. The
 * manifest is resolved first, so when that fails the record isn't read.
 */
export async function loadParameterSnapshot({
  authority,
  target,
  signal,
  resolution,
  manifest: resolve,
}: {
  readonly authority: ParameterAuthority;
  readonly target: ParameterTarget;
  readonly signal: AbortSignal;
  readonly resolution?: ParameterResolution | undefined;
  readonly manifest: ManifestResolver;
}): Promise<ParameterSnapshot> {
  assertParameterTarget(target);
  signal.throwIfAborted();
  const manifest = await resolve(target, signal, resolution);
  const bytes = await authority.read(target, signal);
  // The authority may finish its read although the signal was aborted meanwhile; this check keeps
  // such a result from becoming a snapshot.
  signal.throwIfAborted();
  return resolveParameterSnapshot({ target, manifest, bytes, path: authority.path(target) });
}

/** Writes what was planned, or answers the conflict when the record is no longer the one it was planned from. */
export async function commitParameterChange({
  change,
  authority,
  signal,
}: {
  readonly change: PreparedChange;
  readonly authority: ParameterAuthority;
  readonly signal: AbortSignal;
}): Promise<CheckedResult> {
  signal.throwIfAborted();
  const { write, confirmation, confirmed } = change;
  // A missing fingerprint differs as well, so silence doesn't count as consent. The check has to
  // stay ahead of the write.
  if (confirmation && confirmed !== confirmation.planFingerprint) {
    const message = 'Source-unit changes require explicit confirmation of this plan.';
    throw new ParameterEditError('CONFIRMATION_REQUIRED', message);
  }
  const result = await authority.writeChecked({ ...write, signal });
  // Any status but a conflict must hand back the planned bytes; a conflict goes to the caller as
  // it is.
  if (result.status !== 'conflict' && !sameBytes(result.content, write.data)) {
    throw new Error('The checked authority returned bytes that differ from the prepared change.');
  }
  return result;
}
