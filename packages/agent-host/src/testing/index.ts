export {
  createMemoryPlacement,
  type MemoryPlacement,
  type PlacementFault,
} from './memory-placement.ts';
