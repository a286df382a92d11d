import type { Project } from './project.ts';

/** The model that the application brings along. */
export const exampleName = 'bracket.jscad.ts';

export async function readExample(): Promise<string> {
  return (await fetch(`/models/${exampleName}`)).text();
}

/** Leaves a file of that name as it is. */
export async function addExample(project: Project): Promise<void> {
  const files = await project.files;
  if (!(await files.exists(exampleName))) await files.writeFile(exampleName, await readExample());
}
