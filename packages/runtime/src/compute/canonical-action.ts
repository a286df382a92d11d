import { canonicalJson, sha256Hex, type ContentDigest } from '@zorlen/core';
import type { ActionDigest, ActionInput, CanonicalAction } from '../contracts/compute.ts';
import { actionDigest, contentDigest, sceneDigest } from './digests.ts';

/** The action with exactly the members that name it. Throws for one that could be mistaken for another. */
export function actionValue(action: CanonicalAction): CanonicalAction {
  const { schemaVersion, namespace, producer, operation, codec } = action;
  if (schemaVersion !== 1) throw new TypeError('action.schemaVersion must be 1.');
  validateIdentityPart(namespace, 'action.namespace');
  validateIdentityPart(producer.id, 'action.producer.id');
  validateIdentityPart(producer.version, 'action.producer.version');
  validateIdentityPart(operation, 'action.operation');
  validateIdentityPart(codec.id, 'action.codec.id');
  validateIdentityPart(codec.version, 'action.codec.version');
  return {
    schemaVersion,
    namespace,
    producer: {
      id: producer.id,
      version: producer.version,
      implementationAssets: producer.implementationAssets.map((value, index) =>
        contentDigest({ value, name: `action.producer.implementationAssets[${index}]` }),
      ),
    },
    operation,
    inputs: action.inputs.map(inputValue),
    arguments: action.arguments,
    environment: action.environment,
    codec: { id: codec.id, version: codec.version },
  };
}

function inputValue({ kind, role, digest: value }: ActionInput, index: number): ActionInput {
  const label = `action.inputs[${index}]`;
  validateIdentityPart(role, `${label}.role`);
  const digest = { value, name: `${label}.digest` };
  switch (kind) {
    case 'content':
      return { kind, role, digest: contentDigest(digest) };
    case 'action':
      return { kind, role, digest: actionDigest(digest) };
    case 'scene':
      return { kind, role, digest: sceneDigest(digest) };
    default:
      throw new TypeError(`${label}.kind is invalid.`);
  }
}

const MAX_IDENTITY_CHARACTERS = 256; // names and versions; whatever is longer belongs to the arguments

export function validateIdentityPart(value: unknown, label: string): string {
  if (typeof value === 'string' && value !== '' && value.length <= MAX_IDENTITY_CHARACTERS) {
    return value;
  }
  throw new TypeError(`${label} must be a text of 1 to ${MAX_IDENTITY_CHARACTERS} characters.`);
}

/** Equal actions have equal texts, and parsing the text gives the action back. */
export function canonicalizeComputeAction(action: CanonicalAction): string {
  return canonicalJson(actionValue(action));
}

export function digestAction({ action }: { readonly action: CanonicalAction }): ActionDigest {
  const text = canonicalizeComputeAction(action);
  return `action-sha256:${sha256Hex(new TextEncoder().encode(text))}`;
}

/** Names a part of results by nothing but its content, so that all results share it. */
export function contentAction(digest: ContentDigest): CanonicalAction {
  return {
    schemaVersion: 1,
    namespace: 'zorlen.compute',
    producer: { id: 'content', version: '1', implementationAssets: [] },
    operation: 'content',
    inputs: [{ kind: 'content', role: 'content', digest }],
    arguments: null,
    environment: null,
    codec: { id: 'bytes', version: '1' },
  };
}

/** What a part of results is stored under. */
export function leafActionOf(digest: ContentDigest): ActionDigest {
  return digestAction({ action: contentAction(digest) });
}
