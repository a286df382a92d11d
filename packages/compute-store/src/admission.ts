import {
  admitCapacityWrite,
  measureCapacityDomain,
  type CapacityMeasurement,
} from '@zorlen/filesystem/capacity';

/** Measuring more often would cost more than it could tell. */
const measurementPressureBytes = 64 * 1024 * 1024;

export type Admission = 'admit' | 'refuse-unmeasured' | { readonly evict: number };

/** Keeps the store from filling the disk, which belongs to the person's own files first. */
export class VolumeAdmission {
  readonly #path: string;
  readonly #reserveBytes: number | undefined;
  #measurement: CapacityMeasurement | undefined;
  #writtenSince = 0;

  constructor(path: string, reserveBytes: number | undefined) {
    this.#path = path;
    this.#reserveBytes = reserveBytes;
  }

  async admit(bytes: number): Promise<Admission> {
    if (!this.#measurement || this.#writtenSince >= measurementPressureBytes) {
      this.#measurement = await measureCapacityDomain({ kind: 'volume', path: this.#path });
      this.#writtenSince = 0;
    }
    const decision = admitCapacityWrite({
      measurement: this.#estimate(this.#measurement),
      request: { kind: 'cache', bytes },
      ...(this.#reserveBytes !== undefined && { reserveBytes: this.#reserveBytes }),
    });
    if (decision.decision === 'admit') return 'admit';
    if (decision.code === 'capacity-unmeasured') return 'refuse-unmeasured';
    return { evict: decision.shortfallBytes };
  }

  wrote(bytes: number): void {
    this.#writtenSince += bytes;
  }

  /** Whatever was measured doesn't hold any more. */
  forget(): void {
    this.#measurement = undefined;
  }

  #estimate(measurement: CapacityMeasurement): CapacityMeasurement {
    if (measurement.outcome !== 'measured') return measurement;
    return { ...measurement, freeBytes: Math.max(0, measurement.freeBytes - this.#writtenSince) };
  }
}
