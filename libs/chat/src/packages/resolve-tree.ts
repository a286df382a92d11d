import { CodedError, isPlainRecord, joinRootedPath, type PlainRecord } from '@zorlen/core';
import type { InstallIssue } from '../contract/index.ts';
import { choose, lockedVersionsOf, reusable, type VersionChoiceOptions } from './choose-version.ts';
import { accepts, parseSpec, type DependencySpec } from './dependency-spec.ts';
import {
  edgesOf,
  type DependencyEdge,
  type EdgeKind,
  type GraphNode,
  type ResolvedEdge,
} from './edges.ts';
import type { LockEntry } from './lock-entry.ts';
import { packageNameAt } from './package-names.ts';

export interface ResolveOptions extends Pick<VersionChoiceOptions, 'registry' | 'signal'> {
  readonly manifest: PlainRecord;
  /** What the lock recorded until now, by install path. */
  readonly previous: Readonly<Record<string, LockEntry>>;
  /** The names of packages that shall have their newest versions. */
  readonly upgrade: readonly string[];
}

export interface DependencyTree {
  readonly root: TreeNode;
  /** All packages, without the project itself. */
  readonly nodes: readonly TreeNode[];
  readonly issues: readonly InstallIssue[];
}

/** A package at its place. What it needs is found in its own folder, or in one around it. */
export interface TreeNode extends GraphNode {
  /** The place below "node_modules", or "" for the project. */
  readonly path: string;
  readonly entry: LockEntry;
  /** Where a link leads. */
  readonly linkedFolder?: string;
  readonly parent: TreeNode | undefined;
  readonly children: Map<string, TreeNode>;
  readonly edges: ResolvedEdge[];
}

// Packages that need each other in ever other versions would never end.
const MOST_PACKAGES = 10_000;
const DEEPEST = 32;

/** Decides which versions of which packages the project gets, and where each lies. */
export function resolveDependencyTree(options: ResolveOptions): Promise<DependencyTree> {
  return new TreeResolver(options).resolve();
}

class TreeResolver {
  readonly #options: ResolveOptions;
  readonly #choices: VersionChoiceOptions;
  readonly #nodes: TreeNode[] = [];
  readonly #issues: InstallIssue[] = [];
  /** Who has found which package, by its name. */
  readonly #found = new Map<string, { readonly from: TreeNode; readonly to: TreeNode }[]>();

  constructor(options: ResolveOptions) {
    const { registry, signal, previous, upgrade } = options;
    const locked = lockedVersionsOf(previous, registry);
    this.#options = options;
    this.#choices = { registry, signal, locked, upgrade: new Set(upgrade) };
  }

  async resolve(): Promise<DependencyTree> {
    const root = nodeAt({ path: '', entry: {}, parent: undefined });
    const open = [root, ...this.#takeOverLinks(root)];
    for (let node = open.shift(); node; node = open.shift()) {
      let placed = await this.#resolveEdges(node, ['prod', 'dev', 'optional']);
      // Peers lie beside those that need them, so they get their places before anything that lies deeper.
      while (placed.length > 0) {
        open.push(...placed);
        const peers: TreeNode[] = [];
        for (const child of placed) peers.push(...(await this.#resolveEdges(child, ['peer'])));
        placed = peers;
      }
    }
    return { root, nodes: this.#nodes, issues: this.#issues };
  }

  /** Keeps links as they are: they lead to folders of the project itself, such as its workspaces. */
  #takeOverLinks(root: TreeNode): TreeNode[] {
    return Object.entries(this.#options.previous).flatMap(([path, entry]) => {
      const [, name] = /^node_modules\/((?:@[^/]+\/)?[^/]+)$/.exec(path) ?? [];
      if (name === undefined || !isPlainRecord(entry) || !entry.link) return [];
      const link = nodeAt({ path, entry, linkedFolder: String(entry.resolved), parent: root });
      root.children.set(name, link);
      root.edges.push({ name, raw: '*', kind: 'prod', to: link });
      this.#nodes.push(link);
      return [link];
    });
  }

  /** Finds what a package needs. Returns the packages that got a place for it. */
  async #resolveEdges(node: TreeNode, kinds: readonly EdgeKind[]): Promise<TreeNode[]> {
    const placed: TreeNode[] = [];
    for (const edge of this.#edgesOf(node)) {
      if (!kinds.includes(edge.kind)) continue;
      const { to, isNew = false } = await this.#resolveEdge(node, edge);
      node.edges.push({ ...edge, to });
      if (to) this.#found.getOrInsertComputed(edge.name, () => []).push({ from: node, to });
      if (to && isNew) placed.push(to);
    }
    return placed;
  }

  #edgesOf({ parent, entry, linkedFolder }: TreeNode): DependencyEdge[] {
    const { manifest, previous } = this.#options;
    if (!parent) return edgesOf({}, manifest);
    return edgesOf((linkedFolder === undefined ? entry : previous[linkedFolder]) ?? {});
  }

  async #resolveEdge(
    node: TreeNode,
    edge: DependencyEdge,
  ): Promise<{ readonly to?: TreeNode; readonly isNew?: boolean }> {
    const spec = parseSpec(edge.name, edge.raw);
    const { found, free } = lookUp(edge.kind === 'peer' ? node.parent! : node, edge.name);
    if (found && fits(found, spec)) return { to: found };
    if (!spec) {
      if (edge.kind !== 'optional') this.#issues.push(unsupported(edge));
      return {};
    }
    // The package lies as far out as it gets in nobody's way, so that others can share it.
    const place = free.findLast((level) => !this.#isPassed(level, edge.name));
    if (!place) {
      this.#issues.push(peerConflict(node, edge, found!));
      return { to: found! };
    }
    const path = joinRootedPath(place.linkedFolder ?? place.path, `node_modules/${edge.name}`);
    const choice = await choose(edge, spec, path, this.#choices);
    if (choice === 'skip') return {};
    if ('issue' in choice) {
      this.#issues.push(choice.issue);
      return {};
    }
    const entry = spec.alias ? { name: spec.name, ...choice.entry } : choice.entry;
    return { to: this.#place(edge.name, nodeAt({ path, entry, parent: place })), isNew: true };
  }

  #place(name: string, node: TreeNode): TreeNode {
    if (this.#nodes.length === MOST_PACKAGES || node.path.split('node_modules/').length > DEEPEST) {
      const message = `The dependencies of '${name}' never end: packages need each other in ever other versions.`;
      throw new CodedError('validationError', message);
    }
    node.parent!.children.set(name, node);
    this.#nodes.push(node);
    this.#readAhead(node);
    return node;
  }

  /** Has the registry asked for what will be needed soon. */
  #readAhead(node: TreeNode): void {
    const { registry, signal } = this.#choices;
    for (const edge of this.#edgesOf(node)) {
      const spec = parseSpec(edge.name, edge.raw);
      if (!spec || reusable(edge, spec, this.#choices)) continue;
      registry.packument(spec.name, signal).catch(() => undefined); // whoever needs it hears of the failure
    }
  }

  /** Whether somebody at or below a package finds one of this name further out. */
  #isPassed(level: TreeNode, name: string): boolean {
    const finds = this.#found.get(name) ?? [];
    return finds.some(({ from, to }) => isWithin(from, level) && !isWithin(to, level));
  }
}

function nodeAt(place: Pick<TreeNode, 'path' | 'entry' | 'parent' | 'linkedFolder'>): TreeNode {
  return { ...place, children: new Map(), edges: [] };
}

/** The package that is found from a place, and the packages on the way there that have none of this name. */
function lookUp(start: TreeNode, name: string) {
  const free: TreeNode[] = [];
  for (let level: TreeNode | undefined = start; level; level = level.parent) {
    const found = level.children.get(name);
    if (found) return { found, free };
    free.push(level);
  }
  return { free };
}

function fits({ path, entry, linkedFolder }: TreeNode, spec: DependencySpec | undefined): boolean {
  if (linkedFolder !== undefined) return true;
  const name = entry.name ?? packageNameAt(path);
  return spec?.name === name && accepts(spec, entry.version!);
}

function isWithin(node: TreeNode | undefined, level: TreeNode): boolean {
  while (node && node !== level) node = node.parent;
  return node !== undefined;
}

function unsupported({ name, raw }: DependencyEdge): InstallIssue {
  const message = `'${name}' is declared as '${raw}'. Install fetches only versions from the package registry.`;
  return { code: 'unsupported-dependency', name, message };
}

function peerConflict(
  node: TreeNode,
  { name, raw }: DependencyEdge,
  found: TreeNode,
): InstallIssue {
  const message = `'${node.path}' expects ${name}@${raw} beside it, and has ${found.entry.version}.`;
  return { code: 'peer-conflict', name, message };
}
