export {
  createMemoryPlacement,
  type MemoryPlacement,
  type PlacementFault,
} from './memory-placement.ts';
export { createMemoryLogStorage, type MemoryLogStorage } from './memory-log-storage.ts';
export { createPlayedEngine, type PlayedEngineOptions, type PlayedTurn } from './played-engine.ts';
