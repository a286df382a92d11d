import type { ParameterState } from './parameters/state.ts';
import type { Project } from './project/project.ts';
import type { Scope } from './scope.ts';

/** What the panels of an open project share. */
export interface Workspace {
  /** Its files, and their changes. */
  readonly project: Project;
  /** Those of the model that is shown. */
  readonly parameters: ParameterState;
  /** Owns what outlives a panel, and ends with the project. */
  readonly scope: Scope;
  /** Shows a file of the project. */
  openFile(path: string): void;
}
