import type { ContentDigest } from '@zorlen/core';
import type { KernelIssue } from '@zorlen/types';

/** What kernels, transcoders and the runtime answer. Expected failures are results, never thrown. */
export type KernelResult<Data> = KernelSuccess<Data> | KernelFailure;

export interface KernelSuccess<Data> {
  readonly success: true;
  readonly data: Data;
  /** Warnings. */
  readonly issues: readonly KernelIssue[];
}

export interface KernelFailure {
  readonly success: false;
  readonly issues: readonly KernelIssue[];
  /** The model stopped for want of these files. It runs again with them. */
  readonly wantedFiles?: readonly string[];
}

export function createKernelSuccess<Data>(
  data: Data,
  issues: readonly KernelIssue[] = [],
): KernelSuccess<Data> {
  return { success: true, data, issues };
}

export function createKernelError(issues: readonly KernelIssue[]): KernelFailure {
  return { success: false, issues };
}

/** One file of an export or a transcode. */
export interface ExportFile {
  /** A safe relative path, unique within its result. */
  readonly name: string;
  readonly bytes: Uint8Array;
  readonly mimeType: string;
}

/** A success has at least one file. */
export type TranscodeResult = KernelResult<readonly ExportFile[]>;

/** The sources that a result was computed from. */
export interface SourceRevision {
  readonly entry: string;
  /** Digests by rooted path; "missing" where a file was looked for and not found. */
  readonly files: Readonly<Record<string, ContentDigest | 'missing'>>;
}
