import type { JsonValue } from '@zorlen/core';
import type { KernelIssue, MechanismIssue } from '@zorlen/types';
import { issue } from './issues.ts';
import { toMechanismKernelIssue } from './kernel-issue.ts';

export interface MechanismExport {
  /** The mechanism as the model wrote it; it is checked once the model's components have their ids. */
  readonly mechanism?: JsonValue;
  readonly issues: readonly KernelIssue[];
}

/** Reads what a model says about its motion, once for each build. No fault in it costs the model its geometry. */
export async function readMechanismExport(request: {
  /** The executed model module. */
  readonly module: unknown;
  /** What the model's main function was called with. */
  readonly parameters: unknown;
  readonly kernelId: string;
  /** Finds the place in the model's source that a thrown value comes from. */
  readonly formatError: (thrown: unknown) => KernelIssue | Promise<KernelIssue>;
}): Promise<MechanismExport> {
  const { module, parameters, kernelId, formatError } = request;
  let value: unknown;
  try {
    const exported = memberOf(module, 'mechanism');
    value = await (typeof exported === 'function' ? exported(parameters) : exported);
  } catch (error) {
    const formatted = await formatError(error);
    const { message, details } = toMechanismKernelIssue({
      issue: mechanismExportIssue(
        `mechanism() threw "${formatted.message}".`,
        'Fix the error in mechanism(); the model renders without a mechanism until then.',
      ),
      kernelId,
    });
    return {
      issues: [{ ...formatted, severity: 'warning', message, ...(details && { details }) }],
    };
  }
  if (value === undefined || value === null) return { issues: [] };
  const text = toJsonText(value);
  if (text !== undefined) return { mechanism: JSON.parse(text) as JsonValue, issues: [] };
  const unwritable = mechanismExportIssue(
    'The mechanism cannot be written as JSON: it holds a BigInt or a reference cycle, or is a function or symbol.',
    'Return plain data: objects, arrays, strings, numbers and booleans.',
  );
  return { issues: [toMechanismKernelIssue({ issue: unwritable, kernelId })] };
}

function memberOf(module: unknown, name: string): unknown {
  if (typeof module !== 'object' || module === null) return undefined;
  return (module as Record<string, unknown>)[name];
}

function toJsonText(value: unknown): string | undefined {
  try {
    return JSON.stringify(value);
  } catch {
    return undefined;
  }
}

function mechanismExportIssue(message: string, recovery: string): MechanismIssue {
  return issue('EXPORT_FAILED', [], message, recovery);
}
