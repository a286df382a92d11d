import { DOMParser, type Element } from '@xmldom/xmldom';
import { normalizeColor } from '@zorlen/gltf';
import { numberColors } from '@zorlen/kestrelio/dxf-colors';
import { _Writer as DxfWriter } from '@zorlen/kestrelio/dxf-writer';
import {
  createKernelError,
  createKernelSuccess,
  type TranscodeRequest,
  type TranscodeResult,
} from '@zorlen/runtime';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { MILLIMETRES } from '../writing/dxf.ts';
import { distinctColors } from '../writing/line-colors.ts';
import { readPath } from './read-path.ts';

/** Makes a DXF file of a drawing as kernels render it: of paths alone, in millimetres. */
export function transcodeDrawing({ files }: TranscodeRequest): TranscodeResult {
  const writer = new DxfWriter();
  const svg = new DOMParser().parseFromString(
    new TextDecoder().decode(files[0]?.bytes),
    'image/svg+xml',
  );
  const paths = [...svg.getElementsByTagName('path')];
  const colors = distinctColors(paths.map(strokeOf));
  const numbers = numberColors(colors.flatMap((color) => color ?? []));
  for (const [index, path] of paths.entries()) {
    // Who cuts by the file can leave out the layer with hidden edges and the like.
    const isDashed = path.hasAttribute('stroke-dasharray');
    for (const entity of readPath(path.getAttribute('d') ?? '')) {
      const color = numbers.get(colors[index] ?? '');
      if (isDashed) writer.entity('HIDDEN', entity, 'DASHED', color);
      else writer.entity('0', entity, undefined, color);
    }
  }
  if (writer.entities.length === 0) {
    const message = 'The drawing has no lines.';
    return createKernelError([{ message, code: 'RUNTIME', type: 'runtime', severity: 'error' }]);
  }
  const bytes = new TextEncoder().encode(writer.text(MILLIMETRES, true));
  return createKernelSuccess([createExportFile('dxf', 'drawing.dxf', bytes)]);
}

/** What has no colour of its own is drawn in that of the window's text. */
function strokeOf(path: Element): string | undefined {
  const stroke = path.getAttribute('stroke') ?? 'currentColor';
  return stroke === 'currentColor' ? undefined : normalizeColor(stroke).color;
}
