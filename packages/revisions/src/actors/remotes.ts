/*
 * Connects a project with the place that keeps its revisions, disconnects it, and publishes its
 * versions. A wish first becomes an address, which is stored as a remote; then the branches there
 * are compared with those here, and only a place that fits replaces the former ones. The state
 * lies in the port's list of remotes, which is read again after a change. Publishing uses the same
 * list, and registers the project with the cloud where no usable remote is found.
 */
import { mkdir, readdir } from 'node:fs/promises';
import { basename, isAbsolute, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { CodedError, codeOf, randomUuid } from '@zorlen/core';
import { liesWithin } from '@zorlen/filesystem/location';
import {
  parseProjectIdentityBytes,
  parseProjectManifestBytes,
  projectIdentityPath,
  projectManifestPath,
} from '@zorlen/project';
import type { FileSystemProvider } from '@zorlen/types';
import type { CloudService } from '../cloud/service.ts';
import { RevisionPortError } from '../contract/errors.ts';
import type { NamedHead, RemoteSettings, RevisionPort, RevisionRemote } from '../contract/port.ts';
import { createBareRepository, hasRevisions } from '../git/bare-repository.ts';
import { isSilence } from '../git/remote-commands.ts';
import { cloudRemoteName } from '../git/remotes.ts';
import { hostOf } from '../git/transport-values.ts';
import type {
  MovedCheckout,
  PublishEffects,
  RemoteEffects,
  RemoteWish,
} from '../workflows/effects.ts';
import type { RevisionIdentity } from './provenance.ts';
import type { Transfers } from './transfers.ts';
import { yieldUnrelatedLine, type YieldingOptions } from './yielding.ts';

export interface RemoteEffectsOptions extends YieldingOptions {
  readonly port: Pick<
    RevisionPort,
    | 'fetch'
    | 'listRefs'
    | 'listRemoteRefs'
    | 'listRemotes'
    | 'listTags'
    | 'mergeBase'
    | 'readHead'
    | 'readContents'
    | 'readTree'
    | 'removeRemote'
    | 'setRemote'
    | 'tag'
  > &
    YieldingOptions['port'];
  readonly projectId: string;
  readonly workspaceRoot: string;
  readonly filesOf: (place: { readonly root: string }) => Pick<FileSystemProvider, 'readFile'>;
  readonly cloud: CloudService;
  readonly forgetPassword?: (url: string) => Promise<void>;
  readonly transfers: Transfers;
  readonly identity: RevisionIdentity;
}

/** Some hosts give tokens that people write in place of a name. Such an address would stand in the project's settings. */
function hasSecret(address: string): boolean {
  // What can't be parsed as a URL, such as git@host:path, has neither part and passes.
  const { username = '', password = '' } = URL.parse(address) ?? {};
  // Any password counts. A user name counts by its beginning: ghp_abc matches, while git doesn't.
  return password !== '' || /^(?:gh[a-z]|github_pat|glpat)[_-]/.test(username);
}

export function createRemoteEffects(options: RemoteEffectsOptions): RemoteEffects {
  const { port, projectId, cloud, transfers } = options;

  const addressOf = async (
    { kind, url = '', project }: RemoteWish,
    cloudProjectId: string,
  ): Promise<string> => {
    switch (kind) {
      case 'qiv':
        return cloud.registerProject(
          project ?? { id: cloudProjectId, name: await nameOfProject(options) },
        );
      case 'folder':
        // This may make a repository on the disk. It runs before any remote is set, so a refused
        // folder leaves the settings as they were.
        return pathToFileURL(await prepareFolder(url, options)).href;
      case 'git':
        // The check comes before the address is returned, so one with a password never gets as far
        // as setRemote.
        if (hasSecret(url.trim())) {
          const message =
            'Leave the password out of the address. Qiv asks for it where the host wants one, and keeps it safe.';
          throw new RevisionPortError('INVALID_TRANSPORT', message);
        }
        if (url.trim() !== '') return url.trim();
        throw new RevisionPortError('INVALID_TRANSPORT', 'Enter the address of the repository.');
    }
  };

  /** Keeps two projects in one place from becoming one. Where nothing was begun here, this becomes the one there. */
  const joinProject = async (
    remote: RevisionRemote,
    signal: AbortSignal,
  ): Promise<MovedCheckout | undefined> => {
    const advertised = await port.listRemoteRefs(remote.name, { signal, isAsked: true });
    const branches = advertised.filter(({ name }) => name.startsWith('refs/heads/'));
    // A place without branches belongs to no project yet, so there is nothing to compare or fetch.
    const [first] = branches;
    if (!first) return undefined;
    const refs = branches.map(({ name }) => name);
    await port.fetch({ remote: remote.name, refs, advertised, signal });
    // One branch of the same name with a common ancestor is enough to show that both are the same
    // project. The fetch has to come first, since the ancestor is sought among the revisions that
    // are here.
    for (const { name, head } of await port.listRefs()) {
      const copy = branches.find((branch) => branch.name === `refs/heads/${name}`);
      if (copy && (await port.mergeBase(head, copy.head)) !== undefined) return undefined;
    }
    // Without common history the identity file decides, read from the first branch that the place
    // listed. The same id there means the same project.
    const tree = await port.readTree(first.head, {
      paths: [projectIdentityPath],
      largeObjects: 'local',
    });
    const bytes = tree?.get(projectIdentityPath);
    try {
      if (bytes && parseProjectIdentityBytes(bytes).projectId === projectId) return undefined;
    } catch {
      // An identity that can't be read is another project's.
    }
    // A moved checkout means that the project here has given way to the one there. Otherwise the
    // error below makes connectRemote take its new remote back.
    const arrived = await yieldUnrelatedLine(options, branches, signal);
    if (arrived) return arrived;
    throw new RevisionPortError(
      'UNSUPPORTED_OPERATION',
      'Another project is kept there already. Choose another place, or open an empty folder and connect that to have the other project in it.',
    );
  };

  return {
    async readRemote() {
      const remotes = await port.listRemotes();
      // A connected remote goes before a proposed one, and with neither the answer is an empty
      // object.
      const remote = remotes.find(({ isConnected }) => isConnected);
      if (remote) return { remote };
      const proposed = remotes.find(({ isProposed }) => isProposed);
      if (!proposed) return {};
      // A proposal may call itself qiv, but is passed on as such only if the cloud knows the
      // address as its own. Any other is shown as git.
      const isCloud = proposed.kind === 'qiv' && cloud.isOwnAddress(proposed.url);
      return { proposed: { ...proposed, kind: isCloud ? 'qiv' : 'git' } };
    },

    connectRemote: (wish, signal) =>
      transfers.run(signal, async (signal) => {
        // The project chosen in the wish goes first, then the id of an earlier connection with the
        // cloud, then the project's own id.
        const cloudProjectId = wish.project?.id ?? (await cloudProjectIdOf(port)) ?? projectId;
        const url = await addressOf(wish, cloudProjectId);
        const remotes = await port.listRemotes();
        const before = remotes.filter(isBackup);
        // Folder and git wishes count as alike here; only qiv is told apart. A place found again
        // keeps its name, so its settings are replaced and no second remote arises.
        const same = before.find(
          (remote) => remote.url === url && (remote.kind === 'qiv') === (wish.kind === 'qiv'),
        );
        const name = same?.name ?? freeName(wish, remotes);
        const settings: RemoteSettings = {
          name,
          url,
          ...(wish.provider && { provider: wish.provider }),
          ...(wish.repositoryId !== undefined && { repositoryId: wish.repositoryId }),
          ...(wish.kind === 'qiv' && { cloudProjectId }),
          ...(wish.fetchOnly && { fetchOnly: true }),
        };
        await port.setRemote(settings);
        // Read back from the port, since the settings don't say whether the remote is connected.
        // The name has just been set, so it is expected in the list.
        const remote = (await port.listRemotes()).find((one) => one.name === name)!;
        let arrived: MovedCheckout | undefined;
        try {
          arrived = await joinProject(remote, signal);
        } catch (error) {
          // A place that was connected before stays so when the attempt fails. One that was only
          // proposed is removed with keepsSettings, and a new one without it.
          if (!same?.isConnected) await port.removeRemote(name, { keepsSettings: !!same });
          if (!isSilence(error)) throw error;
          // Backups are tried again by themselves, and say so. Only the person connects a place.
          const message = `${hostOf(settings)} has stopped answering. Check your connection, then connect it again.`;
          throw new RevisionPortError(error.code, message, { cause: error });
        }
        // The former backups go last, so a failed attempt costs none of them. Remotes that are
        // neither connected nor proposed aren't in this list and stay.
        for (const other of before) if (other.name !== name) await port.removeRemote(other.name);
        return { remote, arrived };
      }),

    async disconnectRemote({ remote: name }) {
      // Looked up before the removal, because the address is needed afterwards to forget its
      // password.
      const remote = (await port.listRemotes()).find((one) => one.name === name);
      await port.removeRemote(name);
      if (remote?.isConnected) await options.forgetPassword?.(remote.url);
    },
  };
}

/** Under which id the project was connected with the cloud, if it was. */
export async function cloudProjectIdOf(
  port: Pick<RevisionPort, 'listRemotes'>,
): Promise<string | undefined> {
  return (await port.listRemotes()).find(({ kind }) => kind === 'qiv')?.cloudProjectId;
}

/** A project without a name is called as its folder. */
async function nameOfProject({ workspaceRoot, filesOf }: RemoteEffectsOptions): Promise<string> {
  const files = filesOf({ root: workspaceRoot });
  // A manifest that is missing, unreadable or invalid leads to the folder's name: /work/atlas
  // gives atlas.
  const bytes = await files.readFile(projectManifestPath).catch(() => undefined);
  const manifest = bytes && parseProjectManifestBytes(bytes);
  return manifest?.success ? manifest.data.name : basename(workspaceRoot);
}

/** The person's own remotes keep their names. */
function freeName(
  { kind, provider, repositoryId }: RemoteWish,
  remotes: readonly RevisionRemote[],
): string {
  if (kind === 'qiv') return cloudRemoteName;
  // The name follows from the id, so repository 42 is github-42 each time.
  if (provider === 'github' && repositoryId !== undefined) return `github-${repositoryId}`;
  const isTaken = (name: string) => remotes.some((remote) => remote.name === name);
  let name = 'backup';
  // With backup and backup-2 taken, the loop ends at backup-3.
  for (let count = 2; isTaken(name); count += 1) name = `backup-${count}`;
  return name;
}

/** Whether the project is kept there, or was on another computer. */
const isBackup = ({ isConnected, isProposed }: RevisionRemote) => isConnected || !!isProposed;

/** Returns the repository in the folder, which is made where there is none. Whatever else lies there stays. */
async function prepareFolder(
  given: string,
  { port, workspaceRoot }: Pick<RemoteEffectsOptions, 'port' | 'workspaceRoot'>,
): Promise<string> {
  const folder = given.startsWith('file:') ? fileURLToPath(given) : given.trim();
  // A relative path would depend on the folder in which the process happens to run.
  if (!isAbsolute(folder)) {
    throw new RevisionPortError('INVALID_TRANSPORT', 'Enter the whole path of the folder.');
  }
  if (liesWithin(folder, workspaceRoot)) {
    const message = 'A project can’t be kept in itself. Choose a folder on another disk.';
    throw new RevisionPortError('INVALID_TRANSPORT', message);
  }
  // A missing folder is reported and not made, since its disk may just be absent. Other errors
  // pass unchanged.
  const names = await readdir(folder).catch((error: unknown) => {
    if (codeOf(error) === 'ENOENT') {
      const message = `There is no folder ${folder}. Is the disk connected? If it has another path now, choose it by “A folder …”.`;
      throw new CodedError('FOLDER_MISSING', message);
    }
    throw error;
  });
  // A folder with both names is taken for a repository and used as it is. Otherwise one is made
  // inside: the project /work/atlas and the folder /mnt/keep give /mnt/keep/atlas.git.
  if (names.includes('HEAD') && names.includes('objects')) return folder;
  const name = `${basename(workspaceRoot)}.git`;
  // This has to run before mkdir, so that a refusal leaves nothing behind in the folder.
  await refuseSecondBackup(port, folder, names, name);
  const own = join(folder, name);
  await mkdir(own, { recursive: true });
  // What an earlier try has left is completed.
  if (!(await readdir(own)).includes('HEAD')) await createBareRepository(own);
  return own;
}

/** A new backup beside the old one would cut the person off from all others, and say that everything is backed up. */
async function refuseSecondBackup(
  port: RemoteEffectsOptions['port'],
  folder: string,
  names: readonly string[],
  next: string,
): Promise<void> {
  for (const { name: remote, url, isConnected } of (await port.listRemotes()).filter(isBackup)) {
    const former = folderAt(url);
    if (former === undefined) continue;
    const name = basename(former);
    const heads = await port.listRefs(`refs/remotes/${remote}`);
    // The former name is the quick answer. Only if it is gone are the folders searched for the
    // heads last known from that remote.
    const kept = names.includes(name) ? [name] : await backupsWith(heads, folder, names);
    // If the repository that would be used anyway is among those found, it is the old backup and
    // no second one.
    if (kept.length === 0 || kept.includes(next)) continue;
    const choice = kept.map((one) => `“${one}”`).join(' or ');
    const way = isConnected ? 'Disconnect …' : 'Not there';
    const message = `That folder has the backup of this project. Choose ${choice} itself to go on there. For a new one, press “${way}” first.`;
    throw new RevisionPortError('INVALID_TRANSPORT', message);
  }
}

/**
 * Somebody may have renamed the backup, or put it into a folder there. Where a project was copied, that of the copy can have
 * all revisions, too.
 */
async function backupsWith(
  heads: readonly NamedHead[],
  folder: string,
  names: readonly string[],
): Promise<string[]> {
  const ids = heads.map(({ head }) => head);
  const namesIn = async (name: string) => {
    const below = await readdir(join(folder, name)).catch(() => []); // it may be a file
    return [name, ...below.map((one) => join(name, one))];
  };
  const found: string[] = [];
  for (const path of (await Promise.all(names.map(namesIn))).flat()) {
    // atlas.git and disk/atlas.git match. A bare .git and atlas/.git don't, as a character other
    // than a separator must stand before the dot.
    const isCalledSo = /[^\\/]\.git$/.test(path); // other than the history of a project's own folder
    if (isCalledSo && (await hasRevisions(join(folder, path), ids))) found.push(path);
  }
  return found;
}

/** Undefined for a host. Anything may stand in a project's settings. */
function folderAt(url: string): string | undefined {
  try {
    // This throws for anything but a file URL, which is how hosts and malformed addresses are told
    // from folders.
    return fileURLToPath(url);
  } catch {
    return undefined;
  }
}

export function createPublishEffects(options: RemoteEffectsOptions): PublishEffects {
  const { port, projectId, cloud, identity } = options;
  return {
    async readVersions() {
      return { head: (await port.readHead())?.head, tags: await port.listTags() };
    },
    async tagVersion({ revisionId, name }) {
      const actor = await identity.resolve({ trigger: 'save' });
      return { tag: await port.tag({ revisionId, name, actor }) };
    },
    async beginBackup() {
      const remotes = await port.listRemotes();
      // A remote that is merely proposed doesn't count. Without a usable one, the project is
      // registered and the new remote is marked publishOnly.
      let remote = remotes.find(
        (one) => one.kind === 'qiv' && (one.isConnected || one.isForPublishing),
      )?.name;
      if (remote === undefined) {
        const project = { id: projectId, name: await nameOfProject(options) };
        const url = await cloud.registerProject(project);
        remote = cloudRemoteName;
        await port.setRemote({ name: remote, url, cloudProjectId: projectId, publishOnly: true });
      }
      return { pushId: randomUuid(), remote };
    },
    async publish(publication) {
      // The cloud may know the project by another id, if it was connected as one chosen there.
      // That id is spread last and replaces any in the publication.
      const cloudProjectId = (await cloudProjectIdOf(port)) ?? projectId;
      return cloud.publish({ ...publication, projectId: cloudProjectId });
    },
  };
}
