import { isJsonObject, type JsonValue } from '@zorlen/core';
import type { SourceRevision } from '@zorlen/runtime';
import type { MachineJob } from '@zorlen/runtime/machines';

/** What a job's program was sliced from. It stays with the job, whatever becomes of the window. */
export function sourcesOf({ program }: MachineJob): SourceRevision | undefined {
  const { sources } = program.facts;
  return isJsonObject(sources) ? (sources as unknown as SourceRevision) : undefined;
}

/** What the slicer says of the model. */
export function warningsOf({ program }: MachineJob): readonly string[] {
  const { warnings } = program.facts;
  const isText = (value: JsonValue) => typeof value === 'string';
  return Array.isArray(warnings) ? warnings.filter(isText) : [];
}
