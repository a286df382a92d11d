import { isJsonObject, type JsonValue } from '@zorlen/core';
import { parameterEntryPath, parameterRecordsFolder } from '@zorlen/parameters';
import type { SourceRevision } from '@zorlen/runtime';
import type { MachineJob } from '@zorlen/runtime/machines';
import { hasSources } from '../project/has-sources.ts';
import type { Project } from '../project/project.ts';

/** What a job's program was sliced from. It stays with the job, whatever becomes of the window. */
export function sourcesOf({ program }: MachineJob): SourceRevision | undefined {
  const { sources } = program.facts;
  return isJsonObject(sources) ? (sources as unknown as SourceRevision) : undefined;
}

/** Only the project that is open tells what of a model has changed. */
export type ModelChange = 'model' | 'values' | 'unknown';

/** Values come first: they may choose another half of the model than the one that was sliced. */
export async function changeSince(
  { entry, files }: SourceRevision,
  project: Project,
): Promise<ModelChange | undefined> {
  const areValues = ([path]: readonly [string, unknown]) => path.startsWith(parameterRecordsFolder);
  const values = Object.fromEntries(Object.entries(files).filter(areValues));
  if (!(await hasSources(project, { entry, files: values }))) return 'values';
  return (await hasSources(project, { entry, files })) ? undefined : 'model';
}

/**
 * Names the values that are saved now as those of the print. The build of a slow model begins before the values that were
 * just typed are saved, and would be taken for one of the values before.
 */
export async function withSavedValues(
  revision: SourceRevision,
  project: Pick<Project, 'files'>,
): Promise<SourceRevision> {
  const path = parameterEntryPath(revision.entry);
  const { [path]: hash } = await (await project.files).hashFiles([path]);
  if (!(path in revision.files) || hash === undefined || hash === 'missing') return revision;
  return { ...revision, files: { ...revision.files, [path]: `sha256:${hash}` } };
}

/** What the slicer says of the model. */
export function warningsOf({ program }: MachineJob): readonly string[] {
  const { warnings } = program.facts;
  const isText = (value: JsonValue) => typeof value === 'string';
  return Array.isArray(warnings) ? warnings.filter(isText) : [];
}
