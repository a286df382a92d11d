/*
 * Declares the calls of the runtime document protocol that have an answer, each as a Zod schema
 * for its arguments and one for its result. The request and result types are inferred from these
 * schemas, so a change to a schema changes what both ends compile against. Apart from `initialize`
 * and `dispose`, a result is a union told apart by `success`, whose failing side carries issues.
 * Parsing with `z.object` drops unknown keys, so a new member has to be declared here to survive
 * it.
 */
import type { ParameterManifest, ParameterResolution } from '@zorlen/types';
import { z } from 'zod';
import type { CapabilitiesManifest } from '../capabilities.ts';
import type { RuntimeMemoryHandle } from '../memory-handle.ts';
import type { ExportFile, KernelFailure } from '../results.ts';
import {
  bytes,
  contentRequest,
  deliveredFile,
  failure,
  geometryFile,
  issues,
  jsonObject,
  listOf,
  optional,
  recordOf,
  sourceRevision,
  stage,
} from './values.ts';

/** "facts": the host follows each operation with what it observed of it. */
export const observationMode = z.enum(['facts', 'off']);
export type ObservationMode = z.infer<typeof observationMode>;

/**
 * The result has no failing variant, unlike the other calls that return data.
 */
const initialize = {
  args: z.object({
    /** Checked by the runtime's own schema. */
    config: z.unknown(),
    memoryHandle: optional(recordOf<RuntimeMemoryHandle>()),
    observation: optional(observationMode),
    operationId: optional(z.string()),
  }),
  result: z.object({
    capabilities: recordOf<CapabilitiesManifest>(),
    /** The modes that the host offers. */
    observation: listOf(observationMode),
  }),
};

/**
 * A failure may still name the kernel, but needn't, whereas a success must.
 */
const describe = {
  args: z.object({
    operationId: z.string(),
    file: geometryFile,
    resolution: optional(recordOf<ParameterResolution>()),
    stage: optional(stage),
  }),
  result: z.discriminatedUnion('success', [
    z.object({
      success: z.literal(true),
      kernelId: z.string(),
      parameters: recordOf<ParameterManifest>(),
      issues,
    }),
    failure.extend({ kernelId: optional(z.string()) }),
  ]),
};

/**
 * `export` is a reserved word and can't name a constant, so the call gets its protocol name only
 * as a key of `runtimeCalls`.
 */
const exportDocument = {
  args: z.object({
    operationId: z.string(),
    documentId: z.string(),
    /** An export's id, or a format. */
    target: z.string(),
    options: optional(jsonObject),
    content: optional(contentRequest),
  }),
  result: z.discriminatedUnion('success', [
    z.object({
      success: z.literal(true),
      exportId: z.string(),
      files: listOf(deliveredFile),
      issues,
      sourceRevision: optional(sourceRevision),
    }),
    failure,
  ]),
};

/**
 * Files come back as bare bytes without a delivery key, unlike those of an export, and a success
 * carries no issues.
 */
const snapshotSource = {
  args: z.object({
    file: geometryFile,
    stage: optional(stage),
    /** Rooted paths to take in besides the model's own files. */
    additionalPaths: optional(listOf(z.string())),
  }),
  result: z.discriminatedUnion('success', [
    z.object({
      success: z.literal(true),
      data: z.object({
        files: listOf(z.object({ path: z.string(), sha256: z.string(), content: bytes })),
      }),
      sourceRevision: optional(sourceRevision),
    }),
    failure,
  ]),
};

/**
 * Input files hold their bytes directly, while the resulting files hold a keyed payload that the
 * client acknowledges.
 */
const transcode = {
  args: z.object({
    from: z.string(),
    to: z.string(),
    files: listOf(z.object({ name: z.string(), mimeType: z.string(), bytes })),
    options: optional(jsonObject),
    operationId: optional(z.string()),
  }),
  result: z.discriminatedUnion('success', [
    z.object({ success: z.literal(true), data: listOf(deliveredFile), issues }),
    failure,
  ]),
};

export const runtimeCalls = {
  initialize,
  describe,
  export: exportDocument,
  snapshotSource,
  transcode,
  dispose: { result: z.null() },
};

export type InitializeRequest = z.infer<typeof initialize.args>;
export type InitializeResult = z.infer<typeof initialize.result>;
export type DescribeRequest = z.infer<typeof describe.args>;
export type DescribeResult = z.infer<typeof describe.result>;
export type DocumentExportRequest = z.infer<typeof exportDocument.args>;
export type DeliveredDocumentExport = z.infer<typeof exportDocument.result>;
/** A document export with its bytes at hand: before they are sent, and once they have arrived. */
export type DocumentExportResult =
  | (Omit<Extract<DeliveredDocumentExport, { success: true }>, 'files'> & {
      /**
       * `Extract` picks the successful variant before `Omit` removes its `files`. Applied to the
       * whole union, `Omit` would keep only the members that both variants share.
       */
      readonly files: readonly ExportFile[];
    })
  | KernelFailure;
export type SnapshotSourceRequest = z.infer<typeof snapshotSource.args>;
export type SourceSnapshot = z.infer<typeof snapshotSource.result>;
export type TranscodeCall = z.infer<typeof transcode.args>;
export type DeliveredTranscode = z.infer<typeof transcode.result>;
