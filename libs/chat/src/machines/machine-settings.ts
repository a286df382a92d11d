// What a person saves for a type of machine, and how a model becomes a print by it. For pages too.

export { writeArtifactSet } from '../artifacts/write-artifact-set.ts';
export { MachineSettingsOwner } from './settings-owner.ts';
export type { JobPlan } from './planning/plan.ts';
export { createJobPlanner } from './planning/planner.ts';
export {
  readProjectMachinePreferences,
  saveSlicingPreferences,
  slicingPreferences,
  type SlicingPreferences,
} from './planning/preferences.ts';
