/*
 * Ties the extension .dxf to the functions that write and read drawings, as contents or at a path.
 */
import type { FileFormat } from '../file-format.ts';
import { exportDxf, toDxf } from './file-writer.ts';
import { fromDxf, importDxf } from './outlines.ts';

export const dxfFormat: FileFormat = {
  writes: {
    extensions: ['.dxf'],
    toContents: (shapes, options) => toDxf(shapes, options),
    toPath: exportDxf,
  },
  reads: { extensions: ['.dxf'], fromContents: fromDxf, fromPath: importDxf },
};
