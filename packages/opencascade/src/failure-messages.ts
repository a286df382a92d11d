/**
 * What failures mean for a model, by the beginning of their message or of their type's name. Messages say more than
 * types, and mostly begin with the class that failed.
 */
const ocExceptionDescriptions: readonly (readonly [prefix: string, description: string])[] = [
  [
    'BRep_API: command not done',
    'The operation has no result, for example because a size is zero, a fillet is larger than its faces allow, or two points coincide',
  ],
  ['BRep', 'The operation cannot take these shapes or sizes'],
  ['gp_', 'A direction, an axis or a circle cannot have these values'],
  ['Geom', 'A curve or a surface cannot have these values'],
  ['NCollection_', 'An index lies outside of its list'],
  ['TopoDS', 'The shape is of another kind than the operation needs'],
  ['StdFail_NotDone', 'The operation has no result'],
  ['Standard_ConstructionError', 'The geometry cannot be built from these values'],
  ['Standard_DomainError', 'A size or another value is zero or too small'],
  ['Standard_NullObject', 'A shape is empty'],
  ['Standard_NoSuchObject', 'The shape has no such part'],
  ['Standard_OutOfRange', 'An index lies outside of its list'],
  ['Standard_OutOfMemory', 'The model needs more memory than there is'],
  ['Standard_NotImplemented', 'OpenCascade cannot do this'],
];

/** The text under which a failure is reported, of which either part may be empty. */
export function formatOcExceptionMessage(typeName: string, rawMessage: string): string {
  return `KernelError: ${describeOcException(typeName, rawMessage)}`;
}

/** What the failure means, followed by its own words. */
export function describeOcException(typeName: string, rawMessage: string): string {
  const texts = [rawMessage, typeName].filter((text) => text !== '');
  for (const text of texts) {
    const known = ocExceptionDescriptions.find(([prefix]) => text.startsWith(prefix));
    if (known) return `${known[1]} (${text})`;
  }
  return texts.toReversed().join(': ') || 'Unknown kernel error';
}
