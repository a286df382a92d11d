/*
 * Turns the view state into a menu: sides to look from, saved views where the model has them, and
 * ticks for what is drawn. The ticks are read from the resolved settings, and a choice goes back
 * through the view options, so the menu keeps no state of its own. Directions go to the orbit of
 * the view instead and leave the settings as they are.
 */
import {
  isometricDirection,
  lengthUnits,
  namedDirections,
  qivViewDefaults,
  type Vector,
} from '@zorlen/workbench';
import { Vector3 } from 'three';
import { Menu, MenuEntry } from '../menu/menu.tsx';
import { SavedViewEntries } from './saved-view-entries.tsx';
import type { SavedViews } from './saved-views.ts';
import type { ViewerState } from './state.ts';

const corner = { id: 'corner', label: 'Corner', direction: isometricDirection };

/**
 * The name is both the end of a settings key, as in `display.grid`, and the argument of `toggle`.
 * `as const` keeps the names literal, so the compiler checks both uses.
 */
const displays = [
  ['surfaces', 'Surfaces'],
  ['lines', 'Lines'],
  ['matcap', 'One clay for all'],
  ['grid', 'Grid'],
  ['axes', 'Axes through the origin'],
  ['gizmo', 'Axes in the corner'],
] as const;

export interface ViewMenuProps {
  readonly state: ViewerState;
  /** The saved views of the model's project. Undefined for models that lie in no project. */
  readonly views: SavedViews | undefined;
}

/** From where the model is looked at, and what is drawn of it. */
export function ViewMenu({ state, views }: ViewMenuProps) {
  const { options } = state;
  const { value: settings } = options.settings;
  // Reads the view at the click and not while drawing, so `state.view` must hold one by then.
  const lookFrom = (direction: Vector) =>
    state.view.value!.orbit.lookFrom(new Vector3(...direction));
  // A field of view of 0 means parallel projection. Ticking Perspective from there brings the
  // default angle, not one that was set earlier.
  const isParallel = settings.fieldOfView === 0;
  return (
    <Menu label="View" buttonProps={{ title: 'Look from a side, and choose what is drawn' }}>
      <div class="columns">
        {[...namedDirections, corner].map(({ id, label, direction }) => (
          <MenuEntry key={id} onChoose={() => lookFrom(direction)}>
            {label}
          </MenuEntry>
        ))}
      </div>
      <hr />
      {views && <SavedViewEntries state={state} views={views} />}
      <MenuEntry
        isChecked={!isParallel}
        onChoose={() =>
          options.choose({ fieldOfView: isParallel ? qivViewDefaults.fieldOfView : 0 })
        }
      >
        Perspective
      </MenuEntry>
      {displays.map(([name, title]) => (
        <MenuEntry
          key={name}
          isChecked={settings[`display.${name}`]}
          onChoose={() => options.toggle(name)}
        >
          {title}
        </MenuEntry>
      ))}
      <hr />
      <div class="columns" role="group" aria-label="Unit">
        {lengthUnits.map((unit) => (
          <MenuEntry
            key={unit}
            isChecked={settings['grid.unit'] === unit}
            onChoose={() => options.choose({ grid: { unit } })}
          >
            {unit}
          </MenuEntry>
        ))}
      </div>
    </Menu>
  );
}
