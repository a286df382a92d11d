/*
 * Turns export options into the record that the engine takes for a format. It fills in defaults
 * for what the caller left out and throws a KclExportError for a format that isn't in its table.
 */
import type { OutputFormat3d, System } from '@kittycad/lib';
import { getOwn } from '@zorlen/core';
import type { SceneSettings } from '../wire/engine-connection.ts';
import { KclExportError } from './errors.ts';

export interface ExportOptions extends SceneSettings {
  readonly type: string;
  readonly storage?: string;
  readonly presentation?: string;
  readonly coords?: System;
  readonly units?: string;
  /** Leaves out what differs from one export to the next. */
  readonly deterministic?: boolean;
}

/**
 * Applies where the caller gives no coords, and only obj, stl, step and ply use it.
 */
const modelingCoords: System = {
  forward: { axis: 'y', direction: 'negative' },
  up: { axis: 'z', direction: 'positive' },
};

/** The engine's record for a format. */
export function createExportFormat(options: ExportOptions): OutputFormat3d {
  const { type, coords = modelingCoords, units = 'mm', deterministic = false } = options;
  const selection = { type: 'default_scene' };
  // A fixed time makes the record equal from one export to the next. Only step and fbx take it;
  // for other formats the option changes nothing.
  const created = deterministic ? { created: '1970-01-01T00:00:00Z' } : {};
  const formats: Readonly<Record<string, () => object>> = {
    // Coords and units given for gltf have no effect, as its record has no place for them.
    gltf: () => ({
      storage: options.storage ?? 'embedded',
      presentation: options.presentation ?? 'pretty',
    }),
    obj: () => ({ coords, units }),
    stl: () => ({ storage: options.storage ?? 'ascii', coords, units, selection }),
    step: () => ({ coords, ...created }),
    ply: () => ({ storage: options.storage ?? 'ascii', coords, selection, units }),
    fbx: () => ({ storage: options.storage ?? 'binary', ...created }),
  };
  const format = getOwn(formats, type);
  if (!format) throw new KclExportError(`Unsupported export format: ${type}`, type);
  return { type, ...format() } as OutputFormat3d;
}
