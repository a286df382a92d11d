import { isPlainRecord, memberAt, parsePointer, type PlainRecord } from '@zorlen/core';
import { ProjectionError } from './projection-error.ts';

/** The first schema that is no reference: the node itself, or what its chain of references leads to. */
export function resolveLocalSchema(root: PlainRecord, node: PlainRecord): PlainRecord {
  const passed = new Set<PlainRecord>();
  let current = node;
  while (typeof current.$ref === 'string') {
    const reference = current.$ref;
    if (passed.has(current)) {
      throw new ProjectionError('CYCLIC_REFERENCE', reference, 'local reference cycle');
    }
    passed.add(current);
    const target = resolveReference(root, reference);
    if (!isPlainRecord(target)) {
      const message = 'target is not an object schema';
      throw new ProjectionError('NON_SCHEMA_REFERENCE', reference, message);
    }
    current = target;
  }
  return current;
}

/** What a reference within the document names: "#" is the document, "#/definitions/Hole" a part of it. */
export function resolveReference(root: PlainRecord, reference: string): unknown {
  const segments = parsePointer(decodedFragment(reference));
  if (segments === undefined) {
    throw new ProjectionError('INVALID_REFERENCE', reference, 'invalid JSON Pointer escape');
  }
  const target = segments.reduce<unknown>(memberAt, root);
  if (target === undefined) {
    throw new ProjectionError('UNRESOLVED_REFERENCE', reference, 'target does not exist');
  }
  return target;
}

function decodedFragment(reference: string): string {
  if (reference !== '#' && !reference.startsWith('#/')) {
    // References to other documents, and to anchors by name, aren't followed.
    throw new ProjectionError('UNRESOLVED_REFERENCE', reference, 'target does not exist');
  }
  try {
    return decodeURIComponent(reference.slice(1));
  } catch {
    throw new ProjectionError('INVALID_REFERENCE', reference, 'invalid percent encoding');
  }
}
