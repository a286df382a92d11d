import type { LengthUnit, WorkbenchView } from './view-record.ts';

/** The settings of a view, each by its dotted name in the record. */
export interface ViewSettings {
  readonly fieldOfView: number;
  readonly upDirection: 'x' | 'y' | 'z';
  readonly 'display.surfaces': boolean;
  readonly 'display.lines': boolean;
  readonly 'display.gizmo': boolean;
  readonly 'display.grid': boolean;
  readonly 'display.axes': boolean;
  readonly 'display.matcap': boolean;
  readonly 'grid.unit': LengthUnit;
}

export const qivViewDefaults: ViewSettings = {
  fieldOfView: 30,
  upDirection: 'z',
  'display.surfaces': true,
  'display.lines': true,
  'display.gizmo': true,
  'display.grid': false,
  'display.axes': false,
  'display.matcap': false,
  'grid.unit': 'mm',
};

type Resolvable = Pick<WorkbenchView, 'fieldOfView' | 'upDirection' | 'display' | 'grid'>;

/** Lays what a view sets over the defaults. */
export function resolveViewSettings(
  view: Resolvable,
  defaults: ViewSettings = qivViewDefaults,
): ViewSettings {
  const { fieldOfView, upDirection, display = {}, grid = {} } = view;
  return {
    fieldOfView: fieldOfView ?? defaults.fieldOfView,
    upDirection: upDirection ?? defaults.upDirection,
    'display.surfaces': display.surfaces ?? defaults['display.surfaces'],
    'display.lines': display.lines ?? defaults['display.lines'],
    'display.gizmo': display.gizmo ?? defaults['display.gizmo'],
    'display.grid': display.grid ?? defaults['display.grid'],
    'display.axes': display.axes ?? defaults['display.axes'],
    'display.matcap': display.matcap ?? defaults['display.matcap'],
    'grid.unit': grid.unit ?? defaults['grid.unit'],
  };
}

/** What a picture of the view needs of its settings, with none left open. */
export function capturedFields(view: Resolvable) {
  const settings = resolveViewSettings(view);
  return {
    fieldOfView: settings.fieldOfView,
    upDirection: settings.upDirection,
    display: {
      ...view.display,
      surfaces: settings['display.surfaces'],
      lines: settings['display.lines'],
      gizmo: settings['display.gizmo'],
      grid: settings['display.grid'],
      axes: settings['display.axes'],
      matcap: settings['display.matcap'],
    },
  };
}

/** The fields that a change of a view names, with the values that the view has after it. */
export function namedViewFields(
  patch: Partial<Resolvable>,
  view: Resolvable,
): Map<string, unknown> {
  const named = new Map<string, unknown>();
  if (patch.fieldOfView !== undefined) named.set('fieldOfView', view.fieldOfView);
  if (patch.upDirection !== undefined) named.set('upDirection', view.upDirection);
  for (const key of Object.keys(patch.display ?? {})) {
    named.set(`display.${key}`, view.display?.[key]);
  }
  if (patch.grid !== undefined) named.set('grid.unit', view.grid?.unit);
  return named;
}
