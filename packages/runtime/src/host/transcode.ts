/*
 * Answers a conversion request in three steps: it finds a loaded transcoder with an edge between
 * the two formats, admits the options against that edge's schema and runs the implementation. A
 * missing route, refused options and errors thrown by the transcoder come back as failure results,
 * whereas an abort is thrown. `transcode` enqueues this work on the lane. `transcodeInLane` does
 * it directly, so it has to be called from within a running operation, whose signal
 * `runTranscoder` takes from `lane.running`.
 */
import { messageOf } from '@zorlen/core';
import type { KernelFailure, TranscodeResult } from '../contracts/results.ts';
import type { TranscoderEdge, TranscodeRequest } from '../contracts/transcoder.ts';
import { finalizeExportArtifactSet } from './artifact-set.ts';
import type { OperationLane } from './lane/lane.ts';
import { admitKernelOptions, type AdmittedOptions } from './options/option-admission.ts';
import type { LoadedTranscoder, PluginLoading, RuntimeServices, Transcoding } from './parts.ts';
import { runtimeFailure } from './runtime-issues.ts';

export interface TranscodingParts {
  readonly lane: OperationLane;
  readonly plugins: Pick<PluginLoading, 'transcoders' | 'initializeTranscoder'>;
  readonly services: Pick<RuntimeServices, 'logger' | 'tracer'>;
}

/** Converts files between formats. That needs no kernel, no document and no project. */
export function createTranscoding(parts: TranscodingParts): Transcoding {
  const { lane, plugins } = parts;

  const transcodeInLane = async (request: TranscodeRequest): Promise<TranscodeResult> => {
    const { from, to } = request;
    const route = findTranscoderEdge(plugins, from, to);
    if (!route) {
      const message = `No loaded transcoder for ${from} → ${to}.`;
      return runtimeFailure('TRANSCODER_CAPABILITY_MISSING', message);
    }
    const { transcoder, edge } = route;
    const root = lane.running?.root;
    // Set before the options are admitted, so a refusal is also traced with the transcoder's id.
    // The spread keeps end attributes that the operation already has.
    if (root) root.endAttributes = { ...root.endAttributes, transcoder: transcoder.id };
    const admitted = admitTranscoderOptions(edge, request.options);
    if (!admitted.success) return admitted;
    return runTranscoder(parts, transcoder, { ...request, options: admitted.options });
  };

  return {
    transcodeInLane,
    // `operationId` is split off here and goes to the lane, not to the transcoder.
    transcode({ operationId, ...request }, signal) {
      const { from, to } = request;
      const root = {
        operation: 'transcode',
        operationId: operationId ?? `transcode:${lane.nextOperationNumber()}`,
        attributes: { from, to },
      } as const;
      const operation = async () => {
        // The signal can abort while the operation waits for its turn.
        signal?.throwIfAborted();
        return transcodeInLane(request);
      };
      return lane.enqueueOperation(operation, signal, root);
    },
  };
}

/** The first transcoder that was loaded for the conversion has it. */
export function findTranscoderEdge(
  { transcoders }: Pick<PluginLoading, 'transcoders'>,
  from: string,
  to: string,
): { readonly transcoder: LoadedTranscoder; readonly edge: TranscoderEdge } | undefined {
  for (const transcoder of transcoders.values()) {
    // Both ends have to match exactly: an edge from a to b doesn't serve b to a, and two edges are
    // never chained.
    const edge = transcoder.edges.find((owned) => owned.from === from && owned.to === to);
    if (edge) return { transcoder, edge };
  }
  return undefined;
}

export function admitTranscoderOptions(
  { from, to, optionsSchema }: TranscoderEdge,
  options: TranscodeRequest['options'] = {},
): AdmittedOptions {
  const label = `Transcoder ${from} → ${to}`;
  return admitKernelOptions(optionsSchema, options, label, 'TRANSCODER_OPTIONS_INVALID');
}

async function runTranscoder(
  { lane, plugins, services: { logger, tracer } }: TranscodingParts,
  transcoder: LoadedTranscoder,
  request: TranscodeRequest,
): Promise<TranscodeResult> {
  const { id, implementation } = transcoder;
  // Requires a running operation. The signal is read once, before the first await, so the later
  // checks stay with this operation.
  const { signal } = lane.running!;
  const failureOf = (error: unknown, code: FailureCode, failure: string): KernelFailure => {
    signal.throwIfAborted(); // then it is no fault of the transcoder
    return runtimeFailure(code, `Transcoder "${id}" ${failure}: ${messageOf(error)}`);
  };

  let context: unknown;
  try {
    context = await plugins.initializeTranscoder(transcoder);
  } catch (error) {
    return failureOf(error, 'TRANSCODER_INITIALIZATION_FAILED', 'initialization failed');
  }
  // Initialization can succeed although the signal aborted meanwhile. Then the conversion isn't
  // started.
  signal.throwIfAborted();
  try {
    const result = await implementation.transcode(request, { logger, tracer, signal }, context);
    // Drops a result that came after the abort. The throw lands in the catch below, where
    // `failureOf` throws again instead of returning a failure.
    signal.throwIfAborted();
    return finalizeExportArtifactSet(result);
  } catch (error) {
    return failureOf(error, 'TRANSCODER_EXECUTION_FAILED', 'failed');
  }
}

type FailureCode = 'TRANSCODER_INITIALIZATION_FAILED' | 'TRANSCODER_EXECUTION_FAILED';
