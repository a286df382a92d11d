export type { Control, ControlOption } from './customizer/read-control.ts';
export type { CustomizerOutput, CustomizerParameter } from './customizer/read-customizer.ts';
export type { Diagnostic } from './diagnostics.ts';
export { OpenScadEngine, type RenderOptions, type RenderResult } from './engine.ts';
export { candidatePaths, listReferences, type References } from './files/references.ts';
export type { SolidsReader, SolidsReaders } from './imports/given-formats.ts';
export { extrasKey, type NodeExtras, type PrimitiveExtras } from './output/model-glb.ts';
