/** Why there is no terminal, for the person. */
export interface TerminalRefusal {
  readonly code: string;
  readonly message: string;
  readonly recovery: string;
}

/** What both the main process and the terminals' own host refuse. */
export const terminalRefusals = {
  invalidFrame: {
    code: 'invalid-frame',
    message: 'Terminal closed after an invalid message.',
    recovery: 'Reopen the pane; nothing was sent to the shell.',
  },
  notAdmitted: {
    code: 'project-not-admitted',
    message: 'This project is not open in Qiv.',
    recovery: 'Open the project, then start the Terminal.',
  },
} as const satisfies Record<string, TerminalRefusal>;
