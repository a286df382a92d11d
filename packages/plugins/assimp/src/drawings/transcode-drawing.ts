import { DOMParser } from '@xmldom/xmldom';
import { _Writer as DxfWriter } from '@zorlen/kestrelio/dxf-writer';
import {
  createKernelError,
  createKernelSuccess,
  type TranscodeRequest,
  type TranscodeResult,
} from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { MILLIMETRES } from '../writing/dxf.ts';
import { readPath } from './read-path.ts';

/** Makes a DXF file of a drawing as kernels render it: of paths alone, in millimetres. */
export function transcodeDrawing({ files }: TranscodeRequest): TranscodeResult {
  const writer = new DxfWriter();
  const svg = new DOMParser().parseFromString(
    new TextDecoder().decode(files[0]?.bytes),
    'image/svg+xml',
  );
  for (const path of svg.getElementsByTagName('path')) {
    // Who cuts by the file can leave out the layer with hidden edges and the like.
    const isDashed = path.hasAttribute('stroke-dasharray');
    for (const entity of readPath(path.getAttribute('d') ?? '')) {
      if (isDashed) writer.entity('HIDDEN', entity, 'DASHED');
      else writer.entity('0', entity);
    }
  }
  if (writer.entities.length === 0) {
    const message = 'The drawing has no lines.';
    return createKernelError([{ message, code: 'RUNTIME', type: 'runtime', severity: 'error' }]);
  }
  const bytes = new TextEncoder().encode(writer.text(MILLIMETRES, true));
  return createKernelSuccess([createExportFile('dxf', 'drawing.dxf', bytes)]);
}
