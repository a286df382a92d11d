export { BambuStudioError, type BambuStudioErrorCode } from './errors.ts';
export {
  loadBambuStudioCatalog,
  type BambuPresetSummary,
  type BambuStudioCatalog,
  type CatalogFilter,
} from './presets/catalog.ts';
export { findBambuStudio, type BambuStudioInstallation } from './presets/installation.ts';
export { openBambuPresets, type BambuPresetLibrary } from './presets/library.ts';
export {
  pickFilament,
  resolveBambuStudioSelection,
  type BambuMaterialHint,
  type BambuStudioHints,
  type BambuStudioSelection,
  type NamedPresets,
} from './presets/picks.ts';
export { applySettings, encodeBambuSettings, type BambuSettings } from './settings/apply.ts';
export { describeInstalledPresets, type InstalledPresets } from './settings/describe-installed.ts';
export { buildBambuSettingsSchema, type BambuSettingsDescription } from './settings/schema.ts';
export { sliceFor, type BambuStudioChoices } from './slicing/slice-for.ts';
export { sliceWithBambuStudio, type SlicePart, type SliceRequest } from './slicing/slice.ts';
