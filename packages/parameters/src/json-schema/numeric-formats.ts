import type { PlainRecord } from '@zorlen/core';
import { ProjectionError } from './projection-error.ts';

/** The types that have a numeric format in JSON Schema, with the type that the format belongs to there. */
export const formatWidths: Readonly<Record<string, 'number' | 'integer'>> = {
  float: 'number',
  double: 'number',
  int32: 'integer',
  uint32: 'integer',
};
const textFormats = ['int64', 'uint64'];

/** Refuses numeric formats that the node's type, or the carrier of parameters, can't keep. */
export function assertNumericFormat(node: PlainRecord, format: unknown, pointer: string): void {
  const types = [node.type].flat().filter((type) => type === 'number' || type === 'integer');
  const isNumericFormat =
    typeof format === 'string' &&
    (Object.hasOwn(formatWidths, format) || textFormats.includes(format));
  if (types.length === 0 && !isNumericFormat) return;
  if (textFormats.includes(format as string)) {
    const message = `${String(format)} values need string encoding in the parameter carrier`;
    throw new ProjectionError('UNSUPPORTED_FORMAT', pointer, message);
  }
  if (!isNumericFormat || types.length !== 1 || formatWidths[format] !== types[0]) {
    const message =
      'numeric format must be float or double on number, or int32 or uint32 on integer';
    throw new ProjectionError('UNSUPPORTED_FORMAT', pointer, message);
  }
}
