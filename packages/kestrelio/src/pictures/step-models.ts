/*
 * Flattens nested lists first, then goes over the result twice: once to put bodies and curve
 * shapes where each model stood, and once over the models alone to gather their markers.
 */
import { StepModel } from '../exchange/step/model.ts';
import { _isList } from '../exchange/items.ts';
import { MARKER } from './palette.ts';
import type { Marker } from './options.ts';

/** The shapes with what STEP models hold in the models' places, and markers for their named frames and points. */
export function _stepModelsDrawn(
  shapes: readonly unknown[],
): readonly [shapes: readonly unknown[], markers: Marker[]] {
  const flat = shapes.flatMap(function flatten(shape): unknown[] {
    return _isList(shape) ? Array.from(shape).flatMap(flatten) : [shape];
  });
  const models = flat.filter((shape) => shape instanceof StepModel);
  // Without a model there is nothing to mark, and the flat list goes on as it is.
  if (models.length === 0) return [flat, []];
  const drawn = flat.flatMap((shape) =>
    shape instanceof StepModel
      ? [...shape.bodies, ...shape.curves.map((curve) => curve.shape)]
      : [shape],
  );
  // Frames get a marker whatever their name, points only if their name isn't empty.
  const markers = models.flatMap(({ frames, points }) => [
    ...frames.map(({ plane, name }): Marker => [plane.origin.toArray(), name, MARKER]),
    ...points
      .filter(({ name }) => name !== '')
      .map(({ point, name }): Marker => [point.toArray(), name, MARKER]),
  ]);
  return [drawn, markers];
}
