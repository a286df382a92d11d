import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import {
  admitCapacityWrite,
  measureCapacityDomain,
  type CapacityMeasurement,
} from '@zorlen/filesystem/capacity';

/** Measuring more often would cost more than it could tell. */
const measurementPressureBytes = 64 * 1024 * 1024;

export type Admission = 'admit' | 'refuse-unmeasured' | { readonly evict: number };

/** Keeps the stores of a folder from filling the disk, which belongs to the person's own files first. */
export class VolumeAdmission {
  readonly #folder: string;
  readonly #reserveBytes: number | undefined;
  #measurement: CapacityMeasurement | undefined;
  #takenSince = 0;

  constructor(folder: string, reserveBytes: number | undefined) {
    this.#folder = folder;
    this.#reserveBytes = reserveBytes;
  }

  /** Once a write is admitted, its bytes count as taken. */
  async admit(bytes: number): Promise<Admission> {
    if (!this.#measurement || this.#takenSince >= measurementPressureBytes) {
      this.#takenSince = 0;
      this.#measurement = await measureWithoutLogs(this.#folder);
    }
    const taken = 2 * bytes; // for a while they are in the log and in the database
    const decision = admitCapacityWrite({
      measurement: withLess(this.#measurement, this.#takenSince),
      request: { kind: 'cache', bytes: taken },
      ...(this.#reserveBytes !== undefined && { reserveBytes: this.#reserveBytes }),
    });
    if (decision.decision === 'admit') {
      this.#takenSince += taken;
      return 'admit';
    }
    if (decision.code === 'capacity-unmeasured') return 'refuse-unmeasured';
    return { evict: decision.shortfallBytes };
  }

  /** Whatever was measured doesn't hold any more. */
  forget(): void {
    this.#measurement = undefined;
  }
}

/** What the logs hold will take its space once more when it comes into the databases. */
async function measureWithoutLogs(folder: string): Promise<CapacityMeasurement> {
  const logs = (await readdir(folder)).filter((name) => name.endsWith('-wal'));
  const sizes = await Promise.all(logs.map(async (log) => (await stat(join(folder, log))).size));
  const measurement = await measureCapacityDomain({ kind: 'volume', path: folder });
  return withLess(
    measurement,
    sizes.reduce((sum, size) => sum + size, 0),
  );
}

function withLess(measurement: CapacityMeasurement, bytes: number): CapacityMeasurement {
  if (measurement.outcome !== 'measured') return measurement;
  return { ...measurement, freeBytes: Math.max(0, measurement.freeBytes - bytes) };
}
