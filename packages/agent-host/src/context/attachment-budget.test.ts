/*
 * Checks which attachments give way and what stands in their place. The table runs the bare
 * planner on made-up sizes; the second test takes a stored history through `planOmissions` and
 * `omitAttachments`, with file references and with screenshots.
 */
import { expect, test } from 'vitest';
import type { ProviderMessage } from '../contract/messages.ts';
import { omitAttachments, planAttachmentEvictions, planOmissions } from './attachment-budget.ts';

const document = (size: number) => ({ size, image: false });
const image = { size: 1, image: true };

test.each([
  ['nothing as long as all fits', [document(60), document(40)], []],
  ['the oldest, down to where there is room again', Array(11).fill(document(10)), [0, 1, 2, 3]],
  [
    'one that is larger than all room, though it is the newest',
    [document(10), document(101)],
    [0, 1],
  ],
  [
    'the oldest images when there are too many',
    [document(1), image, image, image, image, image],
    [1, 2],
  ],
])('%s gives way', (_, measures, evicted) => {
  // Evictions go down to three quarters: 75 characters or 3 images. Eleven documents of 10 make
  // 110, so four leave and 70 remain. Five images exceed 4, so two leave, while the older document
  // stays.
  const bounds = { budget: 100, imageLimit: 4 };
  expect([...planAttachmentEvictions(measures, bounds)]).toEqual(evicted);
});

test('attachments of a stored history give way where they stand', () => {
  const path = (letter: string) => `attachments/${letter.repeat(64)}.png`;
  const history: ProviderMessage[] = [
    {
      id: 'photos',
      role: 'user',
      content: [
        { type: 'text', text: 'Look' },
        {
          type: 'file-ref',
          path: path('a'),
          mimeType: 'image/png',
          byteLength: 30,
          filename: 'a.png',
        },
        { type: 'file-ref', path: path('b'), mimeType: 'image/png', byteLength: 30 },
      ],
    },
    {
      id: 'shots',
      role: 'tool-output',
      toolCallId: 'call',
      toolName: 'screenshot',
      content: { images: [{ view: 'top', path: path('c'), byteLength: 30 }, { view: 'front' }] },
    },
  ];
  // 30 bytes are 40 characters of base64, so the three files make 120. Without the first, 80 are
  // left, which is below the floor of 82.5. The image that has no path isn't measured.
  const omissions = planOmissions(history, { budget: 110 });
  expect([...omissions.keys()]).toEqual(['photos']);
  expect(omitAttachments(history[0]!, omissions.get('photos')!).content).toMatchObject([
    { text: 'Look' },
    { type: 'text', text: expect.stringContaining('a.png') },
    { type: 'file-ref' },
  ]);
  const all = { blocks: new Set<number>(), images: new Set([0]) };
  expect(omitAttachments(history[1]!, all).content).toEqual({
    images: [{ view: 'front' }],
    message: expect.stringContaining('A screenshot was left out'),
  });
});
