import { effect, signal } from '@preact/signals';
import type {
  TerminalAccess,
  TerminalClientFrame,
  TerminalHostFrame,
} from '@zorlen/shell-service/terminal';
import { holdWindow } from '../leaving.ts';
import type { Scope } from '../scope.ts';

export type TerminalView =
  | { readonly name: 'starting' }
  | {
      readonly name: 'running';
      readonly access: TerminalAccess;
      /** Why a question of the person came to nothing. */
      readonly notice?: string;
    }
  /** The shell has ended. `recovery` says what the person can do about it, if anything. */
  | {
      readonly name: 'ended';
      readonly message: string;
      readonly recovery?: string;
      /** The sandbox has to be set up first, which `start` does when it is told to. */
      readonly needsSetUp: boolean;
      /** Of a program that ended by itself. */
      readonly exitCode?: number | undefined;
    };

export interface AccessQuestion {
  readonly requestId: string;
  readonly access: TerminalAccess;
}

export interface TerminalSize {
  readonly columns: number;
  readonly rows: number;
}

/** Where the output goes. It calls back once the text is drawn. */
export interface TerminalScreen {
  write(text: string, drawn: () => void): void;
  /** Empties the screen, as another shell begins. */
  clear(): void;
}

type Connect = typeof qivPage.connectTerminal;

/** The person's shell in a project. */
export class TerminalState {
  readonly view = signal<TerminalView>({ name: 'starting' });
  /** What the shell would be started with, once the person agrees. */
  readonly question = signal<AccessQuestion | undefined>(undefined);
  readonly #root: string;
  readonly #screen: TerminalScreen;
  readonly #connect: Connect;
  #port: MessagePort | undefined;
  #isClosed = false;
  /** Whether a program may run there. A shell that was sent no line has started none. */
  readonly #isUsed = signal(false);

  constructor(root: string, screen: TerminalScreen, connect: Connect, scope: Scope) {
    this.#root = root;
    this.#screen = screen;
    this.#connect = connect;
    scope.own(() => {
      this.#isClosed = true;
      this.#port?.close();
    });
    // It would end with the page, before anybody could ask about it.
    const hold = () =>
      this.view.value.name === 'running' && this.#isUsed.value ? holdWindow() : undefined;
    scope.own(effect(hold));
  }

  async start(size: TerminalSize, setUp = false): Promise<void> {
    this.view.value = { name: 'starting' };
    const answer = await this.#connect(this.#root);
    if (!(answer instanceof MessagePort)) return this.#end(answer.message, answer.recovery);
    if (this.#isClosed) return answer.close();
    this.#port = answer;
    answer.addEventListener('message', ({ data }) => {
      if (this.#port === answer) this.#take(data as TerminalHostFrame);
    });
    answer.addEventListener('close', () => {
      if (this.#port === answer) this.#end('Qiv’s services had to start again.');
    });
    answer.start();
    this.#send({ type: 'open', size, ...(setUp && { setUp }) });
  }

  type(data: string): void {
    this.#isUsed.value ||= /[\r\n]/.test(data);
    this.#send({ type: 'input', data });
  }

  resize(size: TerminalSize): void {
    this.#send({ type: 'resize', size });
  }

  /** Asks for more than the shell has now. */
  askFor(kind: keyof TerminalAccess, name: string): void {
    const { value: view } = this.view;
    if (view.name !== 'running') return;
    this.view.value = { name: 'running', access: view.access };
    const access = { ...view.access, [kind]: [...view.access[kind], name] };
    this.#send({ type: 'request-access', access });
  }

  decide(decision: 'grant' | 'deny'): void {
    const { value: question } = this.question;
    this.question.value = undefined;
    if (question) {
      this.#send({ type: 'decide-access', requestId: question.requestId, decision });
    }
  }

  #take(frame: TerminalHostFrame): void {
    switch (frame.type) {
      case 'opened':
        this.#screen.clear();
        this.#isUsed.value = false;
        this.view.value = { name: 'running', access: frame.session.access };
        return;
      case 'output': {
        const port = this.#port;
        return this.#screen.write(frame.data, () => {
          if (this.#port === port) this.#send({ type: 'ack', offset: frame.offset });
        });
      }
      case 'access-requested':
        this.question.value = { requestId: frame.requestId, access: frame.access };
        return;
      case 'refused':
        if (frame.code === 'request-expired')
          return this.#tell(`${frame.message} ${frame.recovery}`);
        return this.#end(frame.message, frame.recovery, frame.code === 'provisioning-required');
      case 'exited':
        if (frame.reason === 'replaced') this.view.value = { name: 'starting' };
        else this.#end(wordsOfEnd(frame), undefined, false, frame.exitCode);
    }
  }

  /** The shell goes on. */
  #tell(notice: string): void {
    const { value: view } = this.view;
    if (view.name === 'running') this.view.value = { ...view, notice };
  }

  #end(message: string, recovery?: string, needsSetUp = false, exitCode?: number): void {
    this.#port?.close();
    this.#port = undefined;
    this.question.value = undefined;
    const advice = recovery !== undefined && { recovery };
    this.view.value = { name: 'ended', message, ...advice, needsSetUp, exitCode };
  }

  #send(frame: TerminalClientFrame): void {
    this.#port?.postMessage(frame);
  }
}

function wordsOfEnd({
  reason,
  exitCode,
  signal: killed,
}: Extract<TerminalHostFrame, { readonly type: 'exited' }>): string {
  if (reason === 'host-stopped') return 'The shell was stopped.';
  if (killed !== undefined) return `The shell was ended by ${killed}.`;
  return exitCode ? `The shell has ended with ${exitCode}.` : 'The shell has ended.';
}
