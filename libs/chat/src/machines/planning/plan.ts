import type { JsonObject } from '@zorlen/core';
import type {
  MachineAcceptedContainer,
  MachineArtifactReference,
  MachineDirectoryEntry,
  MachineProgramSummary,
  MachineProviderDescriptor,
} from '@zorlen/runtime/machines';
import type { ToolResult } from '../../contract/index.ts';
import type { MachinePreferences } from './preferences.ts';

/** What a job is requested with. */
export interface JobPlan {
  readonly artifact: MachineArtifactReference;
  readonly configuration: JsonObject;
  readonly program: MachineProgramSummary;
  /** The plate that the agent has named, where the machine can't tell it. */
  readonly statedPlate?: string;
  readonly machinePreferences?: MachinePreferences;
  readonly warnings?: readonly PlanWarning[];
}

export interface PlanWarning {
  readonly code?: string;
  readonly severity?: string;
  readonly message: string;
}

/** The machine that a job is planned for. */
export interface PlanTarget {
  readonly machine: MachineDirectoryEntry;
  readonly provider: MachineProviderDescriptor;
}

export interface PlanningDependencies {
  /** The project whose files machines run. */
  readonly projectId: string;
  /** What the names of models end in, such as "scad" and "replicad.ts". */
  readonly modelExtensions: readonly string[];
  /** Reads a file of the project. */
  readArtifact(file: { readonly path: string; readonly signal: AbortSignal }): Promise<Uint8Array>;
  /** Exports a model with the agent's own tool, slices included. */
  exportModel(request: {
    readonly toolCallId: string;
    readonly targetFile: string;
    readonly to: string;
    readonly options: JsonObject;
    readonly signal: AbortSignal;
  }): Promise<ToolResult>;
  /** Tells what a program does, where its kind can be read. */
  summarize?(program: {
    readonly bytes: Uint8Array;
    readonly container: MachineAcceptedContainer;
  }): Promise<Omit<MachineProgramSummary, 'name'> | undefined>;
}
