interface RootAttachments {
  /** Tells a release from a page that came back after it. */
  readonly generation: number;
  readonly held: ReadonlySet<string>;
  /** Releases that the host still works on. */
  readonly releases: number;
}

const none: RootAttachments = { generation: 0, held: new Set(), releases: 0 };

/** Which pages hold the agent host of which workspace root. The last one to let go has it released. */
export class Attachments {
  readonly #roots = new Map<string, RootAttachments>();

  generationOf(root: string): number | undefined {
    return this.#roots.get(root)?.generation;
  }

  retain(root: string, attachmentId: string): void {
    const { generation, held, releases } = this.#roots.get(root) ?? none;
    const isNew = !held.has(attachmentId) || releases > 0;
    this.#roots.set(root, {
      generation: generation + (isNew ? 1 : 0),
      held: new Set([...held, attachmentId]),
      releases,
    });
  }

  /** Whether it was the last one, so that a release begins. `endRelease` follows in any case. */
  beginRelease(root: string, attachmentId: string): boolean {
    const attachments = this.#roots.get(root);
    if (!attachments?.held.has(attachmentId)) return false;
    const held = new Set(attachments.held);
    held.delete(attachmentId);
    const isLast = held.size === 0;
    const releases = attachments.releases + (isLast ? 1 : 0);
    this.#roots.set(root, { ...attachments, held, releases });
    return isLast;
  }

  /** Whether nobody came back since the release of this generation began. */
  endRelease(root: string, generation: number): boolean {
    const attachments = this.#roots.get(root);
    if (!attachments) return false; // all were forgotten meanwhile
    this.#roots.set(root, { ...attachments, releases: attachments.releases - 1 });
    return attachments.generation === generation;
  }

  clear(): void {
    this.#roots.clear();
  }
}
