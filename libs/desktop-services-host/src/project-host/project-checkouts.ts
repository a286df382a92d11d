import type { RunCheckout } from '../parts.ts';
import { DerivedMap } from './derived-map.ts';

/**
 * The run checkouts of several projects as one map, for a service that works for all of them. Of two with the same run id,
 * the first project's counts.
 */
export class ProjectCheckouts<Checkout extends RunCheckout> extends DerivedMap<string, Checkout> {
  readonly projects: Map<string, ReadonlyMap<string, Checkout>>;

  constructor() {
    const projects = new Map<string, ReadonlyMap<string, Checkout>>();
    super(() =>
      Array.from(projects.values())
        .toReversed()
        .flatMap((runs) => Array.from(runs)),
    );
    this.projects = projects;
  }
}
