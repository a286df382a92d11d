// The saved settings of a type of machine: one file a project, with named profiles.

import {
  canonicalJson,
  cloneBoundedJson,
  deepFreeze,
  isPlainRecord,
  messageOf,
  type BoundedJsonLimits,
  type JsonObject,
  type JsonValue,
} from '@zorlen/core';
import { z } from 'zod';
import type { ConfigurationDefinition } from '../configuration/define-configuration.ts';
import {
  validateConfiguration,
  type ConfigurationValidation,
} from '../configuration/validate-configuration.ts';
import { machineTypeIdSchema } from './manifest.ts';
import { identity, jsonRecord, record, text } from './values.ts';

/**
 * 256 * 1024 bytes, inclusive. It also serves as the character limit in valueLimits, so change
 * both uses together.
 */
export const maximumSettingsBytes = 262_144;
const settingsVersion = 1;

const machineSettingsSchema = record({
  version: z.literal(settingsVersion),
  typeId: machineTypeIdSchema,
  activeProfile: identity,
  profiles: z
    .record(
      identity,
      record({
        name: text,
        /** Values by the id of the configuration that reads them. */
        configurations: z
          .record(identity, record({ version: identity, values: jsonRecord }))
          .readonly(),
      }),
    )
    .readonly(),
});
export type MachineSettingsRecord = z.infer<typeof machineSettingsSchema>;
export type SavedConfiguration =
  MachineSettingsRecord['profiles'][string]['configurations'][string];

export type SettingsReading =
  | { readonly status: 'current'; readonly record: MachineSettingsRecord }
  | {
      readonly status: 'refused';
      readonly code: 'INVALID_RECORD' | 'NEWER_RECORD' | 'MACHINE_TYPE_MISMATCH';
      readonly message: string;
    };

/** Reads one settings file. Only an impossible type id is thrown. */
export function readMachineSettings({
  bytes,
  typeId,
}: {
  readonly bytes: Uint8Array;
  readonly typeId: string;
}): SettingsReading {
  machineTypeIdSchema.parse(typeId);
  // Its codes leave out MACHINE_TYPE_MISMATCH, which is why that refusal is built by hand further
  // down.
  const refuse = (message: string, code: 'INVALID_RECORD' | 'NEWER_RECORD' = 'INVALID_RECORD') =>
    ({ status: 'refused', code, message }) as const;
  // Measured before decoding, so an oversized file costs no parsing.
  if (bytes.byteLength > maximumSettingsBytes) return refuse('Machine settings exceed 256 KiB');
  let value: unknown;
  try {
    // With fatal set, malformed UTF-8 throws instead of turning into replacement characters, and
    // lands in the same catch as a JSON syntax error.
    value = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch (error) {
    return refuse(messageOf(error));
  }
  // The version is looked at before the schema, whose literal would report a newer file as merely
  // invalid. So { version: 2 } gives NEWER_RECORD although everything else is absent, while a
  // version of 0 or "2" falls through to the schema and gives INVALID_RECORD.
  const version = isPlainRecord(value) ? value['version'] : undefined;
  if (typeof version === 'number' && version > settingsVersion) {
    return refuse('This machine settings record needs a newer Qiv version.', 'NEWER_RECORD');
  }
  const { data, error } = machineSettingsSchema.safeParse(value);
  if (!data) return refuse(z.prettifyError(error) || 'Invalid machine settings record.');
  // Compared only once the shape holds, so a damaged file of another type is reported as invalid,
  // not as a mismatch.
  if (data.typeId !== typeId) {
    return {
      status: 'refused',
      code: 'MACHINE_TYPE_MISMATCH',
      message: 'Machine settings belong to another type.',
    };
  }
  return { status: 'current', record: data };
}

type Issues = Extract<ConfigurationValidation<unknown>, { type: 'invalid' }>['issues'];

export type ValuesReading =
  | { readonly status: 'current'; readonly values: JsonObject }
  | {
      readonly status: 'refused';
      readonly code: 'CONFIGURATION_INVALID';
      readonly message: string;
      readonly issues: Issues;
    };

/**
 * Bounds on the values of a single configuration, applied when they are cloned and before anything
 * walks or validates them.
 */
const valueLimits: BoundedJsonLimits = {
  code: 'MACHINE_SETTINGS',
  maximumNodes: 50_000,
  maximumDepth: 32,
  maximumCharacters: maximumSettingsBytes,
};

/** Checks saved values. What a person left unset stays unset: the check may add and change nothing. */
export async function validateValues(
  definition: ConfigurationDefinition,
  saved: JsonValue,
): Promise<ValuesReading> {
  // Issues stay empty unless the definition's own validation produced them; the other failures
  // carry only a message.
  const refuse = (message: string, issues: Issues = []) =>
    ({ status: 'refused', code: 'CONFIGURATION_INVALID', message, issues }) as const;
  try {
    // From here on the work is done on a clone, so the freezing at the end doesn't touch the
    // settings record. Cloning also comes before the recursive key check, which then meets only a
    // value that passed valueLimits.
    const values = cloneBoundedJson(saved, valueLimits);
    if (!isPlainRecord(values)) throw new Error('Settings must be an object');
    refuseUnsafeKeys(values);
    const result = await validateConfiguration({
      definition,
      manifestDigest: await definition.manifestDigest(),
      formRevision: 0,
      value: values as JsonObject,
      explicitPointers: [],
    });
    if (result.type === 'invalid') return refuse('Saved configuration is invalid.', result.issues);
    // Compares the validated result with what was saved. A schema that fills in a default or trims
    // a string yields different text, and the values are refused rather than silently rewritten.
    if (canonicalJson(result.value) !== canonicalJson(values)) {
      throw new Error('Settings validation must preserve sparse values');
    }
    // Frozen because readMachineConfiguration hands this same object to every caller that shares
    // the check.
    return { status: 'current', values: deepFreeze(values as JsonObject) };
  } catch (error) {
    // Every throw above ends here as a refusal, so the promise kept in readings doesn't reject. An
    // empty message or a thrown non-Error gets the fallback text.
    return refuse((error instanceof Error && error.message) || 'Invalid saved configuration.');
  }
}

/** Such keys reach beyond the record once somebody assigns them. */
function refuseUnsafeKeys(value: unknown): void {
  if (typeof value !== 'object' || value === null) return;
  // JSON.parse makes "__proto__" an ordinary own key, so Object.entries lists it. Arrays are
  // walked too, by their indexes, which finds such keys in objects nested inside them.
  for (const [key, member] of Object.entries(value)) {
    if (['__proto__', 'constructor', 'prototype'].includes(key)) {
      throw new Error(`Settings cannot have a member "${key}"`);
    }
    refuseUnsafeKeys(member);
  }
}

/**
 * "absent" isn't a refusal: the profile exists but holds nothing for this configuration. The
 * refusals are told apart by their code, and each carries the details that belong to it.
 */
export type ConfigurationReading =
  | ValuesReading
  | { readonly status: 'absent' }
  | {
      readonly status: 'refused';
      readonly code: 'PROFILE_NOT_FOUND';
      readonly message: string;
      readonly profileId: string;
    }
  | {
      readonly status: 'refused';
      readonly code: 'CONFIGURATION_VERSION_UNSUPPORTED';
      readonly message: string;
      readonly source: { readonly id: string; readonly version: string };
      readonly savedVersion: string;
    };

// The blocks of a record are frozen, and unchanged ones stay the same objects when it is read again.
const readings = new WeakMap<object, WeakMap<object, Promise<ValuesReading>>>();

/** One configuration's values in a profile. */
export async function readMachineConfiguration({
  settings,
  profileId,
  definition,
  signal,
}: {
  readonly settings: MachineSettingsRecord;
  readonly profileId: string;
  readonly definition: ConfigurationDefinition;
  readonly signal?: AbortSignal | undefined;
}): Promise<ConfigurationReading> {
  signal?.throwIfAborted();
  // Only own keys count, so an id such as "toString" isn't mistaken for a saved profile through
  // the prototype. The lookup by source.id below follows the same rule.
  if (!Object.hasOwn(settings.profiles, profileId)) {
    const message = 'Saved profile no longer exists.';
    return { status: 'refused', code: 'PROFILE_NOT_FOUND', message, profileId };
  }
  const { source } = definition.manifest;
  const { configurations } = settings.profiles[profileId]!;
  if (!Object.hasOwn(configurations, source.id)) return { status: 'absent' };
  const block = configurations[source.id]!;
  // Versions must be equal as strings; there is no ordering or migration, so a block saved as "2"
  // is refused by a definition of "1" and the other way round.
  if (block.version !== source.version) {
    return {
      status: 'refused',
      code: 'CONFIGURATION_VERSION_UNSUPPORTED',
      message: 'Saved configuration version is unsupported.',
      source: { id: source.id, version: source.version },
      savedVersion: block.version,
    };
  }
  // The promise itself is stored, before it settles, so simultaneous reads of the same block and
  // definition wait for one check. Keys are object identities: an equal but separate definition is
  // checked anew. Refusals are kept just like good values.
  const reading = await readings
    .getOrInsertComputed(block, () => new WeakMap())
    .getOrInsertComputed(definition, () => validateValues(definition, block.values));
  // The signal isn't passed into the shared check, since other callers may be waiting for it. A
  // caller that aborted meanwhile gets its abort here, and the result stays stored for the rest.
  signal?.throwIfAborted();
  return reading;
}
