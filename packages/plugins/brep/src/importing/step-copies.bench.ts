// Prints how long assemblies with many copies of three parts take from the file to their meshes, and how long the importer
// alone takes for them.
import { fastestOf } from '@zorlen/core/testing';
import { writeRandomAssembly } from './fixtures/random-assembly.ts';
import { loadOcctBackend } from './load-occt-backend.ts';
import { readStep } from './read-step.ts';

const backend = await loadOcctBackend();
const settings = {
  linearUnit: 'millimeter',
  linearDeflectionType: 'bounding_box_ratio',
  linearDeflection: 0.001,
  angularDeflection: 0.35,
} as const;

for (const componentCount of [5, 10, 20]) {
  const bytes = writeRandomAssembly(7, componentCount);
  const model = readStep(backend, bytes, settings);
  const [own, importer] = await fastestOf(
    () => readStep(backend, bytes, settings),
    () => backend.ReadStepFile(bytes, settings),
  );
  const count = model.success ? model.meshes.length : 0;
  console.log(`${count} solids: ${own!.toFixed(0)} ms, the importer ${importer!.toFixed(0)} ms`);
}
