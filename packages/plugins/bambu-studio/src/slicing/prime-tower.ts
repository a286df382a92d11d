/*
 * Finds out from a sliced archive where the prime tower and the objects lie, and works out how far
 * the parts must move to stand clear of the tower. A measurement joins two JSON members of the
 * archive: one has the boxes on the plate, the other the tower's position as set. The move carries
 * that position along, so that a second run can keep the tower where it was measured.
 */
import { isJsonObject, type JsonObject, type JsonValue } from '@zorlen/core';
import { plateMetadataMember, settingsMember } from '../container/member-names.ts';
import { unpackMember, zipMembers } from '../container/zip-members.ts';
import { fewerColorsAdvice } from '../choices.ts';
import { BambuStudioError } from '../errors.ts';
import { placeClearOfTower, presetRect, unionRect, type PlateRect } from './plate-geometry.ts';
import { stlFootprint } from './stl.ts';

export interface PlateMeasurement {
  readonly tower: PlateRect;
  /** The rectangle around all objects. */
  readonly arranged: PlateRect;
  /** The tower's place as the settings have it. */
  readonly towerX: JsonValue | undefined;
  readonly towerY: JsonValue | undefined;
}

/** Where the parts of a second run go, and the tower stays. */
export interface TowerMove extends Pick<PlateMeasurement, 'towerX' | 'towerY'> {
  readonly dx: number;
  readonly dy: number;
}

/** Millimetres; towers have a brim. */
export const towerClearance = 5;
const towerName = 'wipe_tower';

/** Gives nothing for a plate without a tower. */
export function measurePlate(archive: Uint8Array): PlateMeasurement | undefined {
  // Spread into an array because it is searched twice, once for each member.
  const members = [...zipMembers(archive)];
  const read = (wanted: string): JsonObject | undefined => {
    const member = members.find(({ name }) => name === wanted);
    if (!member) return undefined;
    const value: unknown = JSON.parse(new TextDecoder().decode(unpackMember(archive, member)));
    // JSON that is no object counts as empty, so its fields read as absent; undefined is kept for
    // a member that isn't there.
    return isJsonObject(value) ? value : {};
  };
  const plate = read(plateMetadataMember);
  const settings = read(settingsMember);
  if (!plate || !settings) return undefined;
  const boxes = Array.isArray(plate['bbox_objects'])
    ? plate['bbox_objects'].filter((box) => isJsonObject(box))
    : [];
  // Splits the boxes by name: one with the tower's name is a tower, and one with another name, or
  // none, counts as an object.
  const rectsOf = (isTower: boolean) =>
    boxes
      .filter(({ name }) => (name === towerName) === isTower)
      .map(({ bbox }) => boxRect(bbox))
      .filter((rect) => rect !== undefined);
  const [tower] = rectsOf(true);
  const arranged = unionRect(rectsOf(false));
  // Without both rectangles there is nothing to compare, so a plate of nothing but a tower is not
  // measured either.
  if (!tower || !arranged) return undefined;
  return { tower, arranged, towerX: settings['wipe_tower_x'], towerY: settings['wipe_tower_y'] };
}

/**
 * Needs four numbers, in the order of minX, minY, maxX, maxY. Further numbers are ignored.
 */
function boxRect(bbox: JsonValue | undefined): PlateRect | undefined {
  const numbers = Array.isArray(bbox) ? bbox.filter((value) => typeof value === 'number') : [];
  const [minX, minY, maxX, maxY] = numbers;
  if (minX === undefined || minY === undefined || maxX === undefined || maxY === undefined) {
    return undefined;
  }
  return { minX, minY, maxX, maxY };
}

/**
 * Undefined means that something needed for the sum is absent, such as a usable printable area; a
 * plate that is known but has no room throws instead.
 */
export function moveClearOfTower(
  measurement: PlateMeasurement | undefined,
  printerPreset: JsonObject,
  { parts, printer }: { readonly parts: readonly { stl: Uint8Array }[]; readonly printer: string },
): TowerMove | undefined {
  const bed = presetRect(printerPreset['printable_area']);
  const footprint = unionRect(parts.map(({ stl }) => stlFootprint(stl)));
  if (!measurement || !bed || !footprint) return undefined;
  // Becomes one rectangle around all its corners. An area without extent, such as a lone "0x0",
  // gives undefined and excludes nothing.
  const excluded = presetRect(printerPreset['bed_exclude_area']);
  const { tower, arranged, towerX, towerY } = measurement;
  const shift = placeClearOfTower({
    bed,
    exclusions: excluded ? [excluded] : [],
    tower,
    arranged,
    footprint,
    clearance: towerClearance,
  });
  if (shift) return { ...shift, towerX, towerY };
  throw new BambuStudioError(
    'BAMBU_STUDIO_SLICE_FAILED',
    `Bambu Studio could not slice: the model and its prime tower do not fit on the ${printer} plate together. ${fewerColorsAdvice}, scale the model down, or use a printer with a larger plate.`,
  );
}
