import { describeOcException, type OpenCascadeInstance } from '@zorlen/opencascade';

const memoryFailures = /^(?:Standard_OutOfMemory|std::bad_alloc)/;
const valueFailures = /^Standard_(?:OutOfRange|DomainError)/;

/** The kind and the text of a native exception, or null where it can't be read. */
export function describeException(
  oc: OpenCascadeInstance,
  thrown: unknown,
): readonly [kind: 'memory' | 'value' | 'runtime', text: string] | null {
  if (!(thrown instanceof WebAssembly.Exception)) return null;
  try {
    const [type, message] = oc.getExceptionMessage(thrown);
    const text = describeOcException(type, message);
    if (memoryFailures.test(type)) return ['memory', text];
    return [valueFailures.test(type) ? 'value' : 'runtime', text];
  } catch {
    return null;
  }
}
