import type { RevisionPort } from '../contract/port.ts';
import type { CommitAuthor, Person } from '../contract/provenance.ts';

/**
 * The port, which now writes revisions under the name and address that a forge knows the person by. They are asked for
 * each time, since people link and unlink accounts while a project is open. For applications that know such accounts.
 */
export function withCommitAuthor<Port extends Pick<RevisionPort, 'writeRevision'>>(
  port: Port,
  commitAuthorFor: (person: Person) => CommitAuthor | undefined,
): Port {
  const writeRevision: RevisionPort['writeRevision'] = (revision) => {
    const { actor } = revision.provenance;
    const person = actor.kind === 'agent' ? actor.onBehalfOf : actor;
    const commitAuthor = revision.commitAuthor ?? commitAuthorFor(person);
    return port.writeRevision(commitAuthor ? { ...revision, commitAuthor } : revision);
  };
  return Object.freeze({ ...port, writeRevision });
}
