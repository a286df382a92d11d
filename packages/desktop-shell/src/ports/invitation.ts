/** What one process or worker thread joins the main process with. */
export interface Invitation {
  mainAddress: string;
  folder: string;
  key: string;
  parentTicket: string;
}

export const INVITATION_VARIABLE = 'QIV_SHELL_INVITATION';
