import type { Shape } from '../geometry/shapes.ts';
import { combinationModules } from '../modules/combinations.ts';
import { extrusionModules } from '../modules/extrusions.ts';
import { fileModules } from '../modules/files.ts';
import { flatModules } from '../modules/flat-shapes.ts';
import { placementModules } from '../modules/placements.ts';
import { solidModules } from '../modules/solids.ts';
import { textModules } from '../modules/text.ts';
import type { ModuleRequest } from './modules.ts';

/** A module of the language that makes a shape, by itself or from its children. */
export interface BuiltInModule {
  /** In the order in which arguments without a name are taken. */
  readonly parameters: readonly string[];
  make(request: ModuleRequest): Shape | undefined;
}

export const builtInModules: Readonly<Record<string, BuiltInModule>> = {
  ...solidModules,
  ...flatModules,
  ...textModules,
  ...fileModules,
  ...placementModules,
  ...combinationModules,
  ...extrusionModules,
};
