/*
 * Notes for each page which agent hosts it holds, and passes each hold and release on to the
 * services broker. An attach request is checked, noted under its page and then retained; a detach
 * request drops the note and releases. Whatever a page still holds when it navigates, goes or
 * closes is released on its behalf, so the map from pages to ownerships has to match what was
 * retained.
 */
import { isPlainRecord } from '@zorlen/core';
import type { Shell, ShellWindow } from '@zorlen/desktop-shell';
import type { DiagnosticsLog } from '@zorlen/diagnostics-log';
import { agentHostAttachChannel, agentHostDetachChannel } from '@zorlen/page-channels';
import type { AgentHostOwnership } from '@zorlen/page-channels';
import type { ProjectRootRegistry } from '../admission/roots.ts';
import type { ServicesBroker } from '../brokers/services/services.ts';

export interface AgentHostAttachmentOptions {
  readonly shell: Pick<Shell, 'handle'>;
  readonly log: Pick<DiagnosticsLog, 'log'>;
  readonly registry: Pick<ProjectRootRegistry, 'isTrusted'>;
  readonly services: Pick<ServicesBroker, 'retainAgentHost' | 'releaseAgentHost'>;
}

const MAX_ATTACHMENT_ID_CHARACTERS = 256;

/** A project whose last page is gone closes once its runs are over. Until then they may need the application. */
const RELEASE_MILLISECONDS = 3_600_000;

/** Lets pages hold the agent hosts of their projects, and lets go for those that are left. */
export function answerAgentHostAttachments({
  shell,
  log,
  registry,
  services,
}: AgentHostAttachmentOptions): void {
  const documentAttachments = new Map<ShellWindow, Map<string, AgentHostOwnership>>();

  shell.handle(agentHostAttachChannel, (page, payload) => {
    const ownership = agentHostSessionInput(payload, registry);
    holdDocumentAttachment(page, ownership);
    services.retainAgentHost(ownership);
  });
  shell.handle(agentHostDetachChannel, (page, payload) => {
    const ownership = agentHostSessionInput(payload, registry);
    // Dropped before the release, so that the page's leaving doesn't release this ownership again.
    documentAttachments.get(page)?.delete(attachmentKey(ownership));
    release(ownership);
  });

  function holdDocumentAttachment(page: ShellWindow, ownership: AgentHostOwnership): void {
    // The first attachment of a page starts the watch and later ones reuse its map, so the
    // listeners are added once. After a navigation the entry is gone, and the next attachment
    // starts over.
    const attachments = documentAttachments.get(page) ?? watch(page);
    attachments.set(attachmentKey(ownership), ownership);
  }

  function watch(page: ShellWindow): Map<string, AgentHostOwnership> {
    const attachments = new Map<string, AgentHostOwnership>();
    const leave = () => {
      // The first event takes all three listeners away. The closure still holds the map, so a page
      // that navigates and closes later would otherwise release the same ownerships twice.
      page.off('navigated', leave).off('gone', leave).off('closed', leave);
      documentAttachments.delete(page);
      for (const ownership of attachments.values()) release(ownership);
    };
    page.on('navigated', leave).on('gone', leave).on('closed', leave);
    documentAttachments.set(page, attachments);
    return attachments;
  }

  function release(ownership: AgentHostOwnership): void {
    // No caller waits for this, so a failure goes to the log and not to the page. The delay comes
    // to one hour.
    services.releaseAgentHost(ownership, RELEASE_MILLISECONDS).catch((error: unknown) => {
      log.log('warn', 'services.agent-host-release-failed', error);
    });
  }
}

function agentHostSessionInput(
  payload: unknown,
  registry: Pick<ProjectRootRegistry, 'isTrusted'>,
): AgentHostOwnership {
  const { workspaceRoot, projectId, attachmentId } = isPlainRecord(payload) ? payload : {};
  const isValid =
    isText(workspaceRoot) &&
    registry.isTrusted(workspaceRoot) &&
    isText(projectId) &&
    isText(attachmentId) &&
    attachmentId.length <= MAX_ATTACHMENT_ID_CHARACTERS;
  if (!isValid) throw new Error('Desktop shell refused invalid agent-host session ownership.');
  return { workspaceRoot, projectId, attachmentId };
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/**
 * Each request builds a new object, which a map wouldn't find again, so the key is text. As JSON,
 * ["a","bc","d"] and ["ab","c","d"] stay apart, though plain joining would make them equal.
 */
function attachmentKey({ workspaceRoot, projectId, attachmentId }: AgentHostOwnership): string {
  return JSON.stringify([workspaceRoot, projectId, attachmentId]);
}
