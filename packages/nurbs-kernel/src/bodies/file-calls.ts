/*
 * Moves bodies and curves between the kernel's id tables and bytes. Writing looks the ids up and
 * hands the objects to the encoders; reading decodes first and then adds what came out under ids
 * of this kernel. Single bodies go through the `MemoryFiles` given, while part bytes pass straight
 * to and from the caller.
 */
import type { BrepId, CurveId, Rgb } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput } from '../runtime/failures.ts';
import type { MemoryFiles } from '../runtime/files.ts';
import { Body } from './body.ts';
import { decodeBody, decodeParts, encodeBody, encodeParts } from './files.ts';

/** Bodies and parts in the kernel's own format. */
export interface FileCalls {
  brep_write_to_file(brep: BrepId, file: string, ascii: boolean): void;
  read_brep_from_file(file: string, options?: null, check?: boolean): BrepId;
  part_bytes(items: readonly PartItem[], ascii: boolean): Uint8Array;
  part_items(bytes: Uint8Array): readonly PartItem[];
}

/** An entry of a part file: a body or a curve. */
export type PartItem = readonly [
  body: BrepId | null,
  curve: CurveId | null,
  name: string | null,
  color: Rgb | null,
  /** Which wire an edge belongs to; −1 for a body or a free edge. */
  wire: number,
  folds: readonly number[] | null,
];

export function fileCalls({ oc, bodies, curves }: Kernel, files: MemoryFiles): FileCalls {
  return {
    brep_write_to_file: (id, file, ascii) =>
      files.writeFile(file, encodeBody(oc, bodies.get(id), ascii)),
    read_brep_from_file: (file) => bodies.add(decodeBody(oc, files.readFile(file))),
    part_bytes(items, ascii) {
      const entries = items.map(([body, curve, name, color, wire, folds]) => {
        if (body === null && curve === null) throw invalidInput('an item has no body and no curve');
        // The body wins where an item has both ids. The throw above makes sure that `curve` is set
        // whenever it is read here.
        const shape = body === null ? curves.get(curve!) : bodies.get(body);
        return { shape, name, color, wire, folds };
      });
      return encodeParts(oc, entries, ascii);
    },
    // Decoding ends before the first `add`, so a damaged file leaves none of its items in the
    // tables.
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
