/*
 * Answers a request with converted files or with issues. A context without a converter, or a
 * request without a file, ends it early. Otherwise the first file goes to the converter, its
 * results get names from that file, and its losses become warnings beside them. Errors thrown on
 * the way are turned into issues, keeping the issue that a MorphexError brings.
 */
import { messageOf } from '@zorlen/core';
import {
  createKernelError,
  createKernelSuccess,
  type TranscodeRequest,
  type TranscodeResult,
} from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import type { KernelIssue, KernelIssueCode } from '@zorlen/types';
import type { MorphexConverter } from './converter/converter.ts';
import { MorphexError } from './engines/engine-errors.ts';

/** The converter, or what keeps it from working. */
export type MorphexContext =
  | { readonly morphex: MorphexConverter }
  | { readonly unprepared: KernelIssue };

/** Whatever goes wrong is a result, not a throw. */
export async function transcodeShapes(
  { from, to, files: [file], options }: TranscodeRequest,
  { signal }: { readonly signal: AbortSignal },
  context: MorphexContext,
): Promise<TranscodeResult> {
  // Comes first, so a faulty setup is told even if the request has no file.
  if ('unprepared' in context) return createKernelError([context.unprepared]);
  if (!file)
    return createKernelError([createIssue('No input files provided for transcoding', 'RUNTIME')]);
  const { name, bytes } = file;
  try {
    const { files, losses } = await context.morphex.convert(
      { name, bytes },
      { from, to, strict: options?.['strict'] === true, signal },
    );
    // "a.plate.brep" gives "a.plate", while "part" and "part." stay whole, as the pattern needs
    // characters after the dot.
    const stem = name.replace(/\.[^.]+$/, '');
    return createKernelSuccess(
      files.map((converted) => createExportFile(to, `${stem}.${to}`, converted.bytes)),
      losses.map((loss) => lossIssue(loss, to)),
    );
  } catch (error) {
    return createKernelError([engineIssue(error, 'TRANSCODER_EXECUTION_FAILED')]);
  }
}

function lossIssue(loss: string, to: string): KernelIssue {
  const message = `The ${to.toUpperCase()} file lacks ${loss}.`;
  // The severity stands after the spread to replace "error": the conversion still succeeded.
  return { ...createIssue(message, 'REPRESENTATION_UNSUPPORTED'), severity: 'warning' };
}

/** What the failure itself tells, else its message under the code. */
function engineIssue(failure: unknown, code: KernelIssueCode): KernelIssue {
  // This keeps codes such as KERNEL_BINDING_FAILED and their details, which a new issue would
  // lose.
  return failure instanceof MorphexError ? failure.issue : createIssue(messageOf(failure), code);
}

function createIssue(message: string, code: KernelIssueCode): KernelIssue {
  return { message, code, type: 'runtime', severity: 'error' };
}
