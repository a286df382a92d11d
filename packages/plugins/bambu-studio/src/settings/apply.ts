/*
 * Turns settings with plain values into the texts that preset files hold and lays them over copies
 * of the presets. The first filament decides which filament settings are accepted and gets them
 * all; each further one takes only those it has itself, encoded again in its own shape. A failure
 * while encoding leaves under one error code, with the first error as its cause.
 */
import { getOwn, messageOf, type JsonObject } from '@zorlen/core';
import { BambuStudioError } from '../errors.ts';
import { describeAll, type ScopedPresets } from './describe.ts';
import { rawSettingOf } from './descriptors.ts';
import { shapeLike } from './single-values.ts';

/** Settings by the keys of preset files, with lists for settings with a value for each extruder. */
export type BambuSettings = Readonly<Record<string, unknown>>;

/** Writes the settings as preset files have them, each for the preset that owns it. */
export function encodeBambuSettings(
  settings: BambuSettings,
  presets: ScopedPresets,
): { process: JsonObject; filament: JsonObject } {
  const described = new Map(describeAll(presets).map((one) => [one.descriptor.key, one]));
  const encoded: { process: JsonObject; filament: JsonObject } = { process: {}, filament: {} };
  for (const [key, value] of Object.entries(settings)) {
    // A Map finds only keys that were put into it, so "__proto__" is unknown here like any other
    // stray key.
    const setting = described.get(key);
    if (!setting) throw new TypeError(`Bambu Studio has no setting "${key}" that can be changed.`);
    const { descriptor, raw } = setting;
    // The raw value gives the shape: where the preset has ['250', '250'], a single 230 becomes
    // ['230', '230'].
    Object.assign(encoded[descriptor.scope], { [key]: shapeLike(raw, descriptor, value) });
  }
  return encoded;
}

export interface AppliedPresets {
  readonly process: JsonObject;
  readonly filaments: readonly JsonObject[];
}

export function applySettings(
  process: JsonObject,
  filaments: readonly JsonObject[],
  settings: BambuSettings = {},
): AppliedPresets {
  if (Object.keys(settings).length === 0) return { process, filaments: [...filaments] };
  try {
    // With no filaments an empty preset takes the first place, and what is encoded for it is
    // dropped below.
    const [first = {}, ...others] = filaments;
    const encoded = encodeBambuSettings(settings, { process, filament: first });
    const shared = Object.entries(settings).filter(([key]) => Object.hasOwn(encoded.filament, key));
    const further = others.map((filament) => {
      // A key that the filament lacks is left out instead of added, so {} stays {}.
      const known = shared.filter(([key]) => rawSettingOf(getOwn(filament, key)) !== undefined);
      const own = encodeBambuSettings(Object.fromEntries(known), { process, filament });
      return { ...filament, ...own.filament };
    });
    return {
      process: { ...process, ...encoded.process },
      filaments: filaments.length === 0 ? [] : [{ ...first, ...encoded.filament }, ...further],
    };
  } catch (cause) {
    throw new BambuStudioError('BAMBU_STUDIO_SETTINGS_INVALID', messageOf(cause), { cause });
  }
}
