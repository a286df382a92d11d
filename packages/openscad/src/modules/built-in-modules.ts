/*
 * Gathers the tables of built-in modules into one, in which a module is found by its name.
 */
import { combinationModules } from './combinations.ts';
import { extrusionModules } from './extrusions.ts';
import { fileModules } from './files.ts';
import { flatModules } from './flat-shapes.ts';
import { placementModules } from './placements.ts';
import { solidModules } from './solids.ts';
import { textModules } from './text.ts';
import type { BuiltInModule } from './module-request.ts';

/**
 * Should two tables share a name, the later one wins.
 */
export const builtInModules: Readonly<Record<string, BuiltInModule>> = {
  ...solidModules,
  ...flatModules,
  ...textModules,
  ...fileModules,
  ...placementModules,
  ...combinationModules,
  ...extrusionModules,
};
