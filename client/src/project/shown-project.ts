import { signal } from '@preact/signals';
import type { Project } from './project.ts';

/** The project that is open in this window, for what goes on when it is closed. */
export const shownProject = signal<Project | undefined>(undefined);

export function requireShownProject(): Project {
  if (!shownProject.value) throw new Error('Open a project first.');
  return shownProject.value;
}
