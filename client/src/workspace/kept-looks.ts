import { effect, untracked } from '@preact/signals';
import { isAtOrBelow, isPlainRecord } from '@zorlen/core';
import {
  qivViewDefaults,
  workbenchViewSchema,
  type ViewCut,
  type ViewMeasurement,
  type WorkbenchView,
} from '@zorlen/workbench';
import { Sphere, type Box3 } from 'three';
import type { Sight } from '../geometry/orbit-camera.ts';
import type { PictureChoice } from '../model/offers.ts';
import type { ViewerState } from '../viewer/state.ts';

interface KeptLook {
  readonly picture: PictureChoice | undefined;
  readonly upDirection: WorkbenchView['upDirection'];
  readonly hidden: ReadonlySet<string>;
  readonly cuts: readonly ViewCut[];
  readonly pinned: readonly ViewMeasurement[];
  readonly coordinates: Readonly<Record<string, number>>;
  /** Unknown while the model wasn't seen yet. */
  readonly seen: { readonly sight: Sight; readonly reach: Box3 } | undefined;
}

/** How models were shown last, by their paths. The measurements in their pictures outlast the window. */
export class Looks {
  readonly #key: string;
  readonly #looks: Map<string, KeptLook>;

  constructor(projectRoot: string, views: 'main' | 'beside') {
    this.#key = `qiv.pinned:${views}:${projectRoot}`;
    this.#looks = new Map(
      readPinned(this.#key).map(([path, pinned]) => [path, { ...atFirst, pinned }]),
    );
  }

  get(path: string): KeptLook | undefined {
    return this.#looks.get(path);
  }

  set(path: string, look: KeptLook): void {
    this.#looks.set(path, look);
    this.#storePinned();
  }

  /** A file or a folder has another name now. */
  noteMove(from: string, to: string): void {
    for (const [path, look] of Array.from(this.#looks)) {
      if (!isAtOrBelow(path, from)) continue;
      this.#looks.delete(path); // or a new file of that name would be shown so
      this.#looks.set(to + path.slice(from.length), look);
    }
    this.#storePinned();
  }

  #storePinned(): void {
    const pinned = Array.from(this.#looks, ([path, look]) => [path, look.pinned] as const);
    const kept = pinned.filter(([, { length }]) => length > 0);
    try {
      if (kept.length === 0) localStorage.removeItem(this.#key);
      else localStorage.setItem(this.#key, JSON.stringify(Object.fromEntries(kept)));
    } catch {
      // The browser has no room left. They last as long as the window.
    }
  }
}

const atFirst: KeptLook = {
  picture: undefined,
  upDirection: qivViewDefaults.upDirection,
  hidden: new Set(),
  cuts: [],
  pinned: [],
  coordinates: {},
  seen: undefined,
};

function readPinned(key: string): [path: string, pinned: readonly ViewMeasurement[]][] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? '{}');
    if (!isPlainRecord(stored)) return [];
    return Object.entries(stored).map(([path, measurements]) => [
      path,
      workbenchViewSchema.shape.measurements.safeParse(measurements).data ?? [],
    ]);
  } catch {
    return [];
  }
}

/** How a view showed each of its models last, so that who comes back to one finds it as it was. */
export class KeptLooks {
  readonly #viewer: ViewerState;
  readonly #looks: Looks;

  constructor(viewer: ViewerState, looks: Looks) {
    this.#viewer = viewer;
    this.#looks = looks;
  }

  /** Call it before the viewer shows another model. */
  keep(path: string): void {
    const { look, options, view, solids } = this.#viewer;
    const { value: shown } = solids;
    this.#looks.set(path, {
      picture: look.value?.chosen.value,
      upDirection: options.settings.value.upDirection,
      hidden: options.hidden.value,
      cuts: options.cuts.value,
      pinned: options.pinned.value,
      coordinates: options.coordinates.value,
      seen:
        view.value && shown
          ? { sight: view.value.orbit.sight, reach: shown.reach }
          : this.#looks.get(path)?.seen,
    });
  }

  /** Call it once the viewer has the model, and the returned function when it gets another one. */
  restore(path: string): () => void {
    const kept = this.#looks.get(path);
    const endShowing = kept && this.#show(kept);
    const endKeeping = effect(() => {
      void this.#viewer.options.pinned.value; // the window may be closed at any time
      untracked(() => this.keep(path));
    });
    return () => {
      endShowing?.();
      endKeeping();
    };
  }

  #show(kept: KeptLook): () => void {
    const { options, solids, view } = this.#viewer;
    const { picture, upDirection, hidden, cuts, pinned, coordinates, seen } = kept;
    if (picture) this.#viewer.choose(picture);
    if (upDirection !== options.settings.value.upDirection) options.choose({ upDirection });
    options.hidden.value = hidden;
    options.cuts.value = cuts;
    options.pinned.value = pinned;
    options.coordinates.value = coordinates;
    let isSeen = false;
    return effect(() => {
      if (!solids.value || isSeen) return;
      isSeen = true;
      // The agent may have made it ten times as large meanwhile, and then all of it is to be seen.
      if (seen && areAlike(seen.reach, solids.value.reach)) {
        untracked(() => (view.value!.orbit.sight = seen.sight));
      }
    });
  }
}

function areAlike(one: Box3, other: Box3): boolean {
  const [before, now] = [one, other].map((box) => box.getBoundingSphere(new Sphere()));
  const ratio = before!.radius / now!.radius;
  return ratio > 2 / 3 && ratio < 3 / 2 && before!.center.distanceTo(now!.center) < now!.radius;
}
