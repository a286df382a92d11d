import type { Argument } from '../language/syntax.ts';
import type { Run } from './run.ts';
import { Names, Scope, setVariable } from './scope.ts';

export interface Bindings {
  readonly names: Names;
  /** Gives a new scope in which each variable sees those before it. */
  bind(scope: Scope): Scope;
}

/** Of several values for one name, the first counts here. */
export function withoutRepeated(bindings: readonly Argument[], run: Run): readonly Argument[] {
  return bindings.filter(({ name, at }, index) => {
    const isRepeated = name !== undefined && bindings.findIndex((one) => one.name === name) < index;
    if (isRepeated) {
      run.report.warn(`"${name}" has a value here already. This one is left out.`, at);
    }
    return !isRepeated;
  });
}

/** The variables of `let` and of the loops that count like it. */
export function compileBindings(bindings: readonly Argument[], names: Names, run: Run): Bindings {
  const inner = new Names(names);
  const steps = withoutRepeated(bindings, run).map(({ name, value, at }) => {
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
