/*
 * Opens the system's and the person's presets side by side and merges a preset with its ancestors
 * on demand. `resolve` walks up from the named preset, lays the values of parents under its own
 * and remembers each result for the life of the library.
 */
import type { JsonObject } from '@zorlen/core';
import { presetNotFound } from '../errors.ts';
import type { BambuStudioInstallation } from './installation.ts';
import {
  loadSystemPresets,
  loadUserPresets,
  type PresetKind,
  type PresetMaps,
} from './preset-files.ts';

export interface BambuPresetLibrary {
  readonly system: PresetMaps;
  /** The person's own presets. */
  readonly user: PresetMaps;
  /** The preset's values with all that it inherits. */
  resolve(kind: PresetKind, name: string): JsonObject;
}

export async function openBambuPresets(
  installation: BambuStudioInstallation,
): Promise<BambuPresetLibrary> {
  const [system, user] = await Promise.all([
    loadSystemPresets(installation),
    loadUserPresets(installation),
  ]);
  const resolved = new Map<string, JsonObject>();

  const resolve = (kind: PresetKind, name: string, trail: readonly string[]): JsonObject => {
    const key = `${kind}\0${name}`;
    // The remembered object itself is handed out, so callers must not change it.
    const known = resolved.get(key);
    if (known) return known;
    // A system preset wins over one of the person's with the same name.
    const own = system[kind].get(name) ?? user[kind].get(name);
    // `trail` has only the names on the way down to this one, so two parents may share an
    // ancestor, but a preset can't be its own.
    if (!own || trail.includes(name)) {
      const needed = trail.length > 0 ? ` (needed by "${trail.at(-1)}")` : '';
      throw presetNotFound(`Bambu Studio has no ${kind} preset "${name}"${needed}.`);
    }
    const { inherits, include, ...values } = own;
    const parents = [
      ...(typeof inherits === 'string' && inherits !== '' ? [inherits] : []),
      ...(Array.isArray(include) ? include.filter((one) => typeof one === 'string') : []),
    ];
    const inherited = parents.map((parent) => resolve(kind, parent, [...trail, name]));
    // Later sources win: first the inherited preset, then the included ones in their order, then
    // the preset's own values. `inherits` and `include` were taken out above, as they are used up
    // here.
    const preset = Object.assign({}, ...inherited, values) as JsonObject;
    resolved.set(key, preset);
    return preset;
  };
  return { system, user, resolve: (kind, name) => resolve(kind, name, []) };
}
