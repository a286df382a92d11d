import type { Project } from './project.ts';

/** The models that the application brings along. */
export const examples = [{ name: 'bracket.jscad.ts', title: 'A shelf bracket' }] as const;

export const firstExample = examples[0].name;

export async function readExample(name: string): Promise<string> {
  return (await fetch(`/models/${name}`)).text();
}

/** Leaves a file of that name as it is. */
export async function addExample(project: Project, name: string): Promise<void> {
  const files = await project.files;
  if (!(await files.exists(name))) await files.writeFile(name, await readExample(name));
}
