import { SlicedContainerError } from './errors.ts';

export const plateMember = 'Metadata/plate_1.gcode';
export const plateMd5Member = 'Metadata/plate_1.gcode.md5';
/** Where the objects stand on the plate, and which plate that is. */
export const plateMetadataMember = 'Metadata/plate_1.json';
/** Which program sliced, and the filaments that the plate takes. */
export const sliceInfoMember = 'Metadata/slice_info.config';
export const settingsMember = 'Metadata/project_settings.config';

const MAX_NAME_LENGTH = 512;

/** The name in NFC. Refuses what could lead out of a folder, or what two systems would read differently. */
export function safeMemberName(name: string): string {
  const isSafe =
    name.length <= MAX_NAME_LENGTH &&
    name.isWellFormed() &&
    !name.includes('\\') &&
    name.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..');
  if (!isSafe) throw new SlicedContainerError('SLICER_CONTAINER_MEMBER_INVALID');
  return name.normalize('NFC');
}
