/*
 * Builds the one issue that a user sees when a kernel's closure is unavailable. The reason decides
 * between two answers: an unsupported target is final for this machine, while anything else names
 * the size and the command that prepares the kernel. In both, a refusal text that is already
 * worded replaces the whole message, but code and details stay the same.
 */
import { KernelBuildError } from '@zorlen/runtime/kernel-services';
import type { KernelIssue } from '@zorlen/types';
import { megabytes } from '../acquisition/megabytes.ts';
import type { UnavailableClosure } from './closure-resolver.ts';

/** A kernel whose programs aren't there. Its one issue tells how to get them. */
export class UnpreparedKernelError extends KernelBuildError {}

export function unpreparedKernelIssue({
  kernel,
  package: owner,
  extensions,
  refusal: { reason, byteLength, detail = '', refusal },
}: {
  readonly kernel: string;
  readonly package: string;
  readonly extensions: readonly string[];
  readonly refusal: UnavailableClosure;
}): KernelIssue {
  // The outermost quotes come from the message below: ['step', 'stp'] is joined to .step", ".stp
  // and reads ".step", ".stp" there.
  const extension = extensions.map((one) => `.${one}`).join('", "');
  const handles = `${kernel} handles "${extension}" but`;
  const facts = { kernel, package: owner, extension };
  // Without a detail the message would end in a space, hence its trimEnd.
  if (reason === 'unsupported-target') {
    return {
      message: refusal ?? `${handles} cannot run on this machine. ${detail}`.trimEnd(),
      code: 'KERNEL_CAPABILITY_MISSING',
      type: 'kernel',
      severity: 'error',
      details: { ...facts, reason },
    };
  }
  const size = megabytes(byteLength);
  return {
    message:
      refusal ??
      `${handles} its runtime (${size}) is not prepared on this machine. Call prepare_kernel with { "kernel": "${kernel}" } (or run \`qiv prepare ${kernel}\`), then evaluate again.`,
    code: 'KERNEL_NOT_PREPARED',
    type: 'kernel',
    severity: 'error',
    details: { ...facts, byteLength, prepare: { tool: 'prepare_kernel', input: { kernel } } },
  };
}
