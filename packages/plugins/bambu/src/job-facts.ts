// What a print job has to know of its sliced program.

import {
  assertSliceFacts,
  configScanBytes,
  maximumArchiveBytes,
  maximumEntries,
  maximumExpandedBytes,
  maximumPlateBytes,
  maximumSliceInfoBytes,
  plateMd5Member,
  plateMember,
  plateMetadataMember,
  producerOf,
  producerScanBytes,
  safeMemberName as safeContainerName,
  sliceInfoMember,
  unpackMember,
  zipMembers,
  type SliceProducer,
  type ZipMember,
} from '@zorlen/bambu-studio-plugin/container';
import { isJsonObject, md5Hex } from '@zorlen/core';
import type { MachineArtifactReference, MachineConnectionServices } from '@zorlen/runtime/machines';
import { GcodeParser } from '@zorlen/slicer-plugin/toolpath';
import { BambuProtocolError } from './messages/error.ts';

export interface PreparedBambuArtifact {
  /** The whole container, as the printer gets it. */
  readonly bytes: Uint8Array;
  /**
   * Taken over from the artifact's reference, as is length; neither is computed from the bytes.
   */
  readonly digest: MachineArtifactReference['digest'];
  readonly length: number;
  readonly parser: typeof bambuParser;
  /**
   * Computed from the unpacked program, not copied from the checksum that the container records.
   */
  readonly memberMd5: string;
  /** The program itself. */
  readonly plate: Uint8Array;
  readonly slice: BambuSliceFacts;
  readonly producer?: SliceProducer;
}

/**
 * A fact that the program doesn't state is left out rather than set to undefined.
 */
export interface BambuSliceFacts {
  readonly printerModel?: string;
  /** Millimetres. */
  readonly nozzleDiameter?: number;
  /** The plate, as the slicer names it. */
  readonly bedType?: string;
  /** How far its objects reach from the plate's corner, in millimetres. */
  readonly reach?: number;
  /**
   * In the order of the program's filament_type, so the filament with id 1 comes first.
   */
  readonly filaments: readonly SlicedFilament[];
  /** The weight of all filament that it prints, in grams. */
  readonly weight?: number;
}

export interface SlicedFilament {
  readonly type: string;
  /** "#RRGGBB" or "#RRGGBBAA" */
  readonly color?: string;
  /** Millimetres. */
  readonly diameter?: number;
  /**
   * True for every filament if the slice info names none.
   */
  readonly used: boolean;
}

/** Programs of the built-in slicer print with what is in the nozzle. They level no bed and calibrate no flow, either. */
export const isFromBuiltInSlicer = ({ producer }: Pick<PreparedBambuArtifact, 'producer'>) =>
  producer?.name === '@zorlen/slicer reference';

export const bambuParser = { id: 'qiv.bambu.gcode-3mf', version: '1' } as const;

/**
 * 1 MiB, counted from the end of the program.
 */
const tailScanBytes = 1024 * 1024;
const configStart = '; CONFIG_BLOCK_START';
const configEnd = '; CONFIG_BLOCK_END';
/**
 * Six or eight hex digits, with or without "#". The digits are captured without it.
 */
const colorEntry = /^#?([0-9a-f]{6}(?:[0-9a-f]{2})?)$/i;
/**
 * The id may follow other attributes, but needs white space before it, so an attribute whose name
 * just ends in "id" doesn't count. Excluding angle brackets keeps the match within one tag.
 */
const usedFilament = /<filament\s(?:[^<>]*\s)?id="(\d+)"/g;
/**
 * Limited to six digits before the point and nine after it. A longer number doesn't match and is
 * left out of the weight.
 */
const usedWeight = /<filament\s(?:[^<>]*\s)?used_g="(\d{1,6}(?:\.\d{1,9})?)"/g;

export async function prepareBambuArtifact({
  artifact,
  runtime: { readArtifact },
  signal,
}: {
  readonly artifact: MachineArtifactReference;
  readonly runtime: Pick<MachineConnectionServices, 'readArtifact'>;
  readonly signal: AbortSignal;
}): Promise<PreparedBambuArtifact> {
  // Stays empty if no chunk comes, and readContainer then has to deal with an empty archive.
  let bytes = new Uint8Array();
  const chunks = readArtifact({ artifact, maximumBytes: maximumArchiveBytes, signal });
  for await (const chunk of chunks) bytes = new Uint8Array(chunk); // there is one
  const { digest, length } = artifact;
  return { bytes, digest, length, parser: bambuParser, ...readContainer(bytes) };
}

/**
 * Checks the list of members first, then unpacks those it needs and compares the program with its
 * checksum before it reads facts from it. The program is the one member that has to be there.
 */
function readContainer(archive: Uint8Array) {
  const members = checkedMembers(archive);
  const unpack = (name: string, maximum: number) => {
    const member = members.get(name);
    // Compares the listed length before unpacking, so an oversized member isn't expanded. A
    // missing member passes as undefined.
    if (member && member.length > maximum) throw new BambuProtocolError('BAMBU_ARCHIVE_LIMIT');
    return member && unpackMember(archive, member);
  };
  const plate = unpack(plateMember, maximumPlateBytes);
  // A missing program and an empty one get the same error.
  if (!plate?.length) throw new BambuProtocolError('BAMBU_ARCHIVE_PLATE_MISSING');
  const memberMd5 = md5Hex(plate);
  const recorded = unpack(plateMd5Member, 1024);
  // The checksum is optional. If there is one, white space around it and its case don't matter.
  if (recorded && new TextDecoder().decode(recorded).trim().toLowerCase() !== memberMd5) {
    throw new BambuProtocolError('BAMBU_ARCHIVE_PLATE_DAMAGED');
  }
  const sliceInfo = unpack(sliceInfoMember, maximumSliceInfoBytes);
  const producer = readProducer(plate, sliceInfo);
  const reach = readReach(unpack(plateMetadataMember, maximumExpandedBytes));
  const facts = readBambuSliceFacts(plate, sliceInfo);
  // The check below looks at the filaments that are used, while the returned slice keeps them all.
  const used = facts.filaments.filter((filament) => filament.used);
  // A filament without a diameter adds no entry, so the two lists may differ in length.
  assertSliceFacts({
    ...facts, // people are shown them, and the printer is held against them
    filamentTypes: used.map(({ type }) => type),
    filamentDiameters: used.flatMap(({ diameter }) => diameter ?? []),
  });
  // Added after the check, so reach isn't part of what is checked.
  const slice = { ...facts, ...(reach !== undefined && { reach }) };
  return { memberMd5, plate, slice, ...(producer && { producer }) };
}

function readReach(metadata: Uint8Array | undefined): number | undefined {
  try {
    // Without metadata the text is empty, JSON.parse throws, and the result is undefined.
    const plate: unknown = JSON.parse(textOf(metadata));
    const objects = isJsonObject(plate) ? plate['bbox_objects'] : undefined;
    // X and Y aren't told apart: the boxes [10, 20, 50, 60] and [110, 110, 145, 145] give a reach
    // of 145. Objects without a box add nothing that passes the filter.
    const corners = (Array.isArray(objects) ? objects : [])
      .flatMap((object) => (isJsonObject(object) ? object['bbox'] : undefined))
      .filter((value) => typeof value === 'number');
    // Math.max of nothing is -Infinity, hence the test.
    return corners.length > 0 ? Math.max(...corners) : undefined;
  } catch {
    return undefined; // containers needn't have it
  }
}

/** No archive makes the reader unpack more than printers take. */
function checkedMembers(archive: Uint8Array): ReadonlyMap<string, ZipMember> {
  const members = new Map<string, ZipMember>();
  let expanded = 0;
  for (const member of zipMembers(archive)) {
    const name = safeMemberName(member.name);
    // Adds up the listed lengths, so the limit takes effect before anything is unpacked.
    expanded += member.length;
    // size doesn't count the current member yet, so exactly maximumEntries are let in.
    const isWithin = members.size < maximumEntries && expanded <= maximumExpandedBytes;
    // Names are compared after safeMemberName, so two spellings that become the same name count as
    // a duplicate.
    if (!isWithin || members.has(name)) throw new BambuProtocolError('BAMBU_ARCHIVE_LIMIT');
    members.set(name, member);
  }
  return members;
}

/** The name in NFC. A folder keeps its "/". */
export function safeMemberName(name: string): string {
  // The slash comes off for the check and goes back on after it: "Metadata/" is checked as
  // "Metadata".
  const isFolder = name.endsWith('/');
  try {
    // Counts the name as given, with its slash. The error is thrown inside the try, so it gets the
    // same wrapper as those of safeContainerName.
    if (name.length > 512) throw new RangeError('The name is too long.');
    return safeContainerName(isFolder ? name.slice(0, -1) : name) + (isFolder ? '/' : '');
  } catch (error) {
    throw new BambuProtocolError('BAMBU_ARCHIVE_MEMBER_INVALID', undefined, { cause: error });
  }
}

/**
 * Decodes just the start of the program. Missing slice info counts as empty text.
 */
export function readProducer(plate: Uint8Array, sliceInfo?: Uint8Array): SliceProducer | undefined {
  return producerOf(textOf(plate.subarray(0, producerScanBytes)), textOf(sliceInfo));
}

export function readBambuSliceFacts(plate: Uint8Array, sliceInfo?: Uint8Array): BambuSliceFacts {
  // A complete block near the start wins, then one in the last 1 MiB. With neither, there are no
  // settings and the list of filaments is empty.
  const settings = settingsOf(
    configBlock(plate.subarray(0, configScanBytes)) ??
      configBlock(plate.subarray(-tailScanBytes)) ??
      '',
  );
  // Slicers separate lists by semicolon or comma, so both split. "PLA;PETG" gives two entries, and
  // a missing setting gives none.
  const entries = (name: string) =>
    (settings.get(name)?.split(/[;,]/) ?? []).map((entry) => entry.trim().replaceAll('"', ''));
  const printerModel = settings.get('printer_model');
  const bedType = settings.get('curr_bed_type');
  // With several nozzles, the first one counts.
  const nozzleDiameter = numberOf(entries('nozzle_diameter')[0]);
  const colors = entries('filament_colour');
  const diameters = entries('filament_diameter');
  const info = infoOfPlate(textOf(sliceInfo));
  // Ids count from 1 and places from 0: the ids 1 and 3 mark the filaments at places 0 and 2. An
  // empty set marks all of them.
  const used = new Set(Array.from(info.matchAll(usedFilament), ([, id]) => Number(id)));
  // One number per matching filament tag: 3 and 1.5 grams make a weight of 4.5. Without a match
  // the weight is left out, which also spares reduce an empty list.
  const weight = Array.from(info.matchAll(usedWeight), ([, grams]) => Number(grams));
  return {
    ...(printerModel && { printerModel }),
    ...(nozzleDiameter !== undefined && { nozzleDiameter }),
    ...(bedType && { bedType }),
    ...(weight.length > 0 && { weight: weight.reduce((sum, grams) => sum + grams) }),
    filaments: entries('filament_type').map((type, place) => {
      // Colors and diameters belong to the type at the same place. Where their list is shorter or
      // the entry unreadable, the field is left out.
      const digits = colorEntry.exec(colors[place] ?? '')?.[1];
      const diameter = numberOf(diameters[place]);
      return {
        type,
        ...(digits && { color: `#${digits.toUpperCase()}` }),
        ...(diameter !== undefined && { diameter }),
        used: used.size === 0 || used.has(place + 1),
      };
    }),
  };
}

/** What a slicer says of the plate that is printed. A project's other plates may be in the same file. */
const infoOfPlate = (sliceInfo: string): string =>
  sliceInfo.split('<plate>').find((plate) => plate.includes('key="index" value="1"')) ?? sliceInfo;

function configBlock(bytes: Uint8Array): string | undefined {
  const text = textOf(bytes);
  const start = text.indexOf(configStart);
  // Looks for the end behind the start. A block cut off by the scan limit has none and gives
  // undefined, so the caller can try the other end of the program.
  const end = start < 0 ? -1 : text.indexOf(configEnd, start);
  return end < 0 ? undefined : text.slice(start + configStart.length, end);
}

/** The first line of each name counts. */
function settingsOf(block: string): ReadonlyMap<string, string> {
  const settings = new Map<string, string>();
  for (const line of block.split('\n')) {
    // "; wall_loops = 2" gives wall_loops and "2". The name can't contain "=", so further ones
    // stay in the value. trimEnd also takes off the carriage return of Windows line ends.
    const [, name, value] = /^;[ \t]*([^\s=]+)[ \t]*=[ \t]*(.*)$/.exec(line.trimEnd()) ?? [];
    if (name !== undefined && !settings.has(name)) settings.set(name, value!);
  }
  return settings;
}

function numberOf(text: string | undefined): number | undefined {
  // Number alone would read empty text as 0 and "0x10" as 16, so the form is tested first. "1e999"
  // passes that test but isn't finite, and gives undefined as well.
  const isNumber = /^[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?$/i.test(text ?? '');
  const number = Number(text);
  return isNumber && Number.isFinite(number) ? number : undefined;
}

/** What the program's first comments promise. */
export function readEstimates(plate: Uint8Array): { seconds?: number; layers?: number } {
  const head = textOf(plate.subarray(0, producerScanBytes));
  // Leaves out the commands, so the parser's estimate rests on the comments alone.
  const comments = head.split('\n').filter((line) => line.startsWith(';'));
  const parser = new GcodeParser();
  parser.push(comments.join('\n'));
  const seconds = parser.finish().headerEstimate?.seconds;
  // "; total layer number: 120" gives 120. The line has to start with the comment and end after
  // the number, which may have up to six digits.
  const layers = /^; total layer number: (\d{1,6})\s*$/m.exec(head)?.[1];
  return {
    ...(seconds !== undefined && { seconds }),
    ...(layers !== undefined && { layers: Number(layers) }),
  };
}

/**
 * Gives empty text for undefined. Bytes that aren't valid UTF-8 are replaced instead of throwing,
 * which matters because the scans may cut a character in two.
 */
const textOf = (bytes: Uint8Array | undefined) => new TextDecoder().decode(bytes);
