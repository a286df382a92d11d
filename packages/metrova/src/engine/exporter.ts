import type { JsonObject } from '@zorlen/core';
import type { ModelRequest } from '../authoring/library.ts';
import type { Box } from '../evidence/evidence.ts';
import type { MetrovaDiagnostic } from '../results.ts';

export type ExportRequest = Omit<ModelRequest, 'workUnitLimit' | 'format'> & {
  readonly format: 'glb' | 'step';
  /** Sources that stand in for files of the project. */
  readonly inline?: Readonly<Record<string, string>>;
};

/** A file and its digest, or "missing" where it was looked for in vain. */
export interface SourceFile {
  readonly path: string;
  readonly sha256: string;
}

export type ExportAnswer =
  | ExportArtifact
  | { readonly success: false; readonly diagnostics: readonly MetrovaDiagnostic[] };

export interface ExportArtifact {
  readonly success: true;
  readonly bytes: Uint8Array;
  /** Millimetres that the mesh may lie from the surfaces: 0 where it is the model itself, infinite where nobody knows. */
  readonly accuracy: number;
  /** The true box of the model in millimetres with Z up, where it is known: meshes of round parts end short of it. */
  readonly bounds?: Box | undefined;
  readonly consumedSources?: readonly SourceFile[] | undefined;
  readonly sourceRevision?: {
    readonly entry: string;
    readonly files: Readonly<Record<string, string>>;
  };
  readonly provenance?: JsonObject;
}

/** Gives models as files, to be measured. */
export interface MetrovaExporter {
  readonly id: string;
  readonly extensions: readonly string[];
  readonly capabilities: {
    readonly formats: readonly ('glb' | 'step')[];
    readonly parameters: boolean;
    readonly region: boolean;
    readonly inlineSources: boolean;
  };
  export(request: ExportRequest): Promise<ExportAnswer>;
  /** What the model is made of now, or nothing where that can't be told. */
  revision(request: ExportRequest): Promise<readonly SourceFile[] | undefined>;
  close(): Promise<void>;
}

export function isSameSources(
  one: readonly SourceFile[] | undefined,
  other: readonly SourceFile[] | undefined,
): boolean {
  if (!one || !other || one.length !== other.length) return false;
  const digests = new Map(one.map(({ path, sha256 }) => [path, sha256]));
  return other.every(({ path, sha256 }) => digests.get(path) === sha256);
}
