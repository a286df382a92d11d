import type { Position } from '../language/syntax.ts';
import type { Shape } from './shapes.ts';

/** One call of a module that the model defines, with the geometry that comes from it. */
export interface Owner {
  readonly name: string;
  readonly at: Position;
  readonly parent: Owner | undefined;
  readonly children: readonly Owner[];
  /** The call's name among all others. It stays the same in later renders, as far as the model keeps its order. */
  readonly key: string;
}

const MOST_OWNERS = 500; // a longer list of parts helps nobody, and each part costs a draw call

interface Call {
  readonly name: string;
  readonly at: Position;
  readonly shapes: Shape[];
  calls: Call[];
  hasOwnGeometry: boolean;
}

/**
 * Finds the module calls that are parts of the model. A module that does no more than call another one is the same part
 * as that one. Where there are too many, only the outer ones count.
 */
export function findOwners(root: Shape): ReadonlyMap<Shape, Owner> {
  const top: Call = { name: '', at: 0, shapes: [], calls: [], hasOwnGeometry: false };
  collectCalls(root, top);
  for (const call of top.calls) joinWithSoleCall(call);
  const depth = deepestLevel(top.calls);
  const owners = new Map<Shape, Owner>();
  addOwners(top.calls, undefined, depth, owners);
  return owners;
}

function collectCalls(shape: Shape, into: Call): void {
  if (shape.dimension === undefined) return;
  switch (shape.kind) {
    case 'made': // what it is made from can't be told apart in it
      into.hasOwnGeometry = true;
      return;
    case 'placed':
    case 'colored':
      collectCalls(shape.child, into);
      return;
    case 'module': {
      const { name, at } = shape;
      const call: Call = { name, at, shapes: [shape], calls: [], hasOwnGeometry: false };
      into.calls.push(call);
      collectCalls(shape.child, call);
      return;
    }
    default:
      if (shape.isUniform) into.hasOwnGeometry = true;
      else for (const child of shape.children) collectCalls(child, into);
  }
}

function joinWithSoleCall(call: Call): void {
  for (const inner of call.calls) joinWithSoleCall(inner);
  const [only] = call.calls;
  if (call.hasOwnGeometry || call.calls.length !== 1) return;
  call.shapes.push(...only!.shapes);
  call.calls = only!.calls;
  call.hasOwnGeometry = only!.hasOwnGeometry;
}

/** How many levels of calls can be told apart without there being too many. */
function deepestLevel(calls: readonly Call[]): number {
  let level = calls;
  let count = 0;
  for (let depth = 0; level.length > 0; depth += 1) {
    count += level.length;
    if (count > MOST_OWNERS) return depth;
    level = level.flatMap((call) => call.calls);
  }
  return Infinity;
}

function addOwners(
  calls: readonly Call[],
  parent: Owner | undefined,
  depth: number,
  owners: Map<Shape, Owner>,
): Owner[] {
  if (depth === 0) return [];
  const counts = new Map<string, number>();
  return calls.map((call) => {
    const { name, at } = call;
    const number = (counts.get(name) ?? 0) + 1;
    counts.set(name, number);
    const children: Owner[] = [];
    const key = `${parent?.key ?? ''}/${name} ${number}`;
    const owner: Owner = { name, at, parent, children, key };
    for (const shape of call.shapes) owners.set(shape, owner);
    children.push(...addOwners(call.calls, owner, depth - 1, owners));
    return owner;
  });
}
