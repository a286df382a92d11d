/*
 * Checks which pictures are taken out of a tool's result and what is left of it to be shown as
 * data.
 */
import { expect, test } from 'vitest';
import { picturesIn } from './call-pictures.tsx';

const stored = { path: 'attachments/a.webp', mimeType: 'image/webp', byteLength: 9 };
const inline = { dataUrl: 'data:image/png;base64,AAAA', mimeType: 'image/png' };
const block = { type: 'file-ref', ...stored };
const path = '/home/ada/.codex/generated_images/1/lid.png';

// The same block in the content and in the call must count once. A path in a text is found, yet
// the text stays whole.
test.each([
  ['a screenshot', { success: true, images: [stored] }, undefined, [stored], { success: true }],
  ['one that wasn’t stored', { images: [inline] }, undefined, [{ dataUrl: inline.dataUrl }]],
  [
    'another agent’s picture, told twice',
    [{ type: 'text', text: 'Here.' }, block],
    { content: [{ type: 'content', content: block }] },
    [block],
    [{ type: 'text', text: 'Here.' }],
  ],
  ['a path alone', `Saved as ${path}.`, undefined, [{ path }], `Saved as ${path}.`],
  ['a file of the project', { path: 'a.png', size: 3 }, undefined, [], { path: 'a.png', size: 3 }],
])('finds %s', (_, content, call, pictures, rest?) => {
  // Rows without a rest expect undefined: once its one picture is taken out, nothing remains of
  // that result.
  const result = { content, ...(call && { call }) } as Parameters<typeof picturesIn>[0];
  expect(picturesIn(result)).toEqual({ pictures, rest });
});
