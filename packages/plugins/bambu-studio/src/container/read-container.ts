import { contentDigestOf, isJsonObject, md5Hex, type ContentDigest } from '@zorlen/core';
import { SlicedContainerError } from './errors.ts';
import { readFilamentColors } from './filament-colors.ts';
import {
  maximumArchiveBytes,
  maximumEntries,
  maximumExpandedBytes,
  maximumPlateBytes,
} from './limits.ts';
import {
  plateMd5Member,
  plateMember,
  plateMetadataMember,
  safeMemberName,
} from './member-names.ts';
import { unpackMember, zipMembers, type ZipMember } from './zip-members.ts';

export interface SlicedContainer {
  /** The program of the first plate. */
  readonly gcode: Uint8Array;
  /** The program's MD5 as the container has it, in lower case. Whether it is right, `md5Verified` tells. */
  readonly recordedMd5?: string;
  readonly md5Verified: boolean;
  /** The slicer's name of the build plate, such as "textured_plate". */
  readonly bedType?: string;
  /** "#RRGGBB" for each filament of the program, or none where they can't all be read. */
  readonly filamentColors: readonly string[];
  readonly members: readonly SlicedContainerMember[];
}

export interface SlicedContainerMember {
  readonly name: string;
  readonly length: number;
  readonly digest: ContentDigest;
}

/** Checks and unpacks a ".gcode.3mf" file. Fails with a `SlicedContainerError`, and then gives nothing of it. */
export function readBambuContainer(archive: Uint8Array): SlicedContainer {
  const members: SlicedContainerMember[] = [];
  const needed = new Map<string, Uint8Array>();
  for (const { name, member } of acceptedMembers(archive)) {
    const bytes = unpack(archive, member);
    members.push({ name, length: bytes.length, digest: contentDigestOf(bytes) });
    if (neededMembers.has(name)) needed.set(name, bytes);
  }

  const plate = needed.get(plateMember);
  if (!plate) throw new SlicedContainerError('SLICER_CONTAINER_PLATE_MISSING');
  const recordedMd5 = textOf(needed.get(plateMd5Member))?.trim().toLowerCase();
  const bedType = readBedType(textOf(needed.get(plateMetadataMember)));
  return {
    gcode: plate.slice(),
    ...(recordedMd5 !== undefined && { recordedMd5 }),
    md5Verified: recordedMd5 === md5Hex(plate),
    ...(bedType !== undefined && { bedType }),
    filamentColors: readFilamentColors(plate),
    members,
  };
}

/** The program alone, checked as strictly. For those who only look at it, in a page without fast digests. */
export function readPlateProgram(archive: Uint8Array): Uint8Array {
  for (const { name, member } of acceptedMembers(archive)) {
    if (name === plateMember) return unpack(archive, member);
  }
  throw new SlicedContainerError('SLICER_CONTAINER_PLATE_MISSING');
}

/**
 * The colours of a sliced program's filaments, in its own order. For those who have nothing but the container: its reader
 * and the summary of a print have them already.
 */
export function slicedFilamentColors(archive: Uint8Array): readonly string[] {
  return readFilamentColors(readPlateProgram(archive));
}

const neededMembers = new Set([plateMember, plateMd5Member, plateMetadataMember]);

/** Each member is checked before it is unpacked, so that an archive can't take more than the limits allow. */
function* acceptedMembers(archive: Uint8Array): Generator<{ name: string; member: ZipMember }> {
  const isWithinLimit = archive.length > 0 && archive.length <= maximumArchiveBytes;
  if (!isWithinLimit) throw new SlicedContainerError('SLICER_CONTAINER_LIMIT');
  const names = new Set<string>();
  let expandedBytes = 0;
  for (const member of listMembers(archive)) {
    if (member.name.endsWith('/')) continue; // a folder
    const name = safeMemberName(member.name);
    expandedBytes += member.length;
    const key = name.toLowerCase(); // some systems would unpack both into one file
    if (names.size === maximumEntries || expandedBytes > maximumExpandedBytes || names.has(key)) {
      throw new SlicedContainerError('SLICER_CONTAINER_LIMIT');
    }
    names.add(key);
    if (name === plateMember && (member.length === 0 || member.length > maximumPlateBytes)) {
      throw new SlicedContainerError('SLICER_CONTAINER_PLATE_INVALID');
    }
    yield { name, member };
  }
}

function* listMembers(archive: Uint8Array): Generator<ZipMember> {
  const members = zipMembers(archive);
  for (;;) {
    const next = asContainerFault(() => members.next());
    if (next.done) return;
    yield next.value;
  }
}

function unpack(archive: Uint8Array, member: ZipMember): Uint8Array {
  return asContainerFault(() => unpackMember(archive, member));
}

function asContainerFault<Result>(read: () => Result): Result {
  try {
    return read();
  } catch (cause) {
    throw new SlicedContainerError('SLICER_CONTAINER_INVALID', { cause });
  }
}

function textOf(bytes: Uint8Array | undefined): string | undefined {
  return bytes && new TextDecoder().decode(bytes);
}

function readBedType(metadata: string | undefined): string | undefined {
  if (metadata === undefined) return undefined;
  try {
    const plate: unknown = JSON.parse(metadata);
    const bedType = isJsonObject(plate) ? plate['bed_type'] : undefined;
    return typeof bedType === 'string' && bedType !== '' ? bedType : undefined;
  } catch {
    return undefined; // it is optional, and the machine reports its plate or the person names it
  }
}
