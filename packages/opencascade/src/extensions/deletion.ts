import type { Bindings } from '../instance.ts';

// In some builds, deleting an object of most classes does nothing: its memory isn't freed, nor are the solids that
// it holds. A model with 30 cuts then costs 8 MB each time it is built, until the memory is full. So `delete` does
// itself what it should for the classes that are made most: points and the like, shapes, and what builds shapes.

interface Handle {
  delete(): void;
  [Symbol.dispose](): void;
}

/** What deleting an object of one class takes, before the bindings forget it and afterwards. */
interface Deletion {
  empty?(object: Handle): void;
  free(address: number): void;
}

/** Makes `delete` free memory in a build where it doesn't. */
export function mendDeletion(oc: Bindings, { exports }: WebAssembly.Instance): void {
  const addressOf = createAddressReader(new oc.gp_Trsf());
  const { ___libc_free: free } = oc as { ___libc_free?: Deletion['free'] };
  const functions = Object.values<unknown>(exports).find(isFunctionTable);
  if (makesRoom(oc, addressOf) || !free || !functions) return;

  const destroy = createVirtualDestructor(oc, functions);
  const findDeletion = createDeletions(oc, { free, destroy });
  const deletions = new WeakMap<object, Deletion | undefined>();
  const handles = Object.getPrototypeOf(oc.TopoDS_Shape.prototype) as Handle;
  const { delete: forget } = handles;
  handles.delete = function (this: Handle) {
    const address = addressOf(this);
    const deletion =
      address && deletions.getOrInsertComputed(this.constructor, () => findDeletion(this));
    if (deletion) deletion.empty?.(this);
    forget.call(this); // throws for an object that was deleted before
    if (deletion) deletion.free(address);
  };
  handles[Symbol.dispose] = handles.delete;
}

type AddressReader = (handle: Handle) => number | undefined;

/** The bindings keep an object's address and its number of handles in a record, under names of their build. */
function createAddressReader(handle: Handle): AddressReader {
  type Memo = Record<string, unknown> & { readonly count?: { readonly value: number } };
  const [key = ''] = Reflect.ownKeys(handle) as string[];
  const memoOf = (handle: Handle) => (handle as unknown as Record<string, Memo>)[key]!;
  const memo = memoOf(handle);
  const addressKey = Object.keys(memo).find((name) => typeof memo[name] === 'number') ?? '';
  return (handle) => {
    const { [addressKey]: address, count } = memoOf(handle);
    return count?.value === 1 ? (address as number | undefined) : undefined;
  };
}

/** Whether new objects lie where deleted ones were. */
function makesRoom(oc: Bindings, addressOf: AddressReader): boolean {
  const addresses = Array.from({ length: 2000 }, () => {
    using object = new oc.gp_Trsf();
    return addressOf(object);
  });
  return new Set(addresses).size < addresses.length;
}

/** Tells by an object's class how it is freed, if that is known here. */
function createDeletions(
  oc: Bindings,
  { free, destroy }: { readonly free: Deletion['free']; readonly destroy: Deletion['free'] },
): (object: Handle) => Deletion | undefined {
  // The functions are taken as they are now: kernels may let them fail once an operation was stopped.
  const { Nullify } = oc.TopoDS_Shape.prototype;
  const { Clear } = oc.TopLoc_Location.prototype;
  const { Init } = oc.TopExp_Explorer.prototype;
  const nothing = new oc.TopoDS_Shape();
  const { TopAbs_FACE } = oc.TopAbs_ShapeEnum;

  return (object) => {
    if (object instanceof oc.BRepBuilderAPI_Command) return { free: destroy };
    if (object instanceof oc.TopoDS_Shape) return { free, empty: (shape) => Nullify.call(shape) };
    if (object instanceof oc.TopLoc_Location) return { free, empty: (place) => Clear.call(place) };
    if (object instanceof oc.TopExp_Explorer) {
      return { free, empty: (explorer) => Init.call(explorer, nothing, TopAbs_FACE) };
    }
    // Points, directions, transformations and boxes hold nothing but numbers, and what joins outlines little else.
    return /^(?:gp|Bnd|Geom2dAPI)_/.test(object.constructor.name) ? { free } : undefined;
  };
}

interface FunctionTable {
  get(index: number): (address: number) => void;
}

function isFunctionTable(exported: unknown): exported is FunctionTable {
  return Object.prototype.toString.call(exported) === '[object WebAssembly.Table]';
}

/** An object with virtual functions begins with the address of their list: the second one destroys and frees it. */
function createVirtualDestructor(
  { wasmMemory }: Bindings,
  functions: FunctionTable,
): Deletion['free'] {
  const readAddress = (at: number) => new DataView(wasmMemory.buffer).getUint32(at, true);
  return (address) => functions.get(readAddress(readAddress(address) + 4))(address);
}
