// Loaded when the first model is built.
export { OfflineEngineConnection } from './connection.ts';
export { CommandEngine } from './engine.ts';
