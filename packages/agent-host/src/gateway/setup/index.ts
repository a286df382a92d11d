// What it takes to set up a provider of models. The main process loads this without the rest of the agent.

export { findModels, withProtocol } from './find-models.ts';
export { knownModelsOf } from './known-models.ts';
export type { OfferedModel, Provider, ProviderProblem } from './provider.ts';
export { fitToServer } from './loaded-model.ts';
export { tryModel } from './try-model.ts';
