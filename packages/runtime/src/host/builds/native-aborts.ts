import {
  beginDocumentAbort,
  documentAbortGeneration,
  endDocumentAbort,
} from '../../contracts/document-abort.ts';
import { clearAbortContext, setAbortContext } from '../../kernel-services/abort-check.ts';
import { stopErrorOf } from '../stop-reasons.ts';

/** Lets a client stop work that reads no messages, through the word of memory that it shares. */
export interface NativeAborts {
  /** Numbers native operations. Evaluations are named by their numbers. */
  nextSequence(): number;
  run<Result>(operation: NativeOperation, work: () => Promise<Result>): Promise<Result>;
}

export interface NativeOperation {
  readonly sequence: number;
  readonly controller: AbortController;
  /** Hears what the client can aim at. */
  onBegin(target: NativeAbortTarget): void;
}

export interface NativeAbortTarget {
  readonly abortSequence: number;
  /** Present when the client shares its memory. */
  readonly abortGeneration?: number;
}

export function createNativeAborts(signalBuffer: SharedArrayBuffer | undefined): NativeAborts {
  const word = signalBuffer && new Int32Array(signalBuffer);
  let lastSequence = 0;
  return {
    nextSequence() {
      lastSequence += 1;
      return lastSequence;
    },
    async run({ sequence, controller, onBegin }, work) {
      const taken = word && beginDocumentAbort(word, sequence);
      setAbortContext({
        signal: controller.signal,
        onSharedAbort: (reason) => controller.abort(stopErrorOf(reason)),
        ...(word && { documentSignalView: word }),
        ...(taken !== undefined && { documentSignalState: taken }),
      });
      try {
        onBegin({
          abortSequence: sequence,
          ...(taken !== undefined && { abortGeneration: documentAbortGeneration(taken) }),
        });
        return await work();
      } finally {
        clearAbortContext();
        if (word) endDocumentAbort(word, sequence);
      }
    },
  };
}
