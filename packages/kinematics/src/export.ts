import { isPlainRecord, type JsonValue } from '@zorlen/core';
import type { KernelIssue, MechanismIssue } from '@zorlen/types';
import { issue } from './issues.ts';
import { toMechanismKernelIssue } from './kernel-issue.ts';

export interface MechanismExport {
  /** The mechanism as the model wrote it; it is checked once the model's components have their ids. */
  readonly mechanism?: JsonValue;
  readonly issues: readonly KernelIssue[];
}

/** What the model's shapes are called, by the name that the model gave them: the second "Bolt" is "Bolt 2". */
export type GivenNames = Map<string, string[]>;

/** Reads what a model says about its motion, once for each build. No fault in it costs the model its geometry. */
export async function readMechanismExport(request: {
  /** The executed model module. */
  readonly module: unknown;
  /** What the model's main function was called with. */
  readonly parameters: unknown;
  readonly kernelId: string;
  readonly givenNames?: GivenNames;
  /** Finds the place in the model's source that a thrown value comes from. */
  readonly formatError: (thrown: unknown) => KernelIssue | Promise<KernelIssue>;
}): Promise<MechanismExport> {
  const { module, parameters, kernelId, givenNames = new Map(), formatError } = request;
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
  if (text !== undefined) {
    const mechanism = JSON.parse(text) as JsonValue;
    const left = findNamesakesLeft(mechanism, givenNames);
    return { mechanism, issues: left.map((issue) => toMechanismKernelIssue({ issue, kernelId })) };
  }
  const unwritable = mechanismExportIssue(
    'The mechanism cannot be written as JSON: it holds a BigInt or a reference cycle, or is a function or symbol.',
    'Return plain data: objects, arrays, strings, numbers and booleans.',
  );
  return { issues: [toMechanismKernelIssue({ issue: unwritable, kernelId })] };
}

/**
 * A name in a link stands for one shape. Who lists the name of several alike would see the others stay behind, and hears of
 * their own names nowhere else.
 */
export function findNamesakesLeft(mechanism: unknown, givenNames: GivenNames): MechanismIssue[] {
  const { root, links } = isPlainRecord(mechanism) ? mechanism : {};
  const carried = Object.entries(isPlainRecord(links) ? links : {}).map(([id, link]) => {
    const shapes = isPlainRecord(link) ? link['shapes'] : undefined;
    return { id, names: new Set(Array.isArray(shapes) ? shapes : []) };
  });
  return carried.flatMap(({ id, names }) =>
    Array.from(givenNames, ([given, [first, ...others]]) => ({ given, first, others }))
      .filter(({ first, others }) => id !== root && others.length > 0 && names.has(first!))
      .filter(({ others }) => !carried.some((link) => others.some((name) => link.names.has(name))))
      .map(({ given, others }) =>
        issue(
          'UNKNOWN_COMPONENT',
          ['links', id],
          `Of ${others.length + 1} parts named "${given}", link "${id}" carries only the first.`,
          `List the others, too: "${others[0]}"${others.length > 1 ? ' and so on' : ''}.`,
        ),
      ),
  );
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
