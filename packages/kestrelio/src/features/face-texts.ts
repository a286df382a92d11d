import type { Face } from '../topology/face.ts';
import { _formatG } from '../values/text.ts';

/** A face as messages name it. Without one they speak of a face in general. */
export function _faceText(face: Face | null): string {
  if (!face) return 'face';
  const place = [...face.interiorPoint()].map((part) => _formatG(part, 4)).join(', ');
  return `${face.geomType} face at (${place})`;
}
