/*
 * Guards the schema documents of the parameter dialect in two independent ways. `validateSchema`
 * stops at the first fault in the header members, then gathers everything that `checkSchema` finds
 * into one error. `refuseAuthoredClaims` walks the document and stops at the first forbidden
 * keyword.
 */
import { escapeSegment, type JsonObject, type PlainRecord } from '@zorlen/core';
import { checkSchema, roleOfMember, type SchemaRole } from '@zorlen/json-schema';
import type { ParameterDiagnostic } from '@zorlen/types';
import { ParameterAdmissionError, refuse } from './admission-error.ts';
import { pinnedSchema, unitsExtension } from './dialect.ts';

/** Checks one document of the parameter dialect; it may import the others. */
export function validateSchema(
  schema: JsonObject,
  resources: Readonly<Record<string, JsonObject>>,
  resource: string,
): void {
  const { $schema, $uses } = schema;
  if ($schema !== pinnedSchema) {
    const message = `expected pinned schema ${pinnedSchema}`;
    refuse('INVALID_SCHEMA', message, { resource, pointer: '/$schema' });
  }
  const { declared, offered } = unitsExtension;
  // The offered name is refused even where the declared one stands beside it.
  if (!Array.isArray($uses) || !$uses.includes(declared) || $uses.includes(offered)) {
    const message = `expected public ${declared} activation`;
    refuse('INVALID_SCHEMA', message, { resource, pointer: '/$uses' });
  }
  // The declared name is known to be in the list here, so this catches additional ones; repeating
  // it does no harm.
  if ($uses.some((extension) => extension !== declared)) {
    const message = 'unsupported required schema extension';
    refuse('INVALID_SCHEMA', message, { resource, pointer: '/$uses' });
  }
  const [first, ...others] = checkSchema(schema, resources).map(
    ({ code, message, path }): ParameterDiagnostic => ({
      code,
      message,
      resource,
      pointer: path.slice(1),
    }),
  );
  // Throws all findings together, so that an author sees them in one go.
  if (first) throw new ParameterAdmissionError([first, ...others]);
}

/** Quantities are declared as bindings; in a schema nobody would read them. */
export function refuseAuthoredClaims(schema: JsonObject, resource: string): void {
  // A stack of open nodes replaces recursion, so deep nesting can't exhaust the call stack. The
  // node pushed last is visited first.
  const open: Step[] = [{ node: schema, pointer: '', role: 'schema' }];
  for (let step = open.pop(); step !== undefined; step = open.pop()) {
    const { node, pointer, role } = step;
    for (const [key, member] of Object.entries(node)) {
      const place = `${pointer}/${escapeSegment(key)}`;
      // Keys count as keywords only in a node whose role is `schema`; elsewhere the same name
      // passes.
      if (role === 'schema' && /^x-(?:qiv|ogc)-/.test(key)) {
        const message = `${key} is an authored JSON Schema claim; declare it in bindings or admit the authored schema through the JSON Schema adapter`;
        refuse('INVALID_ANNOTATION', message, { resource, pointer: place });
      }
      const memberRole = roleOfMember(role, key, member);
      // Nothing below data is visited, so values may hold such names freely.
      if (memberRole === 'data' || typeof member !== 'object' || member === null) continue;
      // Lists are walked like objects, with their indexes as pointer segments, as in "/allOf/0".
      open.push({ node: member as PlainRecord, pointer: place, role: memberRole });
    }
  }
}

interface Step {
  readonly node: PlainRecord;
  readonly pointer: string;
  readonly role: SchemaRole;
}
