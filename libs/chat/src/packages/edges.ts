import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { LockEntry, LockFlags } from './lock-entry.ts';

export type EdgeKind = 'prod' | 'dev' | 'optional' | 'peer';

/** What a package, or the project, needs of another. */
export interface DependencyEdge {
  readonly name: string;
  /** The version as it is declared: a range, a tag, an alias. */
  readonly raw: string;
  readonly kind: EdgeKind;
}

export interface ResolvedEdge extends DependencyEdge {
  /** Absent when nothing could be found for it. */
  readonly to?: GraphNode | undefined;
}

export interface GraphNode {
  readonly edges: readonly ResolvedEdge[];
}

/**
 * What a package needs. With a manifest, these are the edges of the project itself. Of two with one name, the more
 * binding one counts.
 */
export function edgesOf(entry: LockEntry, manifest?: PlainRecord): DependencyEdge[] {
  const edges = new Map<string, DependencyEdge>();
  const add = (dependencies: unknown, kind: EdgeKind, omitted: PlainRecord = {}) => {
    if (!isPlainRecord(dependencies)) return;
    for (const [name, spec] of Object.entries(dependencies)) {
      const flags = Object.hasOwn(omitted, name) ? omitted[name] : undefined;
      if (isPlainRecord(flags) && flags['optional'] === true) continue;
      edges.set(name, { name, raw: String(spec), kind });
    }
  };
  if (manifest) {
    add(manifest['devDependencies'], 'dev');
    add(manifest['dependencies'], 'prod');
    add(manifest['optionalDependencies'], 'optional');
  } else {
    add(entry.dependencies, 'prod');
    add(entry.optionalDependencies, 'optional');
    add(entry.peerDependencies, 'peer', entry.peerDependenciesMeta);
  }
  return [...edges.values()].toSorted((first, second) => (first.name < second.name ? -1 : 1));
}

/** How the project reaches a package: whether there is a way without such an edge. */
interface Reach {
  readonly withoutDev: boolean;
  readonly withoutOptional: boolean;
  readonly withoutPeer: boolean;
  /** Whether there is a way by nothing but what is needed to run, and its peers. */
  readonly prod: boolean;
}

/** Tells of each package whether it is there only for development, as an option or as a peer. */
export function applyFlags(root: GraphNode): Map<GraphNode, LockFlags> {
  const reached = new Map<GraphNode, Reach>([
    [root, { withoutDev: true, withoutOptional: true, withoutPeer: true, prod: true }],
  ]);
  const open = [root];
  for (let node = open.pop(); node; node = open.pop()) {
    const from = reached.get(node)!;
    for (const { to, kind } of node.edges) {
      if (!to) continue;
      const before = reached.get(to);
      const after: Reach = {
        withoutDev: before?.withoutDev || (from.withoutDev && kind !== 'dev'),
        withoutOptional: before?.withoutOptional || (from.withoutOptional && kind !== 'optional'),
        withoutPeer: before?.withoutPeer || (from.withoutPeer && kind !== 'peer'),
        prod: before?.prod || (from.prod && (kind === 'prod' || kind === 'peer')),
      };
      const isNews =
        !before ||
        (Object.keys(after) as (keyof Reach)[]).some((key) => after[key] !== before[key]);
      if (!isNews) continue;
      reached.set(to, after);
      open.push(to);
    }
  }
  return new Map(Array.from(reached, ([node, reach]) => [node, flagsOf(reach)]));
}

function flagsOf({ withoutDev, withoutOptional, withoutPeer, prod }: Reach): LockFlags {
  return {
    ...(!withoutDev && { dev: true }),
    ...(!withoutOptional && { optional: true }),
    ...(!prod && withoutDev && withoutOptional && { devOptional: true }),
    ...(!withoutPeer && { peer: true }),
  };
}
