import { computed, signal } from '@preact/signals';
import { isPlainRecord } from '@zorlen/core';
import {
  resolveViewSettings,
  workbenchViewSchema,
  type ViewCut,
  type ViewMeasurement,
  type WorkbenchView,
} from '@zorlen/workbench';

type Chosen = Pick<WorkbenchView, 'fieldOfView' | 'upDirection' | 'display' | 'grid'>;

/** How a model is looked at: all that a saved view keeps besides its camera. */
export class ViewOptions {
  readonly #chosen = signal<Chosen>(readPreferences());
  readonly settings = computed(() => resolveViewSettings(this.#chosen.value));
  /** The ids of parts that aren't shown. */
  readonly hidden = signal<ReadonlySet<string>>(new Set());
  readonly cuts = signal<readonly ViewCut[]>([]);
  /** Measurements that stay in the picture. */
  readonly pinned = signal<readonly ViewMeasurement[]>([]);
  /** How far the joints of a mechanism have moved. */
  readonly coordinates = signal<Readonly<Record<string, number>>>({});

  /** The person's next views begin with it too. */
  choose(change: Chosen): void {
    const { display, grid } = this.#chosen.value;
    this.#chosen.value = {
      ...this.#chosen.value,
      ...change,
      display: { ...display, ...change.display },
      grid: { ...grid, ...change.grid },
    };
    const { upDirection: _, ...preferences } = this.#chosen.value; // that is a matter of the model
    localStorage.setItem(preferencesKey, JSON.stringify(preferences));
  }

  toggle(display: 'surfaces' | 'lines' | 'gizmo' | 'grid' | 'axes' | 'matcap'): void {
    this.choose({ display: { [display]: !this.settings.value[`display.${display}`] } });
  }

  /** Adds a cut, or puts it in the place of another. */
  cut(cut: ViewCut, before?: ViewCut): void {
    const { value: cuts } = this.cuts;
    this.cuts.value = before
      ? cuts.map((other) => (other === before ? cut : other))
      : [...cuts, cut];
  }

  uncut(cut: ViewCut): void {
    this.cuts.value = this.cuts.value.filter((other) => other !== cut);
  }

  /** Drops what concerned only the model that was shown. */
  forgetModel(): void {
    const { upDirection: _, ...others } = this.#chosen.value;
    this.#chosen.value = others;
    this.hidden.value = new Set();
    this.cuts.value = [];
    this.pinned.value = [];
    this.coordinates.value = {};
  }

  /** Takes over a saved view. */
  restore(view: WorkbenchView): void {
    const { fieldOfView, upDirection, display, grid, section, hiddenParts, measurements } = view;
    this.#chosen.value = { fieldOfView, upDirection, display, grid };
    this.cuts.value = section?.active ? section.cuts : [];
    this.hidden.value = new Set(hiddenParts);
    this.pinned.value = measurements ?? [];
  }

  /** What a saved view keeps of it. */
  toRecord(): Partial<WorkbenchView> {
    const settings = this.settings.value;
    const { display } = this.#chosen.value;
    return {
      fieldOfView: settings.fieldOfView,
      upDirection: settings.upDirection,
      display: {
        ...display,
        surfaces: settings['display.surfaces'],
        lines: settings['display.lines'],
        gizmo: settings['display.gizmo'],
        grid: settings['display.grid'],
        axes: settings['display.axes'],
        matcap: settings['display.matcap'],
      },
      grid: { unit: settings['grid.unit'] },
      section: { active: this.cuts.value.length > 0, cuts: [...this.cuts.value] },
      hiddenParts: Array.from(this.hidden.value),
      measurements: [...this.pinned.value],
    };
  }
}

const preferencesKey = 'qiv.view';
const preferencesSchema = workbenchViewSchema.pick({
  fieldOfView: true,
  display: true,
  grid: true,
});

function readPreferences(): Chosen {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(preferencesKey) ?? '{}');
    const { data = {} } = preferencesSchema.safeParse(isPlainRecord(stored) ? stored : {});
    return data;
  } catch {
    return {};
  }
}
