// What a person saves for a type of machine, for pages too.

export { MachineSettingsOwner } from './settings-owner.ts';
export {
  readProjectMachinePreferences,
  saveSlicingPreferences,
  slicingPreferences,
  type SlicingPreferences,
} from './planning/preferences.ts';
export { trayNumberOf } from './planning/setup.ts';
