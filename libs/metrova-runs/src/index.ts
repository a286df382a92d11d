export type { KernelEvidence } from './categories/suggestions.ts';
export { testTolerances } from './exporter/meshing.ts';
export { qivClientExporter } from './exporter/qiv-client-exporter.ts';
export type { TestModelOutput } from './projection/project-run.ts';
export { createMetrovaConfigSession, testModelConfigSchema } from './run/config-session.ts';
export type { TestProgress } from './run/progress.ts';
export { runMetrovaTests, type TestRunArguments } from './run/run-metrova-tests.ts';
export { engineFacts } from './runners/engine-facts.ts';
