/*
 * Runs drawings through `drawingFile` and compares the decoded bytes with the expected text. A
 * pair whose second part is undefined must come out unchanged.
 */
import { expect, test } from 'vitest';
import { drawingFile } from './drawing-file.ts';

// The numbers follow from each tag: a `viewBox` 122 wide gives 122mm, and 800 pixels at a scale of
// 25 give 32mm. The schematic has a scale as well but keeps its pixels. Colour words outside a tag
// stay as they are, and so does a colour whose opacity is already set beside it.
test.for([
  [
    '<svg viewBox="-61 -31 122 62.5"><path stroke-width="1"/></svg>',
    '<svg width="122mm" height="62.5mm" viewBox="-61 -31 122 62.5"><path stroke-width="1"/></svg>',
  ],
  ['<svg width="1200" height="600" viewBox="0 0 1200 600"/>', undefined],
  ['<svg/>', undefined],
  [
    '<svg data-real-to-screen-transform="matrix(25,0,0,-25,400,300)" viewBox="0 0 800 600" width="800" height="600"/>',
    '<svg data-real-to-screen-transform="matrix(25,0,0,-25,400,300)" viewBox="0 0 800 600" width="32mm" height="24mm"/>',
  ],
  [
    '<svg class="tscircuit-schematic" width="1200" height="600" data-real-to-screen-transform="matrix(335.1,0,0,-335.1,301,300)"/>',
    undefined,
  ],
  [
    '<svg><path stroke-width="1.5" vector-effect="non-scaling-stroke"/></svg>',
    '<svg><path stroke-width="0.1"/></svg>',
  ],
  [
    '<svg><path fill="transparent" stroke="rgba(0, 9, 255, 0.6)"/>fill="transparent"</svg>',
    '<svg><path fill="none" stroke="rgb(0, 9, 255)" stroke-opacity="0.6"/>fill="transparent"</svg>',
  ],
  ['<svg><path fill="rgba(0, 9, 255, 0.6)" fill-opacity="0.5"/></svg>', undefined],
])('other programs measure and paint a saved drawing as it was designed: %s', ([svg, sized]) => {
  expect(new TextDecoder().decode(drawingFile(svg!).bytes)).toBe(sized ?? svg);
});
