/*
 * Turns a provider's refusal into the output of a shell call that couldn't run, with a code, a
 * message and advice. An unsupported launch takes its texts from a table by its requirement, while
 * an unavailable sandbox may bring advice of its own.
 */
import type { ShellCallOutput } from '@zorlen/chat';
import type { ProviderRefusal } from '../contract.ts';

interface RefusalTexts {
  readonly code: string;
  readonly start: string;
  readonly recovery: string;
}

const reinstall = 'Reinstall Qiv to restore its sandbox components.';

/**
 * Only these two requirements have their own texts. The others in the contract, such as
 * network-isolation, get the general ones in unavailableOf.
 */
const unsupported: Readonly<Record<string, RefusalTexts>> = {
  platform: {
    code: 'platform-unsupported',
    start: 'The shell is not available on this platform yet',
    recovery: 'Use Qiv on macOS or Linux for the shell and Terminal.',
  },
  terminal: {
    code: 'pty-unavailable',
    start: 'The Terminal cannot start a contained terminal here',
    recovery: 'The agent shell still works; the Terminal waits for a Qiv update on this platform.',
  },
};

export type UnavailableOutput = ShellCallOutput & {
  readonly code: string;
  readonly message: string;
  readonly recovery: string;
};

/** What an agent or a person can do about a sandbox that doesn't start. */
export function unavailableOf(
  refusal: ProviderRefusal,
  platform: NodeJS.Platform = process.platform,
): UnavailableOutput {
  const { status, message } = refusal;
  if (status === 'unsupported') {
    const { code, start, recovery } = unsupported[refusal.requirement] ?? {
      code: 'sandbox-unavailable',
      start: 'The shell sandbox cannot enforce this launch',
      recovery: reinstall,
    };
    return { status: 'unavailable', code, message: `${start}: ${message}`, recovery };
  }
  // Advice from the provider wins, and the choice by platform is made only without it. The
  // diagnostic becomes a key of the output only when there is one.
  const { diagnostic, recovery } = refusal;
  return {
    status: 'unavailable',
    code: 'sandbox-unavailable',
    message: `The shell sandbox is not available on this device: ${message}`,
    // On Linux the sandbox is made of the system's own programs, which no Qiv brings.
    recovery: recovery ?? (platform === 'linux' ? 'Try again once that is mended.' : reinstall),
    ...(diagnostic !== undefined && { diagnostic }),
  };
}
