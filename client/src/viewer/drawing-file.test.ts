import { expect, test } from 'vitest';
import { drawingFile } from './drawing-file.ts';

test.for([
  [
    '<svg viewBox="-61 -31 122 62.5"><path stroke-width="1"/></svg>',
    '<svg width="122mm" height="62.5mm" viewBox="-61 -31 122 62.5"><path stroke-width="1"/></svg>',
  ],
  ['<svg width="1200" height="600" viewBox="0 0 1200 600"/>', undefined],
  ['<svg/>', undefined],
  [
    '<svg><path stroke-width="1.5" vector-effect="non-scaling-stroke"/></svg>',
    '<svg><path stroke-width="0.1"/></svg>',
  ],
])('a saved drawing measures what was designed, unless it has a size: %s', ([svg, sized]) => {
  expect(new TextDecoder().decode(drawingFile(svg!).bytes)).toBe(sized ?? svg);
});
