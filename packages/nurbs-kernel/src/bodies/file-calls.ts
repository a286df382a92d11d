import type { BodyCalls, MemoryFiles } from '../contract.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput } from '../runtime/failures.ts';
import { Body } from './body.ts';
import { decodeBody, decodeParts, encodeBody, encodeParts } from './files.ts';

export type FileCalls = Pick<
  BodyCalls,
  'brep_write_to_file' | 'read_brep_from_file' | 'part_bytes' | 'part_items'
>;

export function fileCalls({ oc, bodies, curves }: Kernel, files: MemoryFiles): FileCalls {
  return {
    brep_write_to_file: (id, file, ascii) =>
      files.writeFile(file, encodeBody(oc, bodies.get(id), ascii)),
    read_brep_from_file: (file) => bodies.add(decodeBody(oc, files.readFile(file))),
    part_bytes(items, ascii) {
      const entries = items.map(([body, curve, name, color, wire, folds]) => {
        if (body === null && curve === null) throw invalidInput('an item has no body and no curve');
        const shape = body === null ? curves.get(curve!) : bodies.get(body);
        return { shape, name, color, wire, folds };
      });
      return encodeParts(oc, entries, ascii);
    },
    part_items: (bytes) =>
      decodeParts(oc, bytes).map(({ shape, name, color, wire, folds }) => [
        shape instanceof Body ? bodies.add(shape) : null,
        shape instanceof Body ? null : curves.add(shape),
        name,
        color && [color[0]!, color[1]!, color[2]!],
        wire,
        folds,
      ]),
  };
}
