/*
 * Checks how an action gets its digest and which actions are refused one. The first test covers
 * the order of keys, surplus members and the sign of zero. A table then spoils one member at a
 * time and expects the message to name it, and the last test turns to content digests by
 * themselves.
 */
import { expect, test } from 'vitest';
import type { ActionInput, CanonicalAction } from '../contracts/compute.ts';
import { actionValue, canonicalizeComputeAction, digestAction } from './canonical-action.ts';
import { contentDigest } from './digests.ts';
import { actionOf } from './fixtures/computations.ts';

const content = `sha256:${'0'.repeat(64)}` as const;

test('equal actions have one name, and their text gives them back', () => {
  const action = actionOf(
    { b: -0, a: [1] },
    { inputs: [{ kind: 'content', role: 'source', digest: content }] },
  );
  // Neither the surplus member nor the other order of keys may change the digest: actionValue
  // copies named members only.
  const same = { ...action, extra: 'ignored', arguments: { a: [1], b: -0 } };
  expect(digestAction({ action: same })).toBe(digestAction({ action }));
  expect(JSON.parse(canonicalizeComputeAction(action))).toStrictEqual(action);
  // The sign of zero has to survive in the text, or these two actions would share a cached result.
  expect(digestAction({ action: actionOf({ a: [1], b: 0 }) })).not.toBe(
    digestAction({ action: actionOf({ a: [1], b: -0 }) }),
  );
});

const input = (change: object): Partial<CanonicalAction> => {
  const sound: ActionInput = { kind: 'content', role: 'source', digest: content };
  // The changed input comes third, so a message must say inputs[2]. A change of kind alone keeps
  // the content digest, whose prefix is then the wrong one.
  return { inputs: [sound, sound, { ...sound, ...change } as ActionInput] };
};
for (const [message, change] of [
  ['action.schemaVersion must be 1.', { schemaVersion: 2 as 1 }],
  ['action.namespace must be a text', { namespace: '' }],
  [
    'action.producer.version must be a text',
    { producer: { id: 'a', version: 'v'.repeat(257), implementationAssets: [] } },
  ],
  [
    'action.producer.implementationAssets[1] must be "sha256:"',
    { producer: { id: 'a', version: '1', implementationAssets: [content, 'sha256:0'] } },
  ],
  ['action.inputs[2].kind is invalid.', input({ kind: 'file' })],
  ['action.inputs[2].role must be', input({ role: '' })],
  ['action.inputs[2].digest must be "action-sha256:"', input({ kind: 'action' })],
  ['action.inputs[2].digest must be "scene-sha256:"', input({ kind: 'scene' })],
] satisfies [string, Partial<CanonicalAction>][]) {
  test(`an action is refused: ${message}`, () => {
    // A string given to toThrow may stand anywhere in the message, so the table holds only
    // beginnings.
    expect(() => actionValue(actionOf('box', change))).toThrow(message);
  });
}

test('a content digest is told from other texts', () => {
  expect(contentDigest({ value: content })).toBe(content);
  // Upper case spoils the prefix, one more digit makes 65, and 7 is no text.
  for (const value of [content.toUpperCase(), `${content}0`, 7]) {
    expect(() => contentDigest({ value, name: 'asset' })).toThrow('asset must be');
  }
});
