/*
 * Reads preset files from disk into one map of names for each kind. System presets come from a
 * single bundle, the newest by its index, and stay in memory for each folder and version. The
 * person's presets are read anew at each call, from the folders of all accounts. Files that are
 * missing or aren't valid JSON objects are passed over in both cases. Nothing is merged here, so
 * the maps hold each preset as written, apart from the settings that are dropped from the
 * person's.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isJsonObject, isNotFoundError, type JsonObject, mapInLanes } from '@zorlen/core';
import { BambuStudioError } from '../errors.ts';
import type { BambuStudioInstallation } from './installation.ts';

/**
 * These words are also the names of the person's folders and, with "_list" added, the keys in a
 * bundle's index.
 */
const presetKinds = ['machine', 'process', 'filament'] as const;
export type PresetKind = (typeof presetKinds)[number];
export type PresetMaps = Readonly<Record<PresetKind, ReadonlyMap<string, JsonObject>>>;

/** The printer maker's own bundle. */
const vendor = 'BBL';
/** A bundle has thousands of files, and systems open some hundreds at a time. */
const readBatch = 64;

/**
 * Holds promises, so that calls at the same time share one reading. The version is part of the
 * key, so a bundle with a new version is read afresh.
 */
const systemPresets = new Map<string, Promise<PresetMaps>>();

/** Loads the presets that came with the program, or newer ones that it has fetched since. */
export async function loadSystemPresets(install: BambuStudioInstallation): Promise<PresetMaps> {
  const { resourcesDir, dataDir } = install;
  const roots = [join(resourcesDir, 'profiles'), ...(dataDir ? [join(dataDir, 'system')] : [])];
  let newest: { root: string; index: JsonObject; version: string } | undefined;
  for (const root of roots) {
    const index = await readJson(join(root, `${vendor}.json`));
    const version = index?.['version'];
    // A bundle without a readable index or a version in text can't be compared, so it is passed
    // over.
    if (!index || typeof version !== 'string') continue;
    // Must be strictly newer, so at equal versions the bundle in the program's resources stays.
    if (!newest || compareVersions(version, newest.version) > 0) newest = { root, index, version };
  }
  if (!newest) {
    throw new BambuStudioError(
      'BAMBU_STUDIO_UNAVAILABLE',
      `Bambu Studio's printer presets were not found under ${resourcesDir}.`,
    );
  }
  const { root, index, version } = newest;
  const key = `${root}\0${version}`;
  const reading = systemPresets.get(key) ?? readSystemPresets(root, index);
  systemPresets.set(key, reading);
  try {
    // The `await` is needed: without it, a failed reading would skip the `catch` and stay in the
    // map for later calls.
    return await reading;
  } catch (error) {
    // Another call may have removed the failed reading and begun a new one, which must stay.
    if (systemPresets.get(key) === reading) systemPresets.delete(key);
    throw error;
  }
}

/**
 * Collects the usable entries of the three lists, reads their files and files each under the name
 * from the index, not the one inside the file. An entry without a name or path in text is dropped.
 */
async function readSystemPresets(root: string, index: JsonObject): Promise<PresetMaps> {
  const entries = presetKinds.flatMap((kind) => {
    const list = index[`${kind}_list`];
    return (Array.isArray(list) ? list : []).flatMap((entry) => {
      const { name, sub_path: path } = isJsonObject(entry) ? entry : {};
      return typeof name === 'string' && typeof path === 'string' ? [{ kind, name, path }] : [];
    });
  });
  const maps = emptyMaps();
  const presets = await mapInLanes(entries, readBatch, async ({ path }) =>
    readJson(join(root, vendor, path)),
  );
  // Results are matched to entries by position, so they must come back in the order of `entries`.
  for (const [at, { kind, name }] of entries.entries()) {
    const values = presets[at];
    if (values) maps[kind].set(name, values);
  }
  return maps;
}

export async function loadUserPresets({ dataDir }: BambuStudioInstallation): Promise<PresetMaps> {
  const maps = emptyMaps();
  // Without a data folder the maps are empty, which is no error.
  if (dataDir === undefined) return maps;
  const accounts = join(dataDir, 'user');
  for (const account of await namesIn(accounts)) {
    for (const kind of presetKinds) {
      const folder = join(accounts, account, kind);
      for (const file of await namesIn(folder)) {
        if (!file.endsWith('.json')) continue;
        const values = await readJson(join(folder, file));
        if (!values) continue;
        const { name: own } = values;
        // A preset that doesn't tell its name gets that of its file: "My X1.json" becomes "My X1".
        const name = typeof own === 'string' ? own : file.slice(0, -'.json'.length);
        // The first of two equal names stays. As `namesIn` sorts accounts and files, the choice
        // doesn't depend on the order the disk gives. Access settings are dropped before storing,
        // so `resolve` can't bring them back.
        if (!maps[kind].has(name)) maps[kind].set(name, withoutAccess(values));
      }
    }
  }
  return maps;
}

/**
 * A printer's preset may say how the person's own print server is reached, with its key and password. The slicer needs
 * none of that, and would write all settings into the print program, which goes to others.
 */
function withoutAccess(values: JsonObject): JsonObject {
  // Matches by the start of the name, with or without the underscore, so longer names such as
  // "printhost_apikey" go too.
  const kept = Object.entries(values).filter(([setting]) => !/^print_?host/.test(setting));
  return Object.fromEntries(kept);
}

function emptyMaps(): Readonly<Record<PresetKind, Map<string, JsonObject>>> {
  return { machine: new Map(), process: new Map(), filament: new Map() };
}

/**
 * Sorted, as callers let the first of equal names win. A plain file among the accounts also ends
 * up here and gives an empty list.
 */
async function namesIn(folder: string): Promise<string[]> {
  try {
    return (await readdir(folder)).toSorted();
  } catch {
    return []; // nobody has saved any
  }
}

/** Gives nothing for a file that isn't there, or that another program has spoilt. */
async function readJson(path: string): Promise<JsonObject | undefined> {
  let text: string;
  try {
    text = await readFile(path, 'utf8');
  } catch (error) {
    if (isNotFoundError(error)) return undefined;
    // Other failures to read are thrown, so that a preset isn't silently taken for absent.
    throw error;
  }
  try {
    const value: unknown = JSON.parse(text);
    return isJsonObject(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

export function compareVersions(one: string, other: string): number {
  const [parts, others] = [one, other].map((version) => version.split('.').map(Number));
  for (let at = 0; at < Math.max(parts!.length, others!.length); at += 1) {
    const difference = (parts![at] || 0) - (others![at] || 0);
    if (difference !== 0) return difference;
  }
  return 0;
}
