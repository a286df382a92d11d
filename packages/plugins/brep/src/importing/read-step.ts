import type { BodyLook } from '@zorlen/opencascade/step-text';
import type { MeshSettings, OcctBackend, OcctModel, ReadModel } from './load-occt-backend.ts';
import { readStepCopies } from './step-copies.ts';
import { readText, withLooksOfText } from './step-looks.ts';

export function readStep(
  backend: OcctBackend,
  bytes: Uint8Array,
  settings: MeshSettings,
): OcctModel {
  const { looks, copies } = readByText(backend, bytes, settings);
  const model = copies ?? backend.ReadStepFile(bytes, settings);
  return model.success ? withLooksOfText(model, looks) : model;
}

/** Lets go of the text, which takes much memory, before the importer reads the file. */
function readByText(
  backend: OcctBackend,
  bytes: Uint8Array,
  settings: MeshSettings,
): { readonly looks: readonly BodyLook[]; readonly copies?: ReadModel | undefined } {
  const text = readText(bytes);
  if (!text) return { looks: [] };
  try {
    return { looks: text.looks, copies: readStepCopies(backend, text, settings) };
  } catch {
    return { looks: text.looks }; // what is odd about the text may not matter to the importer
  }
}
