/*
 * Shows where the project is kept besides this computer and lets the person change that. The
 * history status decides what is seen: for a connected remote how the exchange stands and what can
 * be done about it, otherwise the places to choose from. Handlers send requests to the history
 * service, and the page follows when its status changes; apart from the kind that was tried last,
 * the components here keep no state of their own. While nothing is connected, all choices go
 * through one function that saves before it connects.
 */
import type {
  RemoteFacet,
  RemoteProposal,
  RevisionRequest,
  RewrittenBranch,
  SyncFacet,
} from '@zorlen/revisions/channel';
import { useState } from 'preact/hooks';
import { SignInButton } from '../account/sign-in.tsx';
import { askToConfirm } from '../dialog/ask.tsx';
import { showConfirmation, showNotice } from '../notice/state.ts';
import type { PanelProps } from '../panels.ts';
import { reasonOf } from '../reason-of.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { askForAddress } from './ask-for-address.tsx';
import { CloudProjects } from './cloud-projects.tsx';
import { findRepository, repositoryNameIn } from './github.ts';
import { Publishing } from './publishing.tsx';
import { SignInForm } from './sign-in-form.tsx';
import {
  addressOf,
  placeOf,
  questionAbout,
  takesPassword,
  wordsOf,
  wordsOfRewrite,
} from './words.ts';

/** Where the project is kept besides this computer, and what still has to go there. */
export function Panel({ workspace }: PanelProps) {
  const { value: status } = workspace.history.status;
  // Without a status there is nothing to connect. An empty text gives way to the hint as well,
  // which `??` wouldn't do.
  if (!status) {
    const { long } = workspace.history.words.value;
    return <p class="hint">{long || 'This project has no history yet.'}</p>;
  }
  const { remote, sync, cloud = false } = status;
  // A remote that is being given up still counts as connected, so the choices wait until it is
  // gone. “connecting” belongs to `Choice`, which disables its buttons meanwhile.
  const isConnected = remote.phase === 'connected' || remote.phase === 'disconnecting';
  return (
    <div id="backup">
      {isConnected ? (
        <Connected workspace={workspace} remote={remote} sync={sync} />
      ) : (
        <Choice workspace={workspace} remote={remote} hasCloud={cloud} />
      )}
      {cloud && <Publishing workspace={workspace} publish={status.publish} />}
    </div>
  );
}

interface ChoiceProps {
  readonly workspace: Workspace;
  readonly remote: RemoteFacet;
  readonly hasCloud: boolean;
}

/**
 * What shows while no remote is connected. The sign-in form for a host that refused comes before a
 * proposal, so that the person has one question at a time, and the places stay below either.
 */
function Choice({ workspace, remote, hasCloud }: ChoiceProps) {
  // `reading` may be absent, so only a plain true counts. While this holds, the buttons for places
  // are disabled and neither form nor proposal shows.
  const isBusy = remote.phase === 'connecting' || remote.reading === true;
  const [triedKind, setTriedKind] = useState(remote.kind); // a refused remote isn't told any more
  const connect = async (wish: Omit<ConnectRequest, 'type'>) => {
    // Noted before the request, because after a refusal it decides whether the hint is about the
    // account or about SSH keys.
    setTriedKind(wish.kind);
    await workspace.history.save(); // only what is saved can give way to a project that comes
    await workspace.history.ask({ type: 'connect', ...wish });
  };
  const chooseFolder = async () => {
    const url = await askForFolder();
    // Without a chosen folder nothing is saved or sent.
    if (url !== undefined) await connect({ kind: 'folder', url });
  };
  const enterAddress = async () => {
    const title = 'The address of an empty repository, or of this project’s own';
    const answer = await askForAddress({ title, action: 'Connect' });
    if (!answer) return;
    // What the person typed becomes the `url`; whatever else the dialog answers goes along
    // unchanged.
    const { text: url, ...wish } = answer;
    await connect({ kind: 'git', url, ...wish });
  };
  const enterRepository = async () => {
    const answer = await askForAddress({
      title: 'The repository at GitHub, as “owner/name”',
      action: 'Link',
      // Looks only at the form of the text: “plate” gets the message, “ada/plate” passes. Whether
      // that repository exists is for `findRepository` to find out.
      check: (text) =>
        repositoryNameIn(text) === undefined ? 'Enter it as “owner/name”.' : undefined,
    });
    if (!answer) return;
    const { text, ...wish } = answer;
    try {
      // The lookup comes before `connect` is called, so a name that GitHub doesn't know ends in
      // the notice with nothing saved or connected. Its `url` and `repositoryId` go into the wish
      // beside the dialog's further answers.
      await connect({ kind: 'git', provider: 'github', ...(await findRepository(text)), ...wish });
    } catch (error) {
      showNotice(reasonOf(error));
    }
  };
  const { proposed, refused, error } = remote;
  const asksWho = !isBusy && remote.reason === 'signIn';
  // Only a refused address that takes a password gets the form. For others a password would be of
  // no use, so they get the hint. While the form shows, the remote's error and the proposal stay
  // away.
  const atHost = asksWho && refused && takesPassword(refused.url) ? refused : undefined;
  // The address is the form's `key`, so a refusal by another host starts a form with fresh state
  // instead of going on with what was typed for the first.
  return (
    <section>
      {atHost && (
        <SignInForm
          key={atHost.url}
          history={workspace.history}
          {...atHost}
          isAsked
          done={() => void connect(wishOf(atHost))}
        />
      )}
      {proposed && !isBusy && !atHost && (
        <Proposal
          proposed={proposed}
          accept={() => void connect(wishOf(proposed))}
          decline={() => void workspace.history.ask({ type: 'disconnect' })}
        />
      )}
      <h2>{isBusy ? 'Connecting …' : 'Qiv keeps this project on this computer only'}</h2>
      <p>
        Choose where else it is kept. Whatever is saved goes there, with the chats and the values
        that are set beside a model, for all who use the same place. To join a project, open an
        empty folder and choose what it is kept in, such as “bracket.git”.
      </p>
      {error !== undefined && !atHost && (
        <p class="problem" role="alert">
          {error}
        </p>
      )}
      {asksWho && !atHost && <SignInHint kind={triedKind} />}
      <div class="places">
        <button type="button" class="folder" disabled={isBusy} onClick={() => void chooseFolder()}>
          A folder …
        </button>
        <button type="button" class="host" disabled={isBusy} onClick={() => void enterAddress()}>
          A Git host …
        </button>
        {hasCloud && (
          <button
            type="button"
            class="cloud"
            disabled={isBusy}
            onClick={() => void connect({ kind: 'qiv' })}
          >
            Qiv’s cloud
          </button>
        )}
      </div>
      <p class="github">
        Or publish it at GitHub: nothing goes there by itself, only what you push, and no chats.
      </p>
      <div class="places">
        <button type="button" disabled={isBusy} onClick={() => void enterRepository()}>
          GitHub …
        </button>
      </div>
      {hasCloud && (
        <CloudProjects
          workspace={workspace}
          isBusy={isBusy}
          choose={(project) => void connect({ kind: 'qiv', project })}
        />
      )}
    </section>
  );
}

/**
 * Serves the first choice and also a connected folder that is no longer found. Undefined means
 * that none was chosen.
 */
const askForFolder = () => qivPage.chooseFolder({ id: 'backup', isOnlyNamed: true });

interface ProposalProps {
  readonly proposed: RemoteProposal;
  readonly accept: () => void;
  readonly decline: () => void;
}

/** The folder may have come from somebody else, who wants it in a place of their own. */
function Proposal({ proposed, accept, decline }: ProposalProps) {
  // A GitHub repository gets only what is pushed by hand, and one that is only fetched gets
  // nothing, so for both the promise that everything goes there by itself is left out.
  const isBackup = proposed.provider !== 'github' && !proposed.fetchOnly;
  return (
    <div class="proposal">
      <h2>{questionAbout(proposed)}</h2>
      <p>
        This folder says that it belongs to <code>{addressOf(proposed)}</code>, but nothing goes
        there yet. If you connected it on another computer or in an earlier version of Qiv, connect
        it once more. {isBackup && 'Then whatever is saved goes there by itself, with all chats.'}
      </p>
      <div class="places">
        <button type="button" class="main" onClick={accept}>
          Connect
        </button>
        <button type="button" onClick={decline}>
          Not there
        </button>
      </div>
    </div>
  );
}

/**
 * Turns a remote that the folder names, or that a host refused, into what `connect` takes. For
 * “qiv” the kind is enough. Otherwise the address decides: one that starts with “file:” gives
 * “folder”, any other gives “git”. The rest, such as `provider` or `fetchOnly`, goes along, so a
 * proposal for GitHub stays one.
 */
function wishOf({ kind, url, ...further }: RemoteProposal): Omit<ConnectRequest, 'type'> {
  if (kind === 'qiv') return { kind };
  return { kind: url.startsWith('file:') ? 'folder' : 'git', url, ...further };
}

/**
 * Picked from the union of requests by its `type`, so a change to that request shows up here as a
 * type error.
 */
type ConnectRequest = Extract<RevisionRequest, { type: 'connect' }>;

function SignInHint({ kind }: { readonly kind: string }) {
  if (kind === 'qiv') return <SignInButton />;
  return (
    <p>
      Qiv uses the SSH keys that your own Git has, as <code>git config --global</code> tells of
      them.
    </p>
  );
}

/** The host has let the person in before. */
function SignIn({ remote, history }: Pick<ConnectedProps, 'remote'> & Pick<Workspace, 'history'>) {
  const { kind, url = '', fetchOnly } = remote;
  // The account and SSH keys have no password to enter here, so the hint takes the form's place.
  if (kind === 'qiv' || !takesPassword(url)) return <SignInHint kind={kind} />;
  // The remote is still set up, so trying again is enough after the sign-in. `Choice` has to
  // connect anew instead.
  const done = () => void history.ask({ type: 'retryRemote' });
  return <SignInForm history={history} url={url} fetchOnly={fetchOnly} done={done} />;
}

/** Whoever works with Git alone may want the backup to follow. Everybody else wants nothing lost. */
function RewriteChoice({
  history,
  rewritten: { branch, missing },
}: Pick<Workspace, 'history'> & { readonly rewritten: RewrittenBranch }) {
  // Calling `settle` only builds the handler; the request goes out with the click.
  const settle = (keep: 'here' | 'backup') => () =>
    void history.ask({ type: 'settleRewrite', branch, keep });
  // Turns the words round, but not what the buttons do: the first lets this computer count, the
  // second the backup. If something is missing here, the first takes it out of the backup too;
  // otherwise the same request backs it up again.
  const isHere = missing === 'here';
  return (
    <div class="places choice">
      <button type="button" class="main" onClick={settle('here')}>
        {isHere ? 'Take it out there too' : 'Back it up again'}
      </button>
      <button type="button" onClick={settle('backup')}>
        {isHere ? 'Bring it back' : 'Take it out here too'}
      </button>
    </div>
  );
}

interface ConnectedProps {
  readonly workspace: Workspace;
  readonly remote: RemoteFacet;
  readonly sync: SyncFacet;
}

/**
 * `remote` tells the place and whether anything goes there at all, `sync` tells how the exchange
 * stands. The two are read together, so several offers can show at once, such as a sign-in above
 * the buttons.
 */
function Connected({ workspace, remote, sync }: ConnectedProps) {
  const { history } = workspace;
  const disconnect = async () => {
    // A remote that is only fetched never got anything from here, so its question speaks of
    // following, not of backing up.
    const isAgreed = await askToConfirm({
      title: remote.fetchOnly ? 'Stop following it?' : 'Stop backing up this project?',
      detail: remote.fetchOnly
        ? 'What came from there stays here, and nothing more comes.'
        : 'What is there already stays there, and nothing more goes there.',
      action: 'Stop',
    });
    if (isAgreed) await history.ask({ type: 'disconnect' });
  };
  const chooseFolder = async () => {
    const url = await askForFolder();
    // The new path goes out as another `connect`, with no disconnect before it.
    if (url !== undefined) await history.ask({ type: 'connect', kind: 'folder', url });
  };
  const push = async (repositoryUrl: string) => {
    try {
      // The confirmation speaks of all that is saved, so the latest changes have to be saved
      // before the push. If saving fails, nothing is pushed and the notice tells why.
      await history.save();
      await history.ask({ type: 'push', repositoryUrl });
      showConfirmation('GitHub has all that is saved.');
    } catch (error) {
      showNotice(reasonOf(error));
    }
  };
  const { long, isProblem } = wordsOf(sync);
  const { rewritten } = sync;
  // The reason alone doesn't say which branch it is about, so both are required. The second check
  // also lets TypeScript take `rewritten` as present below.
  const asksWhichCounts = sync.reason === 'rewritten' && rewritten !== undefined;
  // Its drive may have another path now.
  const isFolderAway = sync.reason === 'offline' && remote.url?.startsWith('file:');
  // Also after a push that was refused.
  const mayPush = !remote.fetchOnly && ['manual', 'queued', 'failed'].includes(sync.state);
  // “Push now” needs more than `mayPush`: in the state “queued” a GitHub repository gets the
  // button, while another Git host gets none, as what is saved goes there by itself.
  return (
    <section>
      <h2>{placeOf(remote)}</h2>
      <p class={isProblem ? 'problem' : 'state'} role={isProblem ? 'alert' : 'status'}>
        {asksWhichCounts ? wordsOfRewrite(rewritten, history.branches.value.length < 2) : long}
      </p>
      {asksWhichCounts && <RewriteChoice history={history} rewritten={rewritten} />}
      {sync.reason === 'signIn' && <SignIn remote={remote} history={history} />}
      {remote.overQuota.length > 0 && (
        <ul class="files">
          {remote.overQuota.map((path) => (
            <li key={path}>{path}</li>
          ))}
        </ul>
      )}
      <div class="places">
        {sync.state === 'conflicted' && (
          <button type="button" class="main" onClick={() => workspace.openPanel('decisions')}>
            Decide …
          </button>
        )}
        {mayPush && remote.provider === 'github' && remote.url !== undefined && (
          <button type="button" class="main" onClick={() => void push(remote.url!)}>
            Push now
          </button>
        )}
        <button type="button" onClick={() => void history.ask({ type: 'retryRemote' })}>
          {isProblem ? 'Try again' : 'Look for changes'}
        </button>
        {isFolderAway && (
          <button type="button" onClick={() => void chooseFolder()}>
            Choose its folder …
          </button>
        )}
        <button type="button" onClick={() => void disconnect()}>
          Disconnect …
        </button>
      </div>
      {!remote.fetchOnly && (
        <p class="copy">
          Whatever is saved comes to everybody who uses this place, with all chats and the values
          that are set beside a model. To join, others open an empty folder on their computers and
          connect it to{' '}
          {remote.kind === 'qiv' ? 'this project in Qiv’s cloud' : <code>{addressOf(remote)}</code>}
          .
        </p>
      )}
    </section>
  );
}
