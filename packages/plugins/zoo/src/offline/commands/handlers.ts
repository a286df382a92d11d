import type { OfflineEngine } from '../engine.ts';
import { appearanceCommands } from './appearance.ts';
import { bodyCommands } from './bodies.ts';
import { booleanCommands } from './booleans.ts';
import type { CommandHandlers } from './command-types.ts';
import { cutEdgeCommands } from './cut-edges.ts';
import { exportCommands } from './exports.ts';
import { placementCommands } from './placement.ts';
import { queryCommands } from './queries.ts';
import { sketchCommands } from './sketches.ts';
import { sweepCommands } from './sweeps.ts';

export function createHandlers(engine: OfflineEngine): CommandHandlers {
  return {
    ...sketchCommands(engine),
    ...sweepCommands(engine),
    ...bodyCommands(engine),
    ...booleanCommands(engine),
    ...cutEdgeCommands(engine),
    ...placementCommands(engine),
    ...appearanceCommands(engine),
    ...queryCommands(engine),
    ...exportCommands(engine),
  };
}
