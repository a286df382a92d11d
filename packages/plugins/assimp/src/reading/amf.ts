import { modelingFrame } from '@zorlen/gltf';
import type { NamedFile, ResolveFile } from '../backend/contract.ts';
import { readByAssimp } from './assimp-library.ts';
import type { DocumentModel } from './document-model.ts';
import { isPackage, unpack } from './packages.ts';
import { metersPerUnitOf } from './units.ts';

/** The library knows neither packed files nor units. */
export function readAmf(file: NamedFile, resolve: ResolveFile): Promise<DocumentModel> {
  const [bytes = file.bytes] = isPackage(file.bytes) ? Object.values(unpack(file, () => true)) : [];
  const start = new TextDecoder().decode(bytes.subarray(0, 4096));
  const [, unit] = /<amf\b[^>]*\bunit\s*=\s*["'](\w+)/i.exec(start) ?? [];
  const frame = { ...modelingFrame, metersPerUnit: metersPerUnitOf(unit) };
  return readByAssimp({ name: file.name, bytes }, resolve, frame);
}
