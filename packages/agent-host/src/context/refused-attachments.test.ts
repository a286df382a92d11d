/*
 * Checks what a model's refusals teach `ModelRefusals` to leave out. Each test passes `learn` a
 * failure and the same history, then reads the state back through `seesPictures` and `has`. The
 * state builds up from call to call, so the order of the calls matters.
 */
import { expect, test } from 'vitest';
import type { ProviderMessage } from '../contract/messages.ts';
import { RefusedAttachments } from './refused-attachments.ts';

/**
 * The id has to be one hex digit: repeated 64 times, it gives a path that `isAttachmentPath`
 * accepts.
 */
const picture = (id: string): ProviderMessage => {
  const path = `attachments/${id.repeat(64)}.png`;
  return { id, role: 'user', content: [{ type: 'file-ref', path, mimeType: 'image/png' }] };
};
/**
 * With no `stopReason` of "error", this answer counts as proof that picture a was taken, so blame
 * falls on b first.
 */
const answer: ProviderMessage = { id: 'answer', role: 'assistant', content: [] };
const history = [picture('a'), answer, picture('b')];

test.each([
  ['image input is not supported - hint: you may need to provide the mmproj', false],
  ['No endpoints found that support image input', false],
  ['m is not a multimodal model', false],
  ['At most 0 image(s) may be provided in one prompt.', false],
  ['Invalid content type. image_url is only supported by certain models.', false],
  ['unknown variant `image_url`, expected `text`', false],
  ['You uploaded an unsupported image. Use one of these formats: png, jpeg', true],
  ['Failed to load image or audio file', true],
])('%s', (message, seesPictures) => {
  const model = new RefusedAttachments().of({ baseUrl: 'http://localhost', id: 'm' });
  const forget = model.learn({ code: 'C', message, status: 400 }, history)!;
  expect(model.seesPictures).toBe(seesPictures);
  expect(['a', 'b'].filter((id) => model.has(id))).toEqual(seesPictures ? ['b'] : []);
  forget();
  expect([model.seesPictures, model.has('b')]).toEqual([true, false]);
});

test('pictures that another model has taken are left out next, and then nothing more', () => {
  const refusals = new RefusedAttachments();
  const model = refusals.of({ baseUrl: 'http://localhost', id: 'm' });
  // Status 500 isn't among `requestRefusals`, so only the word "image" ties this failure to a
  // file.
  const learn = () => model.learn({ code: 'C', message: 'Bad image', status: 500 }, history);
  const learnt = [1, 2, 3].map(() => [learn() !== undefined, model.has('a')]);
  // First b goes, being unanswered, then a, and the third call finds no picture left to blame.
  expect(learnt).toEqual([
    [true, false],
    [true, true],
    [false, true],
  ]);
  expect(refusals.of({ baseUrl: 'http://localhost', id: 'other' }).has('b')).toBe(false);
});
