import type { Argument } from '../language/syntax.ts';
import type { Run } from './run.ts';
import { Names, Scope, setVariable } from './scope.ts';

export interface Bindings {
  readonly names: Names;
  /** Gives a new scope in which each variable sees those before it. */
  bind(scope: Scope): Scope;
}

/** The variables of `let` and of the loops that count like it. */
export function compileBindings(bindings: readonly Argument[], names: Names, run: Run): Bindings {
  const inner = new Names(names);
  const steps = bindings.map(({ name, value, at }) => {
    const compiled = run.compileExpression(value, inner);
    if (name === undefined) run.report.warn('Give this value a name.', at);
    return { name: name ?? '', value: compiled, slot: inner.add(name ?? '') };
  });
  const bind = (scope: Scope): Scope => {
    const bound = new Scope(scope, inner.variables.size, scope.dynamics, scope.call);
    for (const { name, value, slot } of steps) setVariable(bound, name, slot, value(bound));
    return bound;
  };
  return { names: inner, bind };
}
