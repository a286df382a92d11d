import { trustingDecisions, type ProjectDecisions } from '@zorlen/types';

// Where the person lets the models of a project load code from, beside the servers of packages.

const kind = trustingDecisions.codeOrigin;

export function allowCodeFrom(origin: string, decisions: ProjectDecisions): Promise<void> {
  return decisions.record(kind, origin);
}

export async function isCodeAllowedFrom(
  origin: string,
  decisions: ProjectDecisions,
): Promise<boolean> {
  return (await decisions.find(kind, origin)) !== undefined;
}
