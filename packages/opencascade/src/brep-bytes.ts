import type { TopoDS_Shape } from 'replicad-opencascadejs';
import type { Bindings, OpenCascadeInstance } from './instance.ts';

/** A shape as binary B-rep without its mesh, or nothing when it can't be written. */
export function writeBrep(oc: OpenCascadeInstance, shape: TopoDS_Shape): Uint8Array | undefined {
  const { BinTools_FormatVersion_CURRENT: version } = oc.BinTools_FormatVersion;
  using range = new oc.Message_ProgressRange();
  return withScratchFile(oc, (path) =>
    oc.BinTools.Write(shape, path, false, false, version, range) ? oc.FS.readFile(path) : undefined,
  );
}

/** The shape in binary B-rep, or nothing when the bytes hold none. The caller owns it. */
export function readBrep(oc: OpenCascadeInstance, bytes: Uint8Array): TopoDS_Shape | undefined {
  using range = new oc.Message_ProgressRange();
  const shape = new oc.TopoDS_Shape();
  const isRead = withScratchFile(oc, (path) => {
    oc.FS.writeFile(path, bytes);
    try {
      return oc.BinTools.Read(shape, path, range) && !shape.IsNull();
    } catch {
      return false; // whatever is wrong with the bytes
    }
  });
  if (isRead) return shape;
  shape.delete();
  return undefined;
}

let scratchFileCount = 0;

/** Lends a path in the instance's in-memory files, and removes afterwards what was written there. */
export function withScratchFile<Result>(
  { FS }: Pick<Bindings, 'FS'>,
  use: (path: string) => Result,
): Result {
  scratchFileCount += 1;
  const path = `/tmp/qiv_${scratchFileCount}`;
  FS.writeFile(path, ''); // so that there is a file to remove, whatever happens
  try {
    return use(path);
  } finally {
    FS.unlink(path);
  }
}
