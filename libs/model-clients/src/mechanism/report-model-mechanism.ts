import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { readCadTopology, type GlbChunks } from '@zorlen/gltf';
import type { KernelIssue } from '@zorlen/types';

/** What an evaluation tells of a model's mechanism. */
export interface MechanismReport {
  /** Whether the model says something about its motion. */
  readonly declared: boolean;
  /** Whether the mechanism can be moved. */
  readonly admitted: boolean;
  readonly links: number;
  readonly joints: number;
  readonly couplings: number;
  /** The ids of its animations. */
  readonly animations: readonly string[];
  readonly issues?: readonly MechanismDiagnostic[];
}

export interface MechanismDiagnostic {
  readonly code: string;
  /** Where the mechanism is wrong, as a JSON pointer. */
  readonly path: string;
  readonly [key: string]: unknown;
}

/** Tells of a model's mechanism. Returns nothing for models that have nothing to do with mechanisms. */
export function reportModelMechanism(
  chunks: GlbChunks | undefined,
  issues: readonly KernelIssue[],
): MechanismReport | undefined {
  const topology = chunks && readCadTopology(chunks);
  const diagnostics = mechanismIssuesOf(issues);
  if (!topology && diagnostics.length === 0) return undefined;
  const mechanism = isPlainRecord(topology?.['mechanism']) ? topology['mechanism'] : undefined;
  return {
    declared: mechanism !== undefined || diagnostics.length > 0,
    admitted: mechanism !== undefined,
    links: membersOf(mechanism, 'links'),
    joints: membersOf(mechanism, 'joints'),
    couplings: listOf(mechanism, 'couplings').length,
    animations: listOf(mechanism, 'animations').flatMap((animation) =>
      isPlainRecord(animation) && typeof animation['id'] === 'string' ? animation['id'] : [],
    ),
    ...(diagnostics.length > 0 && { issues: diagnostics }),
  };
}

/** What the issues tell of a mechanism: the first of each kind at each place. */
export function mechanismIssuesOf(issues: readonly KernelIssue[]): MechanismDiagnostic[] {
  const diagnostics = new Map<string, MechanismDiagnostic>();
  for (const { details } of issues) {
    const mechanism = details?.['mechanism'];
    if (!isPlainRecord(mechanism)) continue;
    const { code, path } = mechanism;
    if (typeof code !== 'string' || typeof path !== 'string') continue;
    diagnostics.getOrInsert(JSON.stringify([code, path]), { ...mechanism, code, path });
  }
  return Array.from(diagnostics.values());
}

function membersOf(mechanism: PlainRecord | undefined, key: string): number {
  const record = mechanism?.[key];
  return isPlainRecord(record) ? Object.keys(record).length : 0;
}

function listOf(mechanism: PlainRecord | undefined, key: string): readonly unknown[] {
  const list = mechanism?.[key];
  return Array.isArray(list) ? list : [];
}
