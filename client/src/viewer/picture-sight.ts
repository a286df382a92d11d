/*
 * Carries over to an exported picture what the window shows. The camera, flat cuts and left out
 * lines become options of the export, while hidden parts and moved joints have to be worked into
 * the picture's own file. `sightOf` gathers both from the viewer's state, and words a warning for
 * what can't be carried over. The change of the file is merely prepared there, and runs once the
 * caller hands over the content.
 */
import type { JsonObject } from '@zorlen/core';
import type { Plane } from 'three';
import type { ModelView } from '../geometry/model-view.ts';
import { glbOfSeen } from '../geometry/seen-glb.ts';
import { ShownModel } from '../geometry/shown-model.ts';
import type { Format, PictureChoice } from '../model/offers.ts';
import { toCuts } from './cuts.ts';
import { chosenOptions, takesCamera } from './export-options.ts';
import { displacementsOf } from './motion.ts';
import type { ViewerState } from './state.ts';
import type { ViewOptions } from './view-options.ts';

/** What an exported picture needs to show the model as the window does. */
export interface Sight {
  readonly options: JsonObject;
  /** Where parts are hidden or joints moved, which the model's source doesn't know of. */
  readonly changed: ChangedPicture | undefined;
  readonly warning: string;
}

export interface ChangedPicture {
  readonly picture: PictureChoice;
  /** Changes the file of that picture, which may be newer than what the window shows. Gives nothing for drawings. */
  change(content: Uint8Array | string): Promise<Uint8Array | undefined>;
}

/** Gives nothing for formats that aren't pictures. */
export function sightOf(state: ViewerState, format: Format): Sight | undefined {
  const { value: view } = state.view;
  if (!view?.model || !takesCamera(format)) return undefined;
  const { options, pictureChanges } = state;
  // The person's choices come last and so replace the defaults.
  const { width, height } = { ...format.choices!.defaults, ...chosenOptions(format) };
  const cuts = options.cuts.value.flatMap(toCuts);
  // A cut with a second plane is left out whole instead of being sent by halves. One flat cut and
  // one of two planes give 1 plane for 2 cuts, and that difference brings the warning.
  const planes = cuts.flatMap(([plane, other]) => (other ? [] : plane));
  const isChanged = pictureChanges.hiddenParts.length > 0 || pictureChanges.hasMovedJoints;
  const picture = state.look.value?.shown.value?.picture;
  return {
    options: {
      camera: cameraOf(view, options.settings.value.fieldOfView, Number(width) / Number(height)),
      ...(planes.length > 0 && { sections: { planes: planes.map(toSection) } }),
      ...(!options.settings.value['display.lines'] && { lines: false }),
    },
    changed: isChanged && picture ? { picture, change: changerOf(options) } : undefined,
    warning: [
      planes.length < cuts.length ? 'The cut around an axis isn’t in the picture.' : '',
      options.pinned.value.length > 0
        ? 'Pinned measurements aren’t in the picture. A screenshot of the window has them.'
        : '',
    ]
      .filter(Boolean)
      .join(' '),
  };
}

function changerOf({ hidden, coordinates }: ViewOptions): ChangedPicture['change'] {
  // Read here and not within the function below, so what is hidden or moved later doesn't alter a
  // picture already asked for.
  const { value: hiddenIds } = hidden;
  const { value: moved } = coordinates;
  return async (glb) => {
    if (typeof glb === 'string') return undefined;
    const model = await ShownModel.load(glb);
    try {
      // The mechanism comes from the given file, so the joints are posed by what that file says,
      // even if the window shows an older one.
      const displacements = displacementsOf(model.mechanism, moved);
      if (displacements.size > 0) model.pose(displacements);
      model.hide(hiddenIds);
      return glbOfSeen(glb, model);
    } finally {
      model.dispose();
    }
  };
}

/** A model that is seen whole fills the picture. Of a detail, all that the window shows is in it. */
function cameraOf(
  { orbit, canvas, model }: ModelView,
  fieldOfView: number,
  aspect: number,
): JsonObject {
  const { target, direction, up, verticalSpan } = orbit.pose;
  // A field of view of 0 stands for a picture without perspective, whose height is then given by
  // `verticalSpan` instead of an angle.
  const lens =
    fieldOfView === 0
      ? { kind: 'orthographic' }
      : { kind: 'perspective', verticalFieldOfView: fieldOfView };
  if (orbit.sees(model!.reach)) {
    return {
      framing: 'bounds',
      direction: direction.toArray(),
      up: up.toArray(),
      projection: lens,
    };
  }
  // The lens measures the height, so a picture narrower than the window would lose its sides. In a
  // window of 1600 by 900, a square picture gets a zoom of 0.5625, which brings the full width in.
  // A wider picture keeps 1 and shows more at the sides.
  const zoom = Math.min(1, (aspect * canvas.clientHeight) / canvas.clientWidth);
  return {
    framing: 'fixed',
    target: target.toArray(),
    position: target.clone().addScaledVector(direction, orbit.distance).toArray(),
    up: up.toArray(),
    projection: { ...lens, zoom, ...(fieldOfView === 0 && { verticalSpan }) },
  };
}

function toSection({ normal, constant }: Plane): JsonObject {
  // A plane holds the points where normal · point + constant is 0, so with a normal of length 1
  // this point lies on it: (0, 0, 1) and -0.01 give (0, 0, 0.01). The clone is needed because
  // `multiplyScalar` changes its vector.
  return { point: normal.clone().multiplyScalar(-constant).toArray(), normal: normal.toArray() };
}
