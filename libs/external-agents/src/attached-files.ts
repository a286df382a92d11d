/*
 * Turns the message of a turn into one that carries its attachments as embedded resources, and
 * warns on the console about those left out.
 */
import { materializeAttachments } from '@zorlen/agent-host';
import type { Turn, UserMessage } from '@zorlen/agent-host/contract';

/** Reads messages together with the files that they name. A file that is missing is told once. */
export function createAttachedFiles() {
  // Shared by all calls of the returned function, so it has to be created once and kept for the
  // warnings to stay single.
  const warned = new Set<string>();
  return async ({ key, chat, message }: Turn): Promise<UserMessage> => {
    const { messages, absent, malformed } = await materializeAttachments(
      [message],
      (path) => chat.readAttachment(path),
      (_, { data, mediaType, filename }, { path }) => {
        // Encoding keeps the name in one segment: "a/b c.png" becomes "a%2Fb%20c.png".
        const uri = `attachment:///${encodeURIComponent(filename ?? path)}`;
        return { type: 'resource', resource: { uri, mimeType: mediaType, blob: data } };
      },
    );
    for (const path of absent) {
      // With the chat's id in it, the same path in another chat still gets its own warning.
      const place = `${key.chatId}/${path}`;
      if (warned.has(place)) continue;
      warned.add(place);
      console.warn(
        `Chat ${key.chatId}: attachment ${path} is not available on this host; the agent will not see it.`,
      );
    }
    if (malformed > 0) {
      console.warn(
        `Chat ${key.chatId}: ${malformed} malformed attachment row(s) omitted; the agent will not see them.`,
      );
    }
    const [materialized] = messages;
    return materialized?.role === 'user' ? materialized : message;
  };
}
