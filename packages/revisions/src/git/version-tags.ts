/*
 * Keeps versions as annotated Git tags, lists them as records and takes over those fetched from a
 * remote. Reading goes from refs to numbers with object ids, then to the tag objects; a tag that
 * isn't one of ours yields a number but no version. Writing stores a tag object, then points a ref
 * at it on condition that the ref still has the value read before. Tagging and taking over share
 * one queue, and the condition covers writers outside it.
 */
import { createSerialQueue } from '@zorlen/core';
import { RevisionPortError } from '../contract/errors.ts';
import type { FetchedRef, RevisionPort } from '../contract/port.ts';
import type { VersionTag } from '../contract/provenance.ts';
import {
  numberOfVersionTag,
  parseRevisionTagMessage,
  planVersionRenumbering,
  revisionTagMessage,
  versionTagName,
  versionTagWrite,
} from '../history/versions.ts';
import { zeroObjectId } from '../objects/object-format.ts';
import { authorOf, signatureOf } from '../objects/signature.ts';
import { decodeTag, encodeTag } from '../objects/tag.ts';
import { readCommit } from './commits.ts';
import { writeLooseObject } from './loose-objects.ts';
import { listRefsBelow } from './refs.ts';
import type { GitStore } from './store.ts';

/** How often a version is written anew because another program wrote one meanwhile. */
const tagWriteAttempts = 5;

interface NumberedTag {
  readonly number: number;
  readonly oid: string;
}

export function createVersionTags(
  store: GitStore,
): Pick<RevisionPort, 'tag' | 'listTags' | 'takeVersions'> {
  const queue = createSerialQueue();

  const versionsOf = async (references: readonly NumberedTag[]): Promise<VersionTag[]> => {
    const versions = await Promise.all(references.map((tag) => readVersion(store, tag)));
    return versions.filter((version) => version !== undefined);
  };

  // Works in two passes: local versions first move to the numbers that the plan gives them, then
  // the remote's tags are copied from their own ref folder to refs/tags. The second pass counts on
  // the first having freed the old numbers.
  const takeVersions = async (remote: string, fetched: readonly FetchedRef[]) => {
    const copies = await numberedTagReferences(store, `refs/qiv/remotes/${remote}/tags`);
    if (copies.length === 0) return;
    const known = await numberedTagReferences(store);
    const [local, theirs] = await Promise.all([known, copies].map(versionsOf));
    // Held numbers go beside the versions because a tag that can't be read as a version still
    // occupies its number.
    const plan = planVersionRenumbering(
      { versions: local!, held: known.map(({ number }) => number) },
      { versions: theirs!, held: copies.map(({ number }) => number) },
    );
    for (const { from, to } of plan) {
      const version = local!.find(({ number }) => number === from)!;
      if (!known.some(({ number }) => number === to)) {
        await writeVersion(store, { ...version, number: to }, undefined);
      }
      const { oid } = known.find(({ number }) => number === from)!;
      // With the oid, Git deletes the ref only while it still points there, so a tag that another
      // program rewrote meanwhile stays.
      await store.run(['update-ref', '-d', `refs/tags/${versionTagName(from)}`, oid]);
    }
    const moved = new Set(plan.map(({ from }) => from));
    for (const { number, oid } of copies) {
      const name = `refs/tags/${versionTagName(number)}`;
      // The list was read before the renumbering and still has the old refs, so a moved number has
      // to count as free here.
      const own = moved.has(number) ? undefined : known.find((tag) => tag.number === number)?.oid;
      const before = fetched.find((ref) => ref.name === name)?.before;
      // A version that was renamed here is still to be given to the remote.
      if (own === oid || (own !== undefined && own !== before)) continue;
      // A local tag gives way only where it equals `before`: with own A, before A and copy B it
      // becomes B, while an own C stays.
      const expected = own ?? zeroObjectId(await store.format());
      await store.run(['update-ref', name, oid, expected]); // unless somebody else just wrote it
    }
  };

  return {
    takeVersions: (remote, fetched) => queue(() => takeVersions(remote, fetched)),

    listTags: async () => versionsOf(await numberedTagReferences(store)),

    async tag(input) {
      if (!(await readCommit(store, input.revisionId))) {
        throw new RevisionPortError(
          'UNKNOWN_REVISION',
          'The revision this name would point at is not in the store.',
        );
      }
      return queue(async () => {
        for (let attempt = 0; attempt < tagWriteAttempts; attempt += 1) {
          // Read again on each attempt, since after a failed write both the chosen number and the
          // id to replace may be out of date.
          const references = await numberedTagReferences(store);
          const version = versionTagWrite({
            tags: await versionsOf(references),
            held: references.map(({ number }) => number),
            input,
            now: Date.now(),
          });
          const replaced = references.find(({ number }) => number === version.number);
          if (await writeVersion(store, version, replaced?.oid)) {
            // The tag stores whole seconds, so 1700000000999 is returned as 1700000000000, which
            // is what a later listing gives.
            return { ...version, createdAt: Math.floor(version.createdAt / 1000) * 1000 };
          }
        }
        throw new RevisionPortError(
          'ENGINE_FAILED',
          'Another writer kept changing the version tags; try again.',
        );
      });
    },
  };
}

/** All tags that are called like a version, whatever they are. */
async function numberedTagReferences(store: GitStore, base = 'refs/tags'): Promise<NumberedTag[]> {
  const refs = await listRefsBelow(store, base);
  return refs.flatMap(({ name, head }) => {
    const number = numberOfVersionTag(name.slice(base.length + 1));
    return number === undefined ? [] : [{ number, oid: head }];
  });
}

async function readVersion(
  store: GitStore,
  { number, oid }: NumberedTag,
): Promise<VersionTag | undefined> {
  const { exitCode, stdout } = await store.run(['cat-file', 'tag', oid]);
  if (exitCode !== 0) return undefined; // it names a commit directly
  const record = parseRevisionTagMessage(stdout.toString());
  if (!record) return undefined; // another program's, which may lack what ours have
  const { object, tagger } = decodeTag(stdout);
  return { ...record, number, revisionId: object, createdAt: tagger.seconds * 1000 };
}

/** Returns whether the tag still was what it replaces. */
async function writeVersion(
  store: GitStore,
  version: VersionTag,
  replaced: string | undefined,
): Promise<boolean> {
  const objectFormat = await store.format();
  const tag = versionTagName(version.number);
  const { oid, body } = encodeTag({
    objectFormat,
    object: version.revisionId,
    tag,
    tagger: signatureOf(authorOf(version.actor), version.createdAt),
    message: revisionTagMessage(version),
  });
  // The object has to be there before the ref, as update-ref refuses an id that it can't find.
  await writeLooseObject(store.gitFolder, { type: 'tag', oid, body });
  // An all-zero id tells Git that the ref must not exist yet, so a new version can't replace one
  // written meanwhile.
  const expected = replaced ?? zeroObjectId(objectFormat);
  return (await store.run(['update-ref', `refs/tags/${tag}`, oid, expected])).exitCode === 0;
}
