// ".gcode.3mf" files: print programs as Bambu Studio packs them and printers take them. Loads no slicer, and runs in
// pages too.

export { SlicedContainerError, type SlicedContainerErrorCode } from './errors.ts';
export { readFilamentColors } from './filament-colors.ts';
export {
  configScanBytes,
  maximumArchiveBytes,
  maximumEntries,
  maximumExpandedBytes,
  maximumFilamentColors,
  maximumPlateBytes,
  maximumSliceInfoBytes,
  producerScanBytes,
} from './limits.ts';
export {
  plateMd5Member,
  plateMember,
  plateMetadataMember,
  safeMemberName,
  settingsMember,
  sliceInfoMember,
} from './member-names.ts';
export {
  producerOf,
  readBambuContainerProducer,
  referenceEngineLine,
  type SliceProducer,
} from './producer.ts';
export {
  readBambuContainer,
  readPlateProgram,
  slicedFilamentColors,
  type SlicedContainer,
  type SlicedContainerMember,
} from './read-container.ts';
export { assertSliceFacts, type SliceFacts } from './slice-facts.ts';
export {
  writeBambuContainer,
  type ContainerContent,
  type UsedFilament,
} from './write-container.ts';
export { unpackMember, zipMembers, type ZipMember } from './zip-members.ts';
