// What people read when the cloud refuses something.

import { isPlainRecord } from '@zorlen/core';

export interface CloudRefusal {
  readonly code?: string;
  readonly message?: string;
}

/** Longer lines are pages of a proxy, or meant for programs. */
const MAX_MESSAGE_CHARACTERS = 300;

/**
 * Takes code and message from a JSON body. A body that isn't JSON can still give its first line as
 * the message. An empty one fails to parse and ends as {}, so callers fall back on their own
 * words.
 */
export function refusalBody(body = ''): CloudRefusal {
  let json: unknown;
  try {
    json = JSON.parse(body);
  } catch {
    const [line = ''] = body.split('\n');
    const message = line.trim();
    // A line that starts with "<" is markup, and one of 301 characters is already too long.
    const isForPeople =
      message !== '' && !message.startsWith('<') && message.length <= MAX_MESSAGE_CHARACTERS;
    return isForPeople ? { message } : {};
  }
  if (!isPlainRecord(json)) return {};
  const { code } = json;
  // The first string that isn't empty wins: {"message": "", "error": "Full"} gives "Full".
  const message = [json['message'], json['error']].find(
    (text): text is string => typeof text === 'string' && text !== '',
  );
  return { ...(typeof code === 'string' && { code }), ...(message !== undefined && { message }) };
}

export function registerProjectFailureMessage(
  status: number,
  code?: string,
  message?: string,
): string {
  switch (status) {
    case 401:
      return 'Sign in to back this project up to the cloud.';
    case 403:
      // Without a message, this code leaves the switch like any other 403 and gets the general
      // sentence at the end.
      if (code === 'PROJECT_LIMIT_REACHED' && message) return message;
      if (code === 'PROJECT_ROLE_INSUFFICIENT') {
        return 'Only the project owner can back this project up to the cloud.';
      }
      break;
    case 404:
      return 'This project isn’t in the cloud for this account.';
    case 429:
      return 'You’ve started backing up too many projects today. Try again tomorrow.';
    case 400:
      return 'Couldn’t back up this project.';
  }
  return 'Couldn’t start backing up this project. Try again.';
}

/**
 * Only a 403 shows the cloud's own words; the other statuses have fixed sentences, whatever the
 * body said.
 */
export function publishFailureMessage(status: number, { message }: CloudRefusal = {}): string {
  switch (status) {
    case 401:
      return 'Sign in to publish this project.';
    case 403:
      return message ?? 'This account may not publish this project.';
    case 404:
      return 'This project isn’t in the cloud for this account.';
    case 429:
      return 'You’ve published too often today. Try again tomorrow.';
    default:
      return 'Couldn’t publish this version. Try again.';
  }
}
