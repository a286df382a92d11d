import {
  parameterEntryPath,
  parameterRecordsFolder,
  serializeParameterRecord,
} from '@zorlen/parameters';
import type { ParameterRecord } from '@zorlen/types';
import type { Project } from './project.ts';

/** The models that the application brings along. */
export const examples = [
  { name: 'bracket.jscad.ts', title: 'A shelf bracket' },
  { name: 'lamp.replicad.ts', title: 'A lamp with joints' },
  { name: 'sign.smlib.ts', title: 'A sign on a handle' },
  { name: 'enclosure.scad', title: 'A box for a circuit board' },
  { name: 'box.manifold.ts', title: 'A box with a hole for a cable' },
  { name: 'pen-cup.granulith.ts', title: 'A pen cup with a lattice for a wall' },
  { name: 'blinker.circuit.tsx', title: 'A blinking light' },
] as const;

export const firstExample = examples[0].name;

export async function readExample(name: string): Promise<string> {
  return (await fetch(`/models/${name}`)).text();
}

/** Copies an example into the project, with the values that it was seen with, unless there is a file of that name. */
export async function addExample(
  project: Project,
  name: string,
  values?: ParameterRecord,
): Promise<void> {
  const files = await project.files;
  if (await files.exists(name)) return;
  const record = parameterEntryPath(name);
  if (values) {
    await files.mkdir(parameterRecordsFolder, { recursive: true });
    await files.writeFile(record, serializeParameterRecord(values));
  } else if (await files.exists(record)) await files.unlink(record); // it is left of a file that was deleted
  await files.writeFile(name, await readExample(name));
}
