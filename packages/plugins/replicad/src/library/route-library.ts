/*
 * Swaps the members of the library's classes in place and wraps its plain functions in a new
 * object, so that calls from model code reach the hooks. The rule of a member picks its answer in
 * `answerBy`: run it whole, drop what is known of the receiver, record found faces or edges, or
 * hand a request to `hooks.operation`. Both paths wrap with `answered`, which just runs the
 * original call when no hooks are set or the library calls itself.
 */
import type { AnyShape } from 'replicad';
import { answerImport } from './imports.ts';
import type { ReplicadLibrary } from './replicad-library.ts';
import {
  createClassRules,
  functionRules,
  type MemberRule,
  type OperationRule,
} from './operations.ts';
import { answered, type Answer, type Call } from './routing.ts';
import { ordinalsIn } from './subshapes.ts';

const importers = new Set(['importSTEP', 'importSTL']);

/** Changes the library's classes so that what model code calls can be answered. */
export function routeMethods(library: ReplicadLibrary): void {
  for (const { name, classes, members: rules, otherwise, ...state } of createClassRules(library)) {
    // A pen of the model's own kind may draw something else from the same state, so it stands for itself.
    const isOurs = (receiver: object) =>
      classes.some(({ prototype }) => prototype === Object.getPrototypeOf(receiver));
    // The direct prototype is compared because `instanceof` would let a subclass pass as ours.
    const freshState =
      state.freshState &&
      ((receiver: never) => (isOurs(receiver) ? state.freshState!(receiver) : receiver));
    for (const { prototype } of classes) {
      // Descriptors also list the non-enumerable methods of a class, and reading them runs no
      // getter.
      const { constructor: _, ...members } = Object.getOwnPropertyDescriptors(prototype as object);
      for (const [member, descriptor] of Object.entries(members)) {
        const rule = rules[member] ?? otherwise;
        if (!rule) continue;
        const op = `${name}.${member}`;
        const route = (call: Call, ruleOfCall: MemberRule = rule) =>
          answered(op, call, answerBy(ruleOfCall, { library, op, call, freshState }));
        const { value, get, set } = descriptor;
        // Spreading the descriptor first keeps its flags. A setter counts as mutating, whatever
        // rule its getter has.
        Object.defineProperty(prototype, member, {
          ...descriptor,
          ...(value && { value: route(value) }),
          ...(get && { get: route(get) }),
          ...(set && { set: route(set, { effect: 'mutates' }) }),
        });
      }
    }
  }
}

/** The library as model code shall see it. */
export function routeFunctions(library: ReplicadLibrary): ReplicadLibrary {
  const members = Object.entries(library).map(([name, member]: [string, unknown]) => {
    // Classes pass unwrapped, since `new` fails on the method that `answered` makes.
    if (typeof member !== 'function' || isClass(member)) return [name, member];
    const call: Call = (...args) => Reflect.apply(member, undefined, args);
    if (importers.has(name)) return [name, answerImport(library, name, call)];
    const answer = answerBy(functionRules[name] ?? 'whole', { library, op: name, call });
    // The receiver is dropped, or `lib.makeBox()` would report the library object as an input.
    return [name, answered(name, call, (hooks, _, args) => answer(hooks, undefined, args))];
  });
  return Object.fromEntries(members) as ReplicadLibrary;
}

function isClass(member: object): boolean {
  // A class has a read-only `prototype`, a plain function a writable one and an arrow function
  // none.
  return Object.getOwnPropertyDescriptor(member, 'prototype')?.writable === false;
}

interface Member {
  readonly library: ReplicadLibrary;
  readonly op: string;
  readonly call: Call;
  readonly freshState?: ((receiver: never) => unknown) | undefined;
}

function answerBy(rule: MemberRule, member: Member): Answer {
  const { library, call } = member;
  switch (rule) {
    case 'whole':
      return (_, receiver, args) => Reflect.apply(call, receiver, args);
    case 'exposes':
      return (hooks, receiver, args) => {
        // Forgetting comes first, so it holds even if the call then throws.
        hooks.forget(receiver as object);
        return Reflect.apply(call, receiver, args);
      };
    case 'finds':
      return (hooks, receiver, args) => {
        const found = Reflect.apply(call, receiver, args);
        const elements = [found].flat() as AnyShape[];
        const [first] = elements;
        // The first element decides for the whole list, and an empty list is returned unrecorded.
        if (!(first instanceof library.Shape)) return found;
        const kind = first instanceof library.Face ? 'face' : 'edge';
        const [owner = receiver] = args as [AnyShape?];
        // Without another owner the list itself gives the places, so 12 edges get 0 to 11.
        const findOrdinals = () =>
          owner === receiver
            ? [...elements.keys()]
            : ordinalsIn(library, owner as AnyShape, `${kind}s`, elements);
        hooks.elements(owner as AnyShape, kind, elements, findOrdinals);
        return found;
      };
    default:
      return answerOperation(rule, member);
  }
}

function answerOperation(
  { consumes, fields, ...rule }: OperationRule,
  { op, call, freshState }: Member,
): Answer {
  return (hooks, receiver, args) => {
    const run = () => Reflect.apply(call, receiver, args);
    const result = hooks.operation({
      ...rule,
      op,
      args,
      ...(receiver !== undefined && { receiver: receiver as object }),
      // Fields travel as a list and are named again below: `{ a: 1, b: 2 }` becomes `[1, 2]` and
      // then `{ a: 1, b: 2 }`.
      compute() {
        const result = run();
        return fields ? fields.map((field) => (result as Record<string, unknown>)[field]) : result;
      },
      ...(consumes && {
        consume() {
          const used = consumes(receiver as never, args as never[]);
          for (const input of used) input.delete();
        },
      }),
      ...(freshState && { freshState: () => freshState(receiver as never) }),
      deterministicErrors: true,
    });
    return fields
      ? Object.fromEntries(fields.map((field, index) => [field, (result as unknown[])[index]]))
      : result;
  };
}
