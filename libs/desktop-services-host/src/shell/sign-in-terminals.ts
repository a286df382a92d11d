/*
 * Keeps one terminal concern for each agent id, made when a page first asks to sign in to that
 * agent. `serve` finds or makes the concern and hands it the port. When the concern opens a
 * terminal, `signIn` looks up the agent and starts its login program, or refuses. Counting,
 * closing and changes of trust go over the concerns made so far.
 */
import { homedir } from 'node:os';
import type { AcpAdapter } from '@zorlen/external-agents';
import type { OpenTerminalAnswer, TerminalConcern, TerminalShell } from '@zorlen/shell-service';
import type { HostServices, TerminalsPart } from '../parts.ts';

type Services = Pick<HostServices, 'isTrustedRoot' | 'log' | 'outsideAgents' | 'programsReady'>;

/**
 * Terminals in which the person signs in to the outside agent that the context names as `signInTo`. The agent's own
 * program runs there and nothing else, with the person's rights as the agent itself.
 */
export function signInTerminals(services: Services): TerminalsPart {
  const { isTrustedRoot, log } = services;
  const concerns = new Map<string, TerminalConcern>();
  const open = async (agentId: string): Promise<TerminalConcern> => {
    const { createTerminalConcern } = await import('@zorlen/shell-service');
    // Looked up after the import and without a further wait, so two ports for the same agent get
    // the same concern. The id isn't checked here: an unknown one is refused by `signIn`.
    return concerns.getOrInsertComputed(agentId, () => {
      const shell: TerminalShell = { openTerminal: ({ size }) => signIn(services, agentId, size) };
      return createTerminalConcern({
        isTrustedRoot,
        log,
        // Always ready, since no shell needs to be prepared; a refusal comes only when a terminal
        // is opened.
        shell: async () => ({ status: 'ready', shell }),
      });
    });
  };
  return {
    serve(port, context) {
      // `lazyTerminals` passes on only contexts that have `signInTo`, which the `!` relies on.
      open(context['signInTo']!).then(
        (concern) => concern.serve(port, context),
        () => port.close(),
      );
    },
    async countBusy() {
      const counts = await Promise.all(Array.from(concerns.values(), (one) => one.countBusy()));
      return counts.reduce((sum, count) => sum + count, 0);
    },
    trustedRootsChanged() {
      for (const concern of concerns.values()) concern.trustedRootsChanged();
    },
    async closeAll() {
      await Promise.all(Array.from(concerns.values(), (concern) => concern.closeAll()));
    },
  };
}

async function signIn(
  { outsideAgents, programsReady }: Services,
  agentId: string,
  size: Parameters<TerminalShell['openTerminal']>[0]['size'],
): Promise<OpenTerminalAnswer> {
  await programsReady;
  // Read at each opening and after the programs are ready. A missing list counts as empty.
  const agents = (outsideAgents() ?? []) as readonly AcpAdapter[];
  const adapter = agents.find(({ id }) => id === agentId);
  const [{ acpLoginLaunch }, { openTrustedProgram }] = await Promise.all([
    import('@zorlen/external-agents'),
    import('@zorlen/shell-service'),
  ]);
  const launch = adapter && acpLoginLaunch(adapter);
  // Reached both when no agent has this id and when the agent offers no launch for signing in.
  if (!launch) {
    return {
      status: 'refused',
      code: 'sign-in-unavailable',
      message: 'Qiv can’t sign you in to this agent.',
      recovery: 'Start the agent’s own program in a terminal outside of Qiv, and sign in there.',
    };
  }
  // In the project's folder, the agent would obey settings that nobody has agreed to.
  const session = await openTrustedProgram({ ...launch, cwd: homedir() }, size);
  return { status: 'opened', session };
}
