/*
 * Merges the command handlers of the topic modules into one table from a command's type to the
 * function that carries it out. The factories all receive the same engine, so their handlers work
 * on shared state, and what one command leaves there is seen by later ones.
 */
import type { OfflineEngine } from '../offline-engine.ts';
import { appearanceCommands } from './appearance.ts';
import { bodyCommands } from './bodies.ts';
import { booleanCommands } from './booleans.ts';
import type { CommandHandlers } from './command-types.ts';
import { cutEdgeCommands } from './cut-edges.ts';
import { exportCommands } from './exports.ts';
import { helixCommands } from './helices.ts';
import { importCommands } from './imports.ts';
import { imprintCommands } from './imprint.ts';
import { mirrorCommands } from './mirrors.ts';
import { patternCommands } from './patterns.ts';
import { placementCommands } from './placement.ts';
import { queryCommands } from './queries.ts';
import { shellCommands } from './shells.ts';
import { sketchCommands } from './sketches.ts';
import { surfaceCommands } from './surfaces.ts';
import { sweepCommands } from './sweeps.ts';

/**
 * Keys of the table are optional: a command type that no group handles is just absent, so a lookup
 * can give `undefined`.
 */
export function createHandlers(engine: OfflineEngine): CommandHandlers {
  // Where two groups define the same command, the later spread silently wins.
  return {
    ...sketchCommands(engine),
    ...sweepCommands(engine),
    ...bodyCommands(engine),
    ...booleanCommands(engine),
    ...shellCommands(engine),
    ...imprintCommands(engine),
    ...surfaceCommands(engine),
    ...cutEdgeCommands(engine),
    ...helixCommands(engine),
    ...mirrorCommands(engine),
    ...patternCommands(engine),
    ...placementCommands(engine),
    ...appearanceCommands(engine),
    ...queryCommands(engine),
    ...importCommands(engine),
    ...exportCommands(engine),
  };
}
