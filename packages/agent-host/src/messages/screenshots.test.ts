/*
 * Checks the round trip of a screenshot result: storing moves its pictures into files, restoring
 * brings the same message back, and the model's content carries the bytes. An in-memory map plays
 * the files of the chat. The other cases are a read that fails, which drops the picture, and a
 * write that fails, which leaves it inline.
 */
import { expect, test, vi } from 'vitest';
import type { ToolOutputMessage } from '../contract/messages.ts';
import {
  restoreScreenshotImages,
  screenshotContent,
  storeScreenshotImages,
} from './screenshots.ts';

const png = Buffer.from('89504e470d0a1a0a0000000d4948445200000001000000010806000000', 'hex');
const dataUrl = `data:image/png;base64,${png.toString('base64')}`;
const shots: ToolOutputMessage = {
  id: 'shots',
  role: 'tool-output',
  toolCallId: 'call',
  toolName: 'screenshot',
  content: {
    images: [
      { view: 'top', dataUrl },
      { view: 'front', dataUrl },
    ],
    message: 'Two.',
  },
};

test('pictures stand in the chat by their names and reach the model with their bytes', async () => {
  const files = new Map<string, Uint8Array>();
  const stored = await storeScreenshotImages(shots, async (path, bytes) => {
    files.set(path, bytes);
  });
  expect(files.size).toBe(1); // the same picture is one file
  expect(JSON.stringify(stored)).not.toContain('base64');

  const absent: string[] = [];
  const read = async (path: string) => files.get(path)!;
  expect(await restoreScreenshotImages(stored, read, absent)).toEqual(shots);
  expect(screenshotContent(shots.content)).toMatchObject([
    { text: expect.stringMatching(/^Captured 2 screenshot\(s\)\. Two\. You are now/) },
    { type: 'image', mimeType: 'image/png', data: png.toString('base64') },
    { type: 'image' },
  ]);

  const lost = await restoreScreenshotImages(stored, () => Promise.reject(new Error()), absent);
  expect(lost.content).toEqual({ images: [], message: 'Two.' });
  // Both pictures share one path, and each failed read adds it, so the list is compared as a set.
  expect(new Set(absent)).toEqual(new Set(files.keys()));
});

test('a picture that can’t be written stays in the chat', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const stored = await storeScreenshotImages(shots, () => Promise.reject(new Error('full')));
  expect(stored).toEqual(shots);
  // Each picture is written on its own, so two equal pictures that fail give two warnings.
  expect(warn).toHaveBeenCalledTimes(2);
  warn.mockRestore();
});
