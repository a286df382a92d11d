import { randomBytes } from 'node:crypto';

/**
 * The two ends of a channel have one random name, followed by 0 or 1. Whoever knows an end's name may
 * connect to the other one, once.
 */
export function newChannelName(): string {
  return randomBytes(16).toString('hex');
}

export function endsOf(channel: string): [string, string] {
  return [`${channel}0`, `${channel}1`];
}

function channelOf(end: string): string {
  return end.slice(0, -1);
}

export function farEndOf(end: string): string {
  return channelOf(end) + (end.endsWith('0') ? '1' : '0');
}

/** What a message says of a port that it brings: its end, and how often that one has moved. */
export function ticketFor(end: string, moves: number): string {
  return `${end}.${moves}`;
}

export function readTicket(ticket: string): { end: string; moves: number } {
  const [, end, moves] = /^([^.]+)\.(\d+)$/.exec(ticket) ?? [];
  if (end === undefined) throw new Error('A ticket names no port.');
  return { end, moves: Number(moves) };
}
