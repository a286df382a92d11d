// What watchers of the machines are told, and how they keep up with it.

import { cloneBoundedJson, type BoundedJsonLimits } from '@zorlen/core';
import { z } from 'zod';
import {
  componentKeyOf,
  componentObservationSchema,
  machineDescriptorSchema,
  machineSnapshotSchema,
  type ComponentObservation,
} from './observations.ts';
import { identity, instant, listOf, maybe, record, text } from './values.ts';

export const maximumDirectoryEntries = 256;

/** A bound machine, as it is shown. */
export const machineDirectoryEntrySchema = record({
  machineId: identity,
  providerId: identity,
  /** The name that the machine got from whoever bound it. */
  name: text,
  descriptor: machineDescriptorSchema,
  snapshot: machineSnapshotSchema,
  /** The machine isn't connected: this is what it said last. */
  freshness: maybe(z.literal('stale')),
  /** A person lets controls be tried that were never seen to work. */
  testing: maybe(z.literal(true)),
});
export type MachineDirectoryEntry = z.infer<typeof machineDirectoryEntrySchema>;

/** Where a watcher stands; only the directory that gave it honours it. */
export const machineDirectoryCursorSchema = record({
  hostId: identity,
  authorityId: identity,
  generation: identity,
  /** How many events there had been. */
  position: z.int().min(0),
  revision: z.int().min(0),
});
export type MachineDirectoryCursor = z.infer<typeof machineDirectoryCursorSchema>;

export const machineDirectorySnapshotSchema = record({
  cursor: machineDirectoryCursorSchema,
  entries: listOf(machineDirectoryEntrySchema, maximumDirectoryEntries),
});
export type MachineDirectorySnapshot = z.infer<typeof machineDirectorySnapshotSchema>;

const stamp = { hostId: identity, authorityId: identity, revision: z.int().min(0) };

const machineDirectoryEventSchema = z.discriminatedUnion('type', [
  record({
    ...stamp,
    type: z.literal('machine-directory-upserted'),
    entry: machineDirectoryEntrySchema,
  }),
  record({ ...stamp, type: z.literal('machine-directory-removed'), machineId: identity }),
]);
export type MachineDirectoryEvent = z.infer<typeof machineDirectoryEventSchema>;

/** Values of one machine that moved, and nothing else of it. */
const movement = record({
  machineId: identity,
  observedAt: instant,
  components: listOf(componentObservationSchema),
});
export type MachineMovement = z.infer<typeof movement>;

const machineDirectoryFrameSchema = z.discriminatedUnion('type', [
  record({ type: z.literal('snapshot'), snapshot: machineDirectorySnapshotSchema }),
  record({
    type: z.literal('event'),
    cursor: machineDirectoryCursorSchema,
    event: machineDirectoryEventSchema,
  }),
  record({ type: z.literal('observations'), machines: listOf(movement, maximumDirectoryEntries) }),
  record({
    type: z.literal('resync-required'),
    reason: z.enum(['revision-mismatch', 'lag']),
    snapshot: machineDirectorySnapshotSchema,
  }),
]);
export type MachineDirectoryFrame = z.infer<typeof machineDirectoryFrameSchema>;

export const directoryLimits: BoundedJsonLimits = {
  code: 'MACHINE_DIRECTORY',
  maximumNodes: 8_000_000,
  maximumDepth: 80,
  maximumCharacters: 128 * 1024 * 1024,
};

/** Gives a frozen frame, or throws. */
export function parseMachineDirectoryFrame(value: unknown): MachineDirectoryFrame {
  return machineDirectoryFrameSchema.parse(cloneBoundedJson(value, directoryLimits));
}

export type MachineDirectoryEntries = ReadonlyMap<string, MachineDirectoryEntry>;

/** The machines as they are after a frame. */
export function foldDirectoryFrame(
  entries: MachineDirectoryEntries,
  frame: MachineDirectoryFrame,
): MachineDirectoryEntries {
  switch (frame.type) {
    case 'snapshot':
    case 'resync-required':
      return new Map(frame.snapshot.entries.map((entry) => [entry.machineId, entry]));
    case 'event': {
      const next = new Map(entries);
      const { event } = frame;
      if (event.type === 'machine-directory-removed') next.delete(event.machineId);
      else next.set(event.entry.machineId, event.entry);
      return next;
    }
    case 'observations': {
      const next = new Map(entries);
      for (const { machineId, observedAt, components } of frame.machines) {
        const entry = entries.get(machineId);
        if (!entry) continue;
        const { snapshot } = entry;
        const merged = mergeObservations(snapshot.components, components);
        next.set(machineId, {
          ...entry,
          snapshot: { ...snapshot, observedAt, components: merged },
        });
      }
      return next;
    }
  }
}

/** Newer observations take the places of those of the same component and group. */
export function mergeObservations(
  shown: readonly ComponentObservation[],
  newer: readonly ComponentObservation[],
): readonly ComponentObservation[] {
  const byKey = new Map(shown.map((one) => [componentKeyOf(one), one]));
  for (const one of newer) byKey.set(componentKeyOf(one), one);
  return [...byKey.values()];
}
